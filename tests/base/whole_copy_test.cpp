/*
 * Checks that a file is copied only when it has content and has stopped growing, here for 500 ms.
 */
#include "base/whole_copy.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/tasks.h"
#include "fakes/folder.h"
#include "fakes/patience.h"

namespace pelora::files {
namespace {

TEST(WholeCopy, RefusesAFileThatStillGrows) {
  fakes::Folder folder;
  const auto source = folder.path() / "film.mp4", target = folder.path() / "copy.mp4";
  auto copied = [&]() -> Result<> {
    // The copy goes into a draft first; if copyWhole fails, TRY returns before replace touches the
    // target.
    auto copy = TRY(Draft::of(target));
    TRY(copyWhole(fakes::patience(), source, copy, 500ms));
    return copy.replace();
  };
  const auto isUnfinished = "film.mp4 is still being written - import it again once it is complete";
  std::ofstream film(source);
  EXPECT_EQ(copied().error().text(), isUnfinished) << "it is empty";
  film << "begins" << std::flush;
  {
    Tasks camera;
    (void)camera.start("camera", [&](const Context& context) {
      while (context.sleep(10ms)) film << " and goes on" << std::flush;
    });
    EXPECT_EQ(copied().error().text(), isUnfinished);
  }
  // The camera's Tasks went out of scope with the block, so nobody appends to the film any more.
  EXPECT_TRUE(copied());
  EXPECT_EQ(read(target).value(), read(source).value());
}

}  // namespace
}  // namespace pelora::files
