#pragma once

#include "base/files.h"
#include "http/message.h"

namespace pelora::http {

// Answers with a file: whole, one range or several, or just that it hasn't changed. Sets Content-Type
// from the name unless it is set already. For GET; the caller has checked that the file may be read.
void serveFile(const Request& request, ResponseWriter& reply, const fs::path& file);

// By the name's extension; "application/octet-stream" when unknown.
std::string_view mediaTypeOf(const fs::path& file);

}  // namespace pelora::http
