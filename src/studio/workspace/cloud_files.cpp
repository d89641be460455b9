#include "studio/workspace/cloud_files.h"

namespace pelora::studio {

Result<> materializeVideoPreferences(Bridge&, const Context&, const fs::path&) { return fail("not built yet"); }
Result<> materializeVideoBrand(Bridge&, const Context&, const fs::path&, std::uint64_t) {
  return fail("not built yet");
}
Result<> materializeVideoScript(Bridge&, const Context&, const fs::path&, std::uint64_t) {
  return fail("not built yet");
}
void annotateStaleVideoBrand(const fs::path&) {}
void annotateStaleVideoScript(const fs::path&) {}

}  // namespace pelora::studio
