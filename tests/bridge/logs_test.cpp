#include "bridge/logs.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/text.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

// Nor while somebody keeps others from moving it.
TEST(DiagnosticLog, MovesAsideWhenFullAndLosesNoLine) {
  fakes::Folder folder;
  auto file = folder.path() / "logs" / "tools.log";
  std::vector<std::thread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([&] {
      auto log = DiagnosticLog::open(file);  // as processes of their own do
      ASSERT_TRUE(log);
      for (int line = 0; line < 8; ++line) (*log)->write("event text=" + std::string(200'000, 'x') + "\n\x1b\x7frest");
    });
  }
  for (auto& writer : writers) writer.join();
  auto older = *files::read(file.string() + ".1"), newer = *files::read(file);
  EXPECT_GE(older.size(), std::size_t(5) << 20);
  auto all = older + newer;
  std::size_t lines = 0;
  for (auto line : text::split(all, "\n")) {
    if (line.empty()) continue;
    EXPECT_TRUE(line.starts_with("[pelora-diagnostic] 2")) << line.substr(0, 60);
    EXPECT_TRUE(line.ends_with("x   rest"));
    ++lines;
  }
  EXPECT_EQ(lines, 32u);

  auto lock = files::lock(Context(), file.string() + ".lock");
  ASSERT_TRUE(files::replace(file, std::string(6 << 20, '\n')));
  (*DiagnosticLog::open(file))->write("last line");
  EXPECT_TRUE(files::read(file)->ends_with(" last line\n"));
}

}  // namespace
}  // namespace pelora
