#include "platform/posix/install_update.h"

#include <unistd.h>

#include "base/process.h"
#include "base/text.h"

namespace pelora::platform::posix {

namespace {

// tar refuses names with "..", and what would be written through a link.
Result<> unpack(const fs::path& packageFile, const fs::path& folder) {
  auto tar = run(Context(), {"tar", {"-xz", "--force-local", "--no-same-owner", "-f", packageFile, "-C", folder}});
  bool saysWhy = !tar.succeeded() && !tar.errorOutput.empty();
  return saysWhy ? fail("{}", text::firstLine(tar.errorOutput)) : tar.succeeded();
}

// A folder that holds the program and nothing of anybody else: replacing, say, a folder of programs
// that the user keeps would lose them.
bool isInstallation(const fs::path& folder, const std::string& program) {
  return ::access((folder / program).c_str(), X_OK) == 0 && fs::is_directory(folder / "resources");
}

Result<fs::path> onlyFolderIn(const fs::path& folder) {
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(folder)) entries.push_back(entry.path());
  if (entries.size() != 1) return fail("package must hold one folder");
  return entries[0];
}

// The program answers "--version" with its name and that.
Result<> checkVersion(const fs::path& program, const std::string& version) {
  auto answer = run(Context().within(30s), {program, {"--version"}});
  TRY_IN("start the new program", answer.succeeded());
  auto words = text::split(text::trim(answer.output), " ");
  if (words.back() == version) return {};
  return fail("package holds version {} instead of {}", words.back(), version);
}

}  // namespace

Result<> installUpdate(const fs::path& packageFile, const std::string& version, const fs::path& installation,
                       const std::string& program, const std::function<Result<>()>& makeWay) {
  if (!isInstallation(installation, program))
    return fail("{} isn't a folder of this program alone", installation.string());
  auto workplace = TRY(TemporaryFolder::make(".pelora-update-", installation.parent_path()));
  const auto unpacked = workplace.path() / "new", former = workplace.path() / "former";
  TRY(files::makeFolders(unpacked));
  TRY_IN("unpack update", unpack(packageFile, unpacked));
  auto fresh = TRY(onlyFolderIn(unpacked));
  if (!isInstallation(fresh, program)) return fail("package holds no {}", program);
  files::writeToDisk(fresh);
  TRY(checkVersion(fresh / program, version));

  TRY(makeWay());
  TRY_IN("set installation aside", files::move(installation, former));
  if (auto placed = files::move(fresh, installation); !placed) {
    if (files::move(former, installation)) return fail(placed.error().in("place update"));
    workplace.keep();  // it holds the only installation now
    return fail("place update: {}; the installation is now in {}", placed.error().text(), former.string());
  }
  return {};
}

}  // namespace pelora::platform::posix
