#include "agents/roles/output_schema.h"

#include <gtest/gtest.h>

namespace pelora::agents {
namespace {

std::string textOf(const Result<>& result) { return result ? "" : result.error().text(); }

TEST(OutputSchemaTest, TellsWhereAnAnswerDiffers) {
  constexpr auto judged = R"({"type":"object","required":["done"],"additionalProperties":false,"properties":{
    "done":{"type":"boolean"},"results":{"type":"array","items":{"type":"object","required":[],"properties":{
      "status":{"type":"string","enum":["met","unmet"]},"why":{"type":"string"}}}}}})";
  constexpr std::string_view differs = "lifecycle runtime output does not match its JSON Schema: ";
  constexpr std::pair<const char*, const char*> cases[] = {
      {" {\"done\":true,\"results\":[{\"status\":\"met\",\"why\":\"\"}]}\n", ""},
      {R"({"results":[]})", "$.done is required"},
      {R"({"done":true,"more":1})", "$.more is not allowed"},
      {R"({"done":"yes"})", "$.done must be a boolean"},
      {R"({"done":true,"results":{}})", "$.results must be an array"},
      {R"({"done":true,"results":[{},{"status":"MET"}]})", "$.results[1].status is not an allowed enum value"},
      {R"({"done":true,"results":[{"why":null}]})", "$.results[0].why must be a string"},
  };
  for (const auto& [output, expected] : cases) {
    auto text = textOf(validateLifecycleStructuredOutput(judged, output));
    EXPECT_EQ(text, *expected ? std::string(differs) + expected : "") << output;
  }
  for (const auto* wrapped : {"```json\n{\"done\":true}\n```", "{\"done\":true} Good luck!", ""}) {
    EXPECT_EQ(textOf(validateLifecycleStructuredOutput(judged, wrapped)), "lifecycle runtime returned invalid JSON");
  }
}

}  // namespace
}  // namespace pelora::agents
