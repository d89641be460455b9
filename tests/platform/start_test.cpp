#include "platform/posix/start.h"

#include <gtest/gtest.h>

namespace pelora::platform::posix {
namespace {

// Other users can read them, and a new run begins with what is left.
TEST(Start, LinksDoNotStayAmongTheArguments) {
  const std::vector<std::string> given = {"pelora", "pelora://magic-login?t", "-x", "--open-url", "pelora://a"};
  std::string line;
  for (const auto& argument : given) line += argument + '\0';
  std::vector<char*> arguments;
  std::size_t at = 0;
  for (const auto& argument : given) arguments.push_back(line.data() + std::exchange(at, at + argument.size() + 1));
  EXPECT_EQ(takeArguments(int(arguments.size()), arguments.data()), given);
  EXPECT_EQ(line.find("pelora:"), line.npos) << line;
  EXPECT_EQ(argumentsForNextRun(line), (std::vector<std::string>{"pelora", "-x"}));
}

}  // namespace
}  // namespace pelora::platform::posix
