#include "shell/command_line.h"

#include <gtest/gtest.h>

namespace pelora::shell {
namespace {

TEST(CommandLine, IsAnsweredWhereNoWindowIsWanted) {
  struct {
    std::vector<std::string> arguments;
    std::optional<int> status;
    std::string output, errors;  // how they begin
  } cases[] = {
      {{}, {}, "", ""},
      {{"--open-url"}, {}, "", ""},
      {{"--open-url", "--pelora"}, {}, "", ""},
      {{"pelora://magic-login?token"}, {}, "", ""},
      {{"--open-url", "pelora://a", "-v"}, 0, "pelora-desktop 1.0.80\n", ""},
      {{"-version"}, 0, "pelora-desktop 1.0.80\n", ""},
      {{"--help"}, 0, "usage: pelora-desktop ", ""},
      {{"--mode", "daemon"}, 2, "", "unknown option \"--mode\"\nusage: "},
      {{"notes.txt"}, 2, "", "unexpected argument \"notes.txt\"\nusage: "},
  };
  for (auto& [arguments, status, output, errors] : cases) {
    auto shown = arguments.empty() ? "nothing" : arguments[0];
    arguments.insert(arguments.begin(), "pelora-desktop");
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    EXPECT_EQ(answerCommandLine(arguments), status) << shown;
    auto told = testing::internal::GetCapturedStdout(), complained = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(told.starts_with(output) && told.empty() == output.empty()) << shown << ": " << told;
    EXPECT_TRUE(complained.starts_with(errors) && complained.empty() == errors.empty()) << shown << ": " << complained;
  }
}

}  // namespace
}  // namespace pelora::shell
