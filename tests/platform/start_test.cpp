#include "platform/posix/start.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "base/context.h"

namespace pelora::platform::posix {
namespace {

TEST(Start, ChildrenOfTheRunBeforeLeaveTheProcessTable) {
  auto child = ::fork();
  if (child == 0) ::pause();
  awaitInheritedChildren();
  ::kill(child, SIGKILL);
  auto patience = Context().within(10s);
  while (::kill(child, 0) == 0 && patience.sleep(1ms)) {
  }
  EXPECT_FALSE(patience.ended());
}

}  // namespace
}  // namespace pelora::platform::posix
