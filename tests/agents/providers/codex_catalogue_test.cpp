#include "agents/providers/codex_catalogue.h"

#include <gmock/gmock.h>

#include "agents/machine.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace pelora::agents {
namespace {

std::string model(std::string_view slug, std::string_view more = "") {
  return fmt::format(R"({{"slug":"{}","display_name":"GPT (5) x","visibility":"list"{}}})", slug, more);
}

std::string catalogue(const std::vector<std::string>& models) {
  return fmt::format(R"({{"models":[{}]}})", fmt::join(models, ","));
}

TEST(CodexCatalogue, OffersWhatTheServiceCanName) {
  std::string levels;
  for (auto effort : {"a b", "low", "1", "2", "3", "4", "5", "6", "7", "8"}) {
    levels += fmt::format(R"({}{{"effort":"{}"}})", levels.empty() ? "" : ",", effort);
  }
  auto models = parseCodexModels(catalogue({
      model("gpt-5.5",
            fmt::format(R"(,"supported_reasoning_levels":[{}],"input_modalities":["text","image"])", levels)),
      model("openai/gpt"),
      model(std::string(65, 'a')),
      model("hidden", R"(,"visibility":"hide")"),
      model("by-name", R"(,"service_tiers":[{"id":"x","name":"Fast"}])"),
      model("by-id", R"(,"service_tiers":[{"id":"priority"}])"),
      model("slow", R"(,"service_tiers":[{"id":"standard","name":"Standard"}])"),
  }));
  std::vector<std::string> shown;
  for (const auto& one : models) shown.push_back(json::encode(one));
  EXPECT_THAT(shown, testing::ElementsAre(
                         R"({"ID":"gpt-5.5","Label":"GPT (5) x","CLI":"codex",)"
                         R"("ReasoningEfforts":["low","1","2","3","4","5","6","7"],"Vision":true})",
                         R"({"ID":"by-name","Label":"GPT (5) x","CLI":"codex","SpeedTiers":["fast"],"Vision":false})",
                         R"({"ID":"by-id","Label":"GPT (5) x","CLI":"codex","SpeedTiers":["fast"],"Vision":false})",
                         R"({"ID":"slow","Label":"GPT (5) x","CLI":"codex","Vision":false})"));

  EXPECT_THAT(parseCodexModels(catalogue(std::vector(40, model("gpt")))), SizeIs(32));
  EXPECT_THAT(parseCodexModels("error: unknown command"), IsEmpty());
}

class CodexModelsTest : public testing::Test, public Machine {
 protected:
  // Codex, which is signed in and counts how often it was asked.
  void install(const std::string& answer) {
    program("path/codex",
            fmt::format("[ $1 = debug ] || exit 0\necho x >> \"{}\"\ncat <<'END'\n{}\nEND", asked, answer));
  }
  std::size_t timesAsked() const { return files::read(asked).value_or("").size() / 2; }

  const std::string asked = home() / "asked";
};

TEST_F(CodexModelsTest, AreAskedForOnceInAWhile) {
  CodexModels models(launcher, {.unknown = 0s});
  EXPECT_THAT(models.availableCodexModels(patience, true), IsEmpty()) << "nothing is installed";
  install("nonsense");
  EXPECT_THAT(models.availableCodexModels(patience, true), IsEmpty());
  install(catalogue({model("gpt")}));
  EXPECT_THAT(models.availableCodexModels(patience, false), IsEmpty());
  EXPECT_THAT(models.availableCodexModels(patience, true), SizeIs(1));
  EXPECT_THAT(models.availableCodexModels(patience, true), SizeIs(1));
  EXPECT_EQ(timesAsked(), 2u);
  models.forget();
  EXPECT_THAT(models.availableCodexModels(patience, true), SizeIs(1));
  EXPECT_EQ(timesAsked(), 3u);
}

}  // namespace
}  // namespace pelora::agents
