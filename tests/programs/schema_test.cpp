#include "remote/host/schema.h"

#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "runtime/store.h"
#include "wiki/schema.h"

namespace pelora {
namespace {

std::string digestOf(const Database::Step& step) {
  std::string all;
  for (const auto& statement : step) all += statement;
  std::erase_if(all, [](char letter) { return letter == ' ' || letter == '\n'; });
  return toHex(sha256(all)).substr(0, 16);
}

// Files that have a step never get what is changed in it, while those of all tests are fresh and do.
TEST(Schema, StepsStayAsPeopleHaveThem) {
  std::string steps;
  for (const auto& schema : {wiki::schema(), runtime::schema(), remote::schema()}) {
    for (const auto& step : schema.steps) steps += fmt::format("{}: {}\n", schema.room, digestOf(step));
    for (const auto& step : schema.copySteps) steps += fmt::format("{} copies: {}\n", schema.room, digestOf(step));
  }
  EXPECT_EQ(steps,
            "wiki: 1f5552ff0822e2e9\n"
            "wiki copies: e7819ab552b97152\n"
            "runtime: 79c2d10036f7c561\n"
            "remote: 214b54f458896bb3\n")
      << "A step that people have stays as it is: what it lacks is a new one, which is added here.";
}

}  // namespace
}  // namespace pelora
