#include "base/whole_copy.h"

namespace pelora::files {

Result<> copyWhole(const Context& context, const fs::path& source, Draft& copy, Duration longestRest) {
  using Clock = fs::file_time_type::clock;
  std::error_code gone;
  auto state = [&] { return std::pair(fs::file_size(source, gone), fs::last_write_time(source, gone)); };
  const auto before = state();
  TRY(readPieces(context, source, [&](std::string_view piece) { return copy.write(piece); }));
  const Duration rest = Clock::now() - before.second;
  bool isFresh = rest >= 0s && rest < longestRest;  // cameras in other time zones film in the future
  if (isFresh) TRY(context.sleep(longestRest - rest));
  if (before.first > 0 && state() == before) return {};  // downloads begin with an empty file of the final name
  return fail("{} is still being written - import it again once it is complete", source.filename().string());
}

}  // namespace pelora::files
