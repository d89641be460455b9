#include "chat/wiki_grounding.h"

#include "base/text.h"

namespace pelora::chat {

namespace {

constexpr int mostHits = 5, mostRecent = 5;
constexpr std::size_t longestExcerpt = 1200;             // characters
constexpr std::size_t leanBudget = 1500, budget = 6000;  // bytes

struct GroundDoc {
  std::int64_t id = 0;
  std::string title, excerpt;
};

std::string buildAmbientContext(Bridge& bridge, const Context& context) {
  auto spaces = wiki::listSpaces(bridge, context).value_or(std::vector<wiki::Space>());
  auto recent = wiki::listRecent(bridge, context, mostRecent).value_or(std::vector<wiki::DocRow>());
  if (spaces.empty() && recent.empty()) return {};
  std::string overview = "The user's wiki at a glance:\n";
  if (!spaces.empty()) {
    std::vector<std::string> names;
    for (const auto& space : spaces) names.push_back(fmt::format("{} (id {})", space.name, space.id));
    overview += fmt::format("Spaces: {}.\n", text::join(names, ", "));
  }
  if (!recent.empty()) {
    overview += "Most recently updated documents:\n";
    for (const auto& document : recent) overview += fmt::format("- [{}](/documents/{})\n", document.title, document.id);
  }
  return overview += '\n';
}

std::string cutWithDots(std::string_view text, std::size_t most) {
  if (text::cutCharacters(text, most).size() == text.size()) return std::string(text);
  if (most <= 3) return std::string(text::cutCharacters(text, most));
  return std::string(text::cutCharacters(text, most - 3)) += "...";
}

// As many of the documents as fit, the last one cut.
std::string buildGroundingSystemContent(const std::vector<GroundDoc>& documents, std::size_t budget) {
  std::string content =
      "Answer the user's question using the wiki context below. Cite the documents you rely on as "
      "[Title](/documents/ID). If the context does not contain the answer, say so plainly.\n\nWiki context:\n";
  for (const auto& document : documents) {
    auto section = fmt::format("\n## {} (/documents/{})\n{}\n", document.title, document.id, document.excerpt);
    if (content.size() >= budget) break;
    auto left = budget - content.size();
    content += cutWithDots(section, left);
    if (section.size() > left) break;
  }
  return content;
}

}  // namespace

Grounding buildGroundingFloor(wiki::Wiki& wiki, const Context& context, std::string_view question, bool lean) {
  auto& bridge = wiki.bridge();
  Grounding grounding{buildAmbientContext(bridge, context), {}};
  auto hits = wiki.search(context, std::string(text::trim(question)), mostHits);
  if (!hits) bridge.logf("[local-llm] grounding search failed: {}", hits.error().text());
  std::vector<GroundDoc> documents;
  for (auto& hit : hits.value_or(std::vector<wiki::DocRow>())) {
    if (!lean) {
      auto document = wiki::readDoc(bridge, context, hit.id);
      if (document && !document->bodyText.empty()) hit.snippet = cutWithDots(document->bodyText, longestExcerpt);
    }
    grounding.sources.push_back(
        {.id = hit.id, .title = hit.title, .route = fmt::format("/documents/{}", hit.id), .reason = "wiki search"});
    documents.push_back({hit.id, std::move(hit.title), std::move(hit.snippet)});
  }
  if (!documents.empty()) grounding.text += buildGroundingSystemContent(documents, lean ? leanBudget : budget);
  grounding.text = text::trim(grounding.text);
  return grounding;
}

}  // namespace pelora::chat
