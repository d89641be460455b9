/*
 * Renames a damaged file, or several that belong together, to the first free numbered name.
 */
#include "bridge/damaged_file.h"

#include <unistd.h>

#include "bridge/logs.h"

namespace pelora {

namespace {

fs::path nameToKeep(const fs::path& file) {
  // Where .damaged-1 is taken, the next try is .damaged-2.
  for (int number = 1;; ++number) {
    fs::path name = fmt::format("{}.damaged-{}", file.string(), number);
    if (::access(name.c_str(), F_OK) != 0) return name;
  }
}

}  // namespace

Result<> keepDamaged(const fs::path& file, const std::vector<std::string_view>& endings) {
  auto kept = nameToKeep(file);
  for (auto ending : endings) {
    auto part = file.string().append(ending);
    // A part that doesn't exist is skipped; another error ends the loop, and the parts before it
    // keep their new names.
    if (::rename(part.c_str(), kept.string().append(ending).c_str()) == 0 || errno == ENOENT) continue;
    return fail(Error::ofSystem(errno).in(part));
  }
  logLine(fmt::format("{} is damaged: it is kept as {}, and a fresh one takes its place", file.string(),
                      kept.filename().string()));
  return {};
}

}  // namespace pelora
