#pragma once

#include <string_view>

#include "base/result.h"

namespace pelora::shell {

// Whether `content` was signed with the key. Both the key and the signature are the whole text of their
// minisign file, as Base64.
Result<> checkSignature(std::string_view content, std::string_view signatureFile, std::string_view publicKeyFile);

}  // namespace pelora::shell
