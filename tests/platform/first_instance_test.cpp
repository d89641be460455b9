/*
 * Tests how claims on the same folder settle which start holds it, and how opened links are split
 * off from a start's arguments. A claim that yields an object holds the folder; one that yields
 * null has handed its start to the holder, whose handler gets that start and a callback to confirm
 * it. Both sides run in one process here, and queues carry the starts from the handler to the
 * test.
 */
#include "platform/posix/first_instance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/queue.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "platform/posix/start.h"

namespace pelora::platform::posix {
namespace {

using testing::ElementsAre;

const Context limit = fakes::patience();

std::unique_ptr<FirstInstance> claim(const fs::path& folder, const Start& start, FirstInstance::Handler onStart = {}) {
  auto claimed = FirstInstance::claim(folder, start, std::move(onStart), {});
  // Only an error fails here; a null pointer is a valid outcome, which the calling test judges.
  EXPECT_TRUE(claimed) << claimed.error().text();
  return std::move(*claimed);
}

TEST(FirstInstance, IsToldOfLaterStarts) {
  fakes::Folder folder;
  Queue<Start> starts(1);
  auto first = claim(folder.path(), {}, [&](Start start, std::function<void()> taken) {
    starts.offer(std::move(start));
    taken();
  });
  ASSERT_TRUE(first);
  EXPECT_FALSE(claim(folder.path(), {{"pelora", "a b\n\"é"}, "token"}));
  auto told = starts.pop(limit);
  ASSERT_TRUE(told);
  EXPECT_THAT(told->arguments, ElementsAre("pelora", "a b\n\"é"));
  EXPECT_EQ(told->activation, "token");
}

TEST(FirstInstance, GivesWayToAStartThatItCouldNotTake) {
  fakes::Folder folder;
  Queue<Start> starts(1);
  // The second argument is never called, so the start stays unconfirmed.
  auto first = claim(folder.path(), {}, [&](Start start, std::function<void()>) { starts.offer(std::move(start)); });
  Tasks tasks;
  std::unique_ptr<FirstInstance> second;
  ASSERT_TRUE(tasks.start("second", [&](const Context&) { second = claim(folder.path(), {}); }));
  ASSERT_TRUE(starts.pop(limit));
  first.reset();
  tasks.stop();
  EXPECT_TRUE(second);
}

TEST(FirstInstance, LeavesNothingInTheWayWhenItDies) {
  fakes::Folder folder;
  auto deep = folder.path() / std::string(100, 'x');  // longer than a socket's address may be
  fs::create_directory(deep);
  fs::current_path(deep);
  sockaddr_un address{AF_UNIX, "instance.socket"};
  Descriptor dead(::socket(AF_UNIX, SOCK_STREAM, 0));
  ASSERT_EQ(::bind(dead.number(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  // The socket's file outlives its descriptor, which is just what a killed program leaves behind.
  dead.close();
  EXPECT_TRUE(claim(deep, {}));
  fs::current_path("/");
}

TEST(Start, KeepsOpenedLinksApartFromArguments) {
  struct {
    std::vector<std::string> given, arguments, urls;
  } cases[] = {
      {{"pelora", "--open-url", "pelora://a?b", "x"}, {"pelora", "x"}, {"pelora://a?b"}},
      {{"pelora", "--open-url"}, {"pelora"}, {}},
      {{"pelora", "pelora://magic-login?t"}, {"pelora", "pelora://magic-login?t"}, {}},
  };
  for (auto& [given, arguments, urls] : cases) {
    EXPECT_EQ(takeOpenedURLs(given), urls);
    EXPECT_EQ(given, arguments);
  }
}

}  // namespace
}  // namespace pelora::platform::posix
