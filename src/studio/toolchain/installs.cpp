/*
 * Notes an installed version in a small file inside the install's folder, under one name for
 * writing, reading and removing.
 */
#include "studio/toolchain/installs.h"

#include "base/text.h"

namespace pelora::studio {

static constexpr auto receiptName = ".pelora-version";

Result<> writeVideoToolReceipt(const fs::path& folder, std::string_view version) {
  return files::replace(folder / receiptName, version, 0644, files::Links::replace);
}

// Any failure to read counts as no receipt.
std::string readVideoToolReceipt(const fs::path& folder) {
  return text::trimmed(files::read(folder / receiptName, 1 << 10).value_or(""));
}

Result<> removeVideoToolReceipt(const fs::path& folder) { return files::remove(folder / receiptName); }

}  // namespace pelora::studio
