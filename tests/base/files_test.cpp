/*
 * Tests how files are created, replaced, overwritten, locked, watched and cleared up, on a real
 * file system in folders of their own. Refused system calls, a size limit and competing threads
 * bring about the cases that seldom occur by themselves. Counting what is left in a folder shows
 * whether a draft stayed behind. Resource limits hold for the whole process, so a test that lowers
 * one has to set it back.
 */
#include "base/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <atomic>
#include <thread>

#include "base/tasks.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "fakes/refused_calls.h"

namespace pelora {
namespace {

// Counts only what lies directly in the folder, without descending.
auto entriesIn(const fs::path& folder) {
  return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
}

TEST(Files, ReplaceKeepsTheOldContentWhenItFails) {
  fakes::Folder folder;
  // A name may usually have 255 bytes, so 240 leave little room for a temporary name derived from
  // it.
  auto file = folder.path() / std::string(240, 'n'), link = folder.path() / "link.json";
  // The link points to a file that does not exist yet, so the first replace has to create it
  // through the link.
  fs::create_symlink(file.filename(), link);
  ASSERT_TRUE(files::replace(link, "one"));
  // The file exists by now, so it keeps its mode and 0644 is not applied.
  ASSERT_TRUE(files::replace(link, "two", 0644));
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(*files::read(file), "two");
  EXPECT_EQ(fakes::modeOf(file), 0600u) << "a private file was opened to others";

  EXPECT_TRUE(files::create(file, "three").error().is(errors::exists));
  EXPECT_FALSE(files::replace(folder.path() / "missing" / "file", "x"));
  // "two" has 3 bytes and the limit is 2: the read fails and does not return a part.
  EXPECT_TRUE(files::read(file, 2).error().is(errors::tooLarge));

  // This way the link itself gives way to a new file. The mode asked for then counts, and the
  // former target keeps "two".
  ASSERT_TRUE(files::replace(link, "three", 0644, files::Links::replace));
  EXPECT_FALSE(fs::is_symlink(link));
  EXPECT_EQ(fakes::modeOf(link), 0644u);
  EXPECT_EQ(*files::read(file), "two");
  EXPECT_EQ(entriesIn(folder.path()), 2);
}

TEST(Files, OneOfManyCreatesAFileWhateverTheFileSystemCan) {
  // Three kinds of file system: one that can do everything, one without renameat2, and one that
  // refuses linkat as well. In each of them create() must let exactly one caller win.
  const std::vector<fakes::Refused> missing[] = {
      {}, {{SYS_renameat2, EINVAL}}, {{SYS_renameat2, EINVAL}, {SYS_linkat, EPERM}}};
  for (const auto& calls : missing) {
    fakes::Folder folder;
    std::atomic<int> made = 0, refused = 0;
    std::vector<std::thread> creators;
    for (int i = 0; i < 8; ++i) {
      // `i` is copied because the loop moves on while the thread runs.
      creators.emplace_back(fakes::withRefused, calls, [&, i] {
        auto created = files::create(folder.path() / "file", std::string(1000, char('a' + i)));
        if (created) ++made;
        if (!created && created.error().is(errors::exists)) ++refused;
      });
    }
    for (auto& creator : creators) creator.join();
    EXPECT_EQ(made, 1) << calls.size();
    EXPECT_EQ(refused, 7) << calls.size();
    EXPECT_EQ(files::read(folder.path() / "file")->size(), 1000u);
    EXPECT_EQ(entriesIn(folder.path()), 1);
  }
}

TEST(Files, ADraftTakesTheNextNameThatIsFree) {
  fakes::Folder folder;
  ASSERT_TRUE(files::create(folder.path() / "clip.mp4", "first"));
  {
    auto draft = Draft::of(folder.path() / "clip.mp4");
    ASSERT_TRUE(draft && draft->write("second"));
    // A name already taken does not use up the draft: what was written can still go to another
    // name.
    EXPECT_TRUE(draft->create().error().is(errors::exists));
    EXPECT_TRUE(draft->create("clip (2).mp4"));
  }
  EXPECT_EQ(*files::read(folder.path() / "clip.mp4"), "first");
  EXPECT_EQ(*files::read(folder.path() / "clip (2).mp4"), "second");
  EXPECT_EQ(entriesIn(folder.path()), 2);
}

TEST(Files, AFullDiskKeepsWhatWouldBeOverwritten) {
  fakes::Folder folder;
  auto file = folder.path() / "file";
  ASSERT_TRUE(files::create(file, std::string(1000, 'a')));
  rlimit before{};
  ::getrlimit(RLIMIT_FSIZE, &before);
  // Stands for a full disk: writing beyond byte 1000 of a file fails. SIGXFSZ has to be ignored,
  // or the signal would end the process before write() could report it.
  rlimit full{1000, before.rlim_max};
  ::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &full);
  // One byte more than fits. The old content must survive whole, so it may not be cut off before
  // the new one is known to have room.
  EXPECT_FALSE(files::overwrite(file, std::string(1001, 'b')));
  EXPECT_EQ(*files::read(file), std::string(1000, 'a'));
  EXPECT_TRUE(files::overwrite(file, "short"));
  ::setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(*files::read(file), "short");
}

TEST(Files, WaitingForALockEndsWithItsContext) {
  fakes::Folder folder;
  auto held = files::lock(Context(), folder.path() / "lock");
  ASSERT_TRUE(held);
  // The lock holds against a second taker in the same process too.
  EXPECT_TRUE(files::lock(Context().within(1ms), folder.path() / "lock").error().is(errors::timedOut));
  std::thread other([&] { held->close(); });
  EXPECT_TRUE(files::lock(fakes::patience(), folder.path() / "lock"));
  other.join();
}

TEST(Files, OnlyWhatNobodyHoldsIsLeftOver) {
  fakes::Folder folder;
  // It bears the prefix of a draft but nobody holds it, and with a folder inside, its removal has
  // to be recursive.
  auto left = folder.path() / fmt::format("{}left", Draft::prefix), other = folder.path() / "other";
  fs::create_directories(left / "deeper");
  ASSERT_TRUE(files::create(other, ""));
  auto draft = Draft::of(folder.path() / "file");
  auto temporary = TemporaryFolder::make("pelora-test-");
  ASSERT_TRUE(draft && draft->write("one ") && temporary);
  ASSERT_TRUE(files::create(temporary->path() / "secret", "x"));
  files::removeLeftovers(folder.path(), Draft::prefix);
  // The full name of the temporary folder serves as the prefix, which aims the clearing at this
  // one folder among its neighbours.
  files::removeLeftovers(temporary->path().parent_path(), temporary->path().filename().string());
  EXPECT_FALSE(fs::exists(left));
  EXPECT_TRUE(fs::exists(other));
  EXPECT_TRUE(fs::exists(temporary->path() / "secret"));
  // The draft was still held and so survived the clearing, and writing goes on behind "one ".
  EXPECT_TRUE(draft->write("two") && draft->replace());
  EXPECT_EQ(*files::read(folder.path() / "file"), "one two");

  auto path = temporary->path();
  EXPECT_EQ(fakes::modeOf(path), 0700u);
  { auto owner = std::move(*temporary); }
  // The move handed the folder to `owner`, which removed it at the end of its block.
  EXPECT_FALSE(fs::exists(path));
}

TEST(Files, FoldersAreMadeWhileOthersClearUp) {
  fakes::Folder folder;
  // Declared after `folder` and therefore destroyed before it, as the task uses the folder's path.
  Tasks others;
  ASSERT_TRUE(others.start("clear up", [&](const Context& context) {
    while (!context.ended()) files::removeLeftovers(folder.path(), "made-");
  }));
  for (int i = 0; i < 2000; ++i) {
    // A new folder might be taken for a leftover before its maker holds it. make() must still
    // return one that exists.
    auto made = TemporaryFolder::make("made-", folder.path());
    ASSERT_TRUE(made) << i << ": " << made.error().text();
    ASSERT_TRUE(fs::exists(made->path())) << i;
  }
}

TEST(Files, AChangeOfTheSameSizeAtTheSameMomentIsNoticed) {
  fakes::Folder folder;
  auto file = folder.path() / "file";
  // A file that is missing at first is no change, whereas the first look at an existing one, such
  // as /bin/sh, counts as a change.
  files::ChangeCheck check(file), old("/bin/sh");
  EXPECT_FALSE(check.changed());
  // The contents are all one byte long and are written in quick succession, so neither the size
  // nor a coarse time tells them apart.
  for (auto content : {"1", "2", "3"}) {
    ASSERT_TRUE(files::replace(file, content));
    EXPECT_TRUE(check.changed()) << content;
  }
  EXPECT_TRUE(old.changed());
  EXPECT_FALSE(old.changed());
}

TEST(Files, APipeHoldsUpNobody) {
  fakes::Folder folder;
  auto pipe = folder.path() / "pipe";
  // Opening a pipe for reading normally blocks until a writer comes. None does here, so a plain
  // open would hang the test.
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  auto nothing = [](std::string_view) { return Result<>(); };
  EXPECT_EQ(files::read(pipe).error().text(), pipe.string() + ": not a file");
  EXPECT_EQ(files::readPieces(Context(), pipe, nothing).error().text(), pipe.string() + ": not a file");
}

TEST(Files, TellsWhichProgramRuns) { EXPECT_EQ(files::ownProgram().filename(), "base_tests"); }

}  // namespace
}  // namespace pelora
