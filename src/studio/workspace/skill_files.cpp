#include "studio/workspace/skill_files.h"

namespace pelora::studio {

Result<> materializeVideoSkills(const Context&, chat::Skills&, const fs::path&) { return fail("not built yet"); }

}  // namespace pelora::studio
