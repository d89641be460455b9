#include "agents/roles/output_schema.h"

#include <gtest/gtest.h>

namespace pelora::agents {
namespace {

std::string textOf(const Result<>& result) { return result ? "" : result.error().text(); }

TEST(OutputSchemaTest, RefusesSchemasThatItCannotCheck) {
  constexpr std::pair<const char*, const char*> cases[] = {
      {R"({"type":"object","required":["a"],"properties":{"a":{"enum":["x"]}},"additionalProperties":false})", ""},
      {R"({"type":"array","items":{"type":"string","minLength":1}})", R"(schema keyword "minLength" is unsupported)"},
      {R"({"items":[{"type":"string"}]})", "schema node is not an object"},
      {R"({"required":[1]})", "schema required entry is not a string"},
      {R"({"additionalProperties":{}})", "schema additionalProperties is not a boolean"},
      {R"({"type":)", "it is no JSON"},
  };
  for (const auto& [schema, expected] : cases) EXPECT_EQ(textOf(validateLifecycleSchemaDefinition(schema)), expected);
}

TEST(OutputSchemaTest, TellsWhereAnAnswerDiffers) {
  constexpr auto judged = R"({"type":"object","required":["done"],"additionalProperties":false,"properties":{
    "done":{"type":"boolean"},"results":{"type":"array","items":{"type":"object","properties":{
      "status":{"enum":["met","unmet"]},"count":{"type":"integer"}}}}}})";
  constexpr auto loose = R"({"properties":{"a":{"type":"string"}}})";
  constexpr std::string_view differs = "lifecycle runtime output does not match its JSON Schema: ";
  struct Case {
    const char *schema, *output, *expected;
  };
  constexpr Case cases[] = {
      {judged, " {\"done\":true,\"results\":[{\"status\":\"met\",\"count\":3,\"why\":null}]}\n", ""},
      {judged, R"({"results":[]})", "$.done is required"},
      {judged, R"({"done":true,"more":1})", "$.more is not allowed"},
      {judged, R"({"done":"yes"})", "$.done must be a boolean"},
      {judged, R"({"done":true,"results":[{},{"status":"MET"}]})", "$.results[1].status is not an allowed enum value"},
      {judged, R"({"done":true,"results":[{"count":3.0}]})", "$.results[0].count must be an integer"},
      {judged, R"({"done":true,"results":[{"status":[[]]}]})", "$.results[0].status is not an allowed enum value"},
      {loose, R"({"a":1})", ""},
      {R"({"enum":[1]})", R"("1")", ""},
      {R"({"type":"null"})", "null", R"(schema type "null" is unsupported)"},
      {R"({"type":"array"})", "[]", "array schema requires items"},
  };
  for (const auto& [schema, output, expected] : cases) {
    auto text = textOf(validateLifecycleStructuredOutput(schema, output));
    EXPECT_EQ(text, *expected ? std::string(differs) + expected : "") << output;
  }
  for (const auto* wrapped : {"```json\n{\"done\":true}\n```", "{\"done\":true} Good luck!", ""}) {
    EXPECT_EQ(textOf(validateLifecycleStructuredOutput(judged, wrapped)), "lifecycle runtime returned invalid JSON");
  }
}

}  // namespace
}  // namespace pelora::agents
