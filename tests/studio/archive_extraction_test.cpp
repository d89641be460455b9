/*
 * Unpacks small archives made in memory and checks which files come out, or which error. extract()
 * writes the archive to a file and asks for each wanted entry under the number of its position,
 * in/0, in/1 and so on, so read() and left() need no names from the archive.
 */
#include "studio/toolchain/archive_extraction.h"

#include <gtest/gtest.h>

#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/tar.h"
#include "fakes/zip.h"

namespace pelora::studio {
namespace {

using fakes::need;
using fakes::tarOf;
using fakes::zipOf;

class ArchiveExtraction : public testing::Test {
 protected:
  // Empty when all went well.
  std::string extract(std::string_view kind, std::string_view download, const std::vector<std::string>& wanted) {
    // One test extracts several times, and left() must count only what the last run wrote.
    fs::remove_all(tool);
    need(files::replace(folder.path() / "download", download));
    std::vector<VideoToolTarget> targets;
    for (const auto& from : wanted) targets.push_back({from, fs::path("in") / std::to_string(targets.size())});
    auto extracted = videoToolExtractor(kind)(patience, folder.path() / "download", targets, tool);
    return extracted ? "" : extracted.error().text();
  }
  std::string read(int target) { return need(files::read(tool / "in" / std::to_string(target))); }
  std::ptrdiff_t left() const {
    return fs::exists(tool / "in") ? std::distance(fs::directory_iterator(tool / "in"), {}) : 0;
  }

  fakes::Folder folder;
  const fs::path tool = folder.path() / "tool";
  const Context patience = fakes::patience();
};

TEST_F(ArchiveExtraction, TakesOnlyWhatIsWanted) {
  const std::string large(1 << 20, 'x');
  // Names match after backslashes and a leading ./ are evened out. When a name occurs twice, the
  // later entry counts in a zip and the first in a tar. A zip can fill two targets from one name.
  const struct {
    std::string_view kind;
    std::string download;
    std::vector<std::string> wanted, files;
  } cases[] = {
      {"zip",
       zipOf({{"bin\\ffmpeg", "film"}, {"../out", "evil"}, {"lib", large}}),
       {"./bin/ffmpeg", "lib"},
       {"film", large}},
      {"zip", zipOf({{"a", "old"}, {"./a", "new"}}), {"a", "a"}, {"new", "new"}},
      {"tar.gz", tarOf({{"bin\\ffmpeg", "film"}, {"../out", "evil"}}), {"./bin/ffmpeg"}, {"film"}},
      {"tar.gz", tarOf({{"a", "first"}, {"./a", "second"}}), {"a"}, {"first"}},
      {"tar.xz", tarOf({{"Größe.txt", ""}, {"b", large}, {"a", "1"}}, ARCHIVE_FILTER_XZ), {"a", "b"}, {"1", large}},
      {"none", "program", {""}, {"program"}},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(extract(each.kind, each.download, each.wanted), "");
    EXPECT_EQ(left(), std::ptrdiff_t(each.files.size())) << each.kind;
    for (std::size_t i = 0; i < each.files.size(); ++i) EXPECT_EQ(read(int(i)), each.files[i]) << each.kind;
    EXPECT_EQ(fakes::modeOf(tool / "in/0"), 0755u);
  }
}

TEST_F(ArchiveExtraction, TellsWhatIsMissingOrBroken) {
  std::string noise(1 << 20, '\0');
  // A repeatable sequence that hardly compresses: state goes from 1 to 48271, which shifted by 8
  // gives 188 as the first byte. It makes one entry so large that half an archive ends inside it.
  for (std::size_t i = 0, state = 1; i < noise.size(); ++i) noise[i] = char((state = state * 48271 % 2147483647) >> 8);
  auto cut = [](std::string archive) { return archive.substr(0, archive.size() / 2); };
  const auto tar = tarOf({{"a", "1"}, {"b", noise}});
  // Folders and links don't count as the wanted file. In the last case a and b are whole and the
  // damage lies in c, so the archive is read on past the wanted files.
  const struct {
    std::string_view kind;
    std::string download;
    std::string_view error;
  } cases[] = {
      {"zip", zipOf({{"a", "1"}, {"b/", ""}}), "archive is missing b"},
      {"zip", "nonsense", "open archive: "},
      {"tar.gz", tarOf({{"a", "1"}, {"b", "a", AE_IFLNK}}), "archive is missing b"},
      {"tar.gz", tarOf({{"a", "1"}, {"b", "a", fakes::hardLink}}), "archive is missing b"},
      {"tar.gz", tarOf({{"a", "1"}, {"b", "2"}}, ARCHIVE_FILTER_NONE), "open archive: "},
      {"tar.xz", tar, "open archive: "},
      {"tar.gz", cut(tar), "extract b: "},
      {"tar.gz", cut(tarOf({{"a", "1"}, {"b", "2"}, {"c", noise}})), "read archive: "},
  };
  for (const auto& each : cases) {
    auto error = extract(each.kind, each.download, {"a", "b"});
    EXPECT_TRUE(error.starts_with(each.error)) << each.error << " expected, not " << error;
  }
  // Unlike a zip, a tar fills just one target for a name, so the second is reported missing.
  EXPECT_EQ(extract("tar.gz", tar, {"a", "./a"}), "archive is missing a");
}

}  // namespace
}  // namespace pelora::studio
