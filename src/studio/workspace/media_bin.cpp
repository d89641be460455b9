#include "studio/workspace/media_bin.h"

namespace pelora::studio {

Result<std::vector<VideoMediaLink>> readVideoLinks(const fs::path&) { return fail("not built yet"); }
Result<std::string> videoImportDestName(std::string_view) { return fail("not built yet"); }
std::string numberedFileName(const std::string& name, int) { return name; }
Result<std::string> writeVideoMediaFile(const Context&, const MediaSource&, const fs::path&, const std::string&,
                                        const std::vector<VideoMediaLink>&) {
  return fail("not built yet");
}
Result<std::string> copyVideoImportFile(const Context&, const fs::path&, const fs::path&, const std::string&,
                                        const std::vector<VideoMediaLink>&) {
  return fail("not built yet");
}

}  // namespace pelora::studio
