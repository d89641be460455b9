/*
 * Runs installUpdate() on small packages against an installation in a temporary folder, and checks
 * what is on the disk afterwards. A test writes a package, calls install() and then looks at the
 * program file, at the entries beside the installation and at whether the running program was
 * asked to stop. An update has to replace the folder as a whole or leave it as it was.
 */
#include "platform/posix/install_update.h"

#include <gtest/gtest.h>

#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/tar.h"

namespace pelora::platform::posix {
namespace {

using Entry = fakes::TarEntry;

void writePackage(const fs::path& file, const std::vector<Entry>& entries) {
  fakes::need(files::replace(file, fakes::tarOf(entries)));
}

// A script that prints its name and version. Nothing else in the package tells the version, so
// "2.0.0" in the error about another version comes from here.
const std::string newProgram = "#!/bin/sh\necho pelora-desktop 2.0.0\n";

const std::vector<Entry> good = {{"pelora-2/pelora-desktop", newProgram},
                                 {"pelora-2/resources/page.html", "page"},
                                 {"pelora-2/latest", "pelora-desktop", AE_IFLNK}};

struct InstallUpdate : testing::Test {
  // Stays the first member, because the paths below are made from it.
  fakes::Folder folder;
  std::string version = "2.0.0";
  bool isBusy = false, hasStopped = false;  // what runs from the installation
  fs::path installation = folder.path() / "apps" / "pelora", package = folder.path() / "update.tar.gz";

  void SetUp() override {
    fs::create_directories(installation / "resources");
    ASSERT_TRUE(files::create(installation / "pelora-desktop", "old", 0755));
    ASSERT_TRUE(files::create(installation / "resources" / "former", ""));
  }
  // The callback stands for whatever must stop before the folders are exchanged. It either refuses
  // with "busy" or notes in hasStopped that it was reached.
  Result<> install() {
    return installUpdate(package, version, installation, "pelora-desktop", [&]() -> Result<> {
      if (isBusy) return fail("busy");
      hasStopped = true;
      return {};
    });
  }
  std::string program() { return files::read(installation / "pelora-desktop").value_or("gone"); }
  // One means that the installation is alone in "apps", with no unpacked or set-aside folder left
  // next to it.
  auto entriesBeside() { return std::distance(fs::directory_iterator(installation.parent_path()), {}); }
};

TEST_F(InstallUpdate, PutsTheNewFolderInThePlaceOfTheOld) {
  writePackage(package, good);
  auto installed = install();
  ASSERT_TRUE(installed) << installed.error().text();
  EXPECT_EQ(program(), newProgram);
  EXPECT_EQ(*files::read(installation / "latest"), newProgram);
  // Only the old version had this file, so the new folder has not just been unpacked over the old
  // one.
  EXPECT_FALSE(fs::exists(installation / "resources" / "former"));
  EXPECT_EQ(entriesBeside(), 1);
}

TEST_F(InstallUpdate, LeavesEverythingAsItWasWhenThePackageIsBad) {
  auto outside = (folder.path() / "outside").string();
  struct {
    const char* what;
    std::vector<Entry> added;
  } cases[] = {
      {"a name above the folder", {{"pelora-2/../../../../outside", "evil"}}},
      {"an absolute name", {{outside, "evil"}}},
      {"a link that leads out", {{"pelora-2/out", "../../../..", AE_IFLNK}, {"pelora-2/out/outside", "evil"}}},
      {"an absolute link", {{"pelora-2/out", folder.path(), AE_IFLNK}, {"pelora-2/out/outside", "evil"}}},
      {"a hard link to elsewhere", {{"pelora-2/hard", "../../pelora/pelora-desktop", fakes::hardLink}}},
      {"a second folder", {{"other/file", ""}}},
  };
  for (const auto& [what, added] : cases) {
    // Each case adds its entries to a package that would otherwise be installed, so nothing but
    // the addition can be the reason for the refusal.
    auto entries = good;
    entries.insert(entries.end(), added.begin(), added.end());
    writePackage(package, entries);
    EXPECT_FALSE(install()) << what;
    EXPECT_EQ(program(), "old") << what;
    EXPECT_FALSE(fs::exists(outside)) << what;
    EXPECT_EQ(entriesBeside(), 1) << what;
  }
  writePackage(package, {{"pelora-2/resources/page.html", "page"}});
  EXPECT_FALSE(install()) << "no program";
  writePackage(package, good);
  fs::resize_file(package, fs::file_size(package) / 2);
  EXPECT_FALSE(install()) << "cut off";
  // Up to here the callback would have agreed and set this, so a bad package is refused before
  // anything running is asked to stop.
  EXPECT_FALSE(hasStopped);
  writePackage(package, good);
  isBusy = true;
  EXPECT_FALSE(install());
  EXPECT_EQ(program(), "old");
}

// Its signature is as good as that of the latest.
TEST_F(InstallUpdate, RefusesAnotherVersionThanWasAnnounced) {
  writePackage(package, good);
  version = "3.0.0";
  EXPECT_EQ(install().error().text(), "package holds version 2.0.0 instead of 3.0.0");
  EXPECT_EQ(program(), "old");
  // The script names an interpreter that doesn't exist, so the system can't start it.
  writePackage(package, {{"pelora-2/pelora-desktop", "#!/missing\n"}, {"pelora-2/resources/page.html", "page"}});
  EXPECT_FALSE(install()) << "it can't run here";
  EXPECT_EQ(program(), "old");
}

// An update replaces the whole folder, and other files in it would go too. Without "resources" the
// folder no longer passes for the program's own, although the program file is there.
TEST_F(InstallUpdate, NeverReplacesAFolderThatIsNotTheProgramsOwn) {
  fs::remove_all(installation / "resources");  // as where a user keeps programs of all kinds
  writePackage(package, good);
  EXPECT_FALSE(install());
  EXPECT_EQ(program(), "old");
}

}  // namespace
}  // namespace pelora::platform::posix
