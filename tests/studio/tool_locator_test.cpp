#include "studio/toolchain/tool_locator.h"

#include <gtest/gtest.h>

#include "fakes/machine.h"

namespace pelora::studio {
namespace {

using fakes::need;

TEST(VideoToolLocator, LooksAtTheManagedOnesFirst) {
  fakes::Machine machine;
  auto config = *machine.bridge->config();
  auto source = [&] { return need(resolveVideoTool(config, "node")); };
  EXPECT_TRUE(resolveVideoTool(config, "yt-dlp").error().is(errors::notFound));

  machine.program("path/node", "echo system");
  EXPECT_EQ(source().source, "system");
  machine.program("shipped/node", "echo bundled");
  fakes::Variable shipped("PELORA_TOOLS_DIR", (machine.home() / "shipped").string());
  EXPECT_EQ(source().source, "bundled");

  config.videoToolsDir = machine.home() / "tools";
  machine.program("tools/node", "echo wrong");
  machine.program("tools/.downloads/node", "echo wrong");
  need(files::makeFolders(machine.home() / "tools/a/node"));
  EXPECT_EQ(source().source, "bundled");
  machine.program("tools/other/node", "echo \"  v20 \"; echo more");
  EXPECT_EQ(source().path, machine.home() / "tools/other/node");
  EXPECT_EQ(source().source, "managed");
  EXPECT_EQ(need(videoToolVersionLine(machine.patience, source().path)), "v20");
}

TEST(VideoToolLocator, AsksEachForItsVersionInItsWay) {
  fakes::Machine machine;
  for (auto [name, asked] : {std::pair("FFmpeg.EXE", "-version"), {"whisper-cli", "-h"}, {"yt-dlp", "--version"}}) {
    EXPECT_EQ(need(videoToolVersionLine(machine.patience, machine.program(name, "echo $*"))), asked);
  }
  EXPECT_FALSE(videoToolVersionLine(machine.patience, machine.program("hangs", "sleep 60"), 10ms));
}

TEST(VideoToolLocator, KnowsWhatComesWithAnotherTool) {
  auto offered = [](std::string_view key, const std::string& platform) {
    for (const auto& tool : videoTools()) {
      if (tool.key == key) return videoToolIsOffered(tool, platform);
    }
    return false;
  };
  EXPECT_TRUE(offered("ffprobe", "linux-x64"));
  EXPECT_FALSE(offered("whisper-cli", "linux-x64"));
}

}  // namespace
}  // namespace pelora::studio
