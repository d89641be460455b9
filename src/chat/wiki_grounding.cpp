#include "chat/wiki_grounding.h"

#include "base/text.h"
#include "wiki/wiki.h"

namespace pelora::chat {

namespace {

constexpr int mostHits = 5, mostRecent = 5;
constexpr std::size_t longestExcerpt = 1200;                                  // characters
constexpr std::size_t longestTitle = 150;                                     // characters
constexpr std::size_t spacesBudget = 1500, leanBudget = 1500, budget = 6000;  // bytes

std::string cutWithDots(std::string_view text, std::size_t most) {
  if (text::cutCharacters(text, most).size() == text.size()) return std::string(text);
  if (most <= 3) return std::string(text::cutCharacters(text, most));
  return std::string(text::cutCharacters(text, most - 3)) += "...";
}

// The budgets are for the smallest context that models get by themselves. The user may have given them less, and some
// were trained for less.
std::size_t within(int contextSize, std::size_t budget) {
  constexpr int smallest = 8192;
  if (contextSize == 0) return budget;
  return budget * std::size_t(std::min(contextSize, smallest)) / smallest;
}

// As many as fit, and how many there are beside them.
std::string listOf(const std::vector<wiki::Space>& spaces, std::size_t budget) {
  std::string list;
  for (std::size_t i = 0; i < spaces.size(); ++i) {
    auto next =
        fmt::format("{}{} (id {})", i == 0 ? "" : ", ", cutWithDots(spaces[i].name, longestTitle), spaces[i].id);
    if (list.size() + next.size() > budget) return fmt::format("{} and {} more", list, spaces.size() - i);
    list += next;
  }
  return list;
}

std::string buildAmbientContext(Bridge& bridge, const Context& context, int contextSize) {
  auto spaces = wiki::listSpaces(bridge, context).value_or(std::vector<wiki::Space>());
  auto recent = wiki::listRecent(bridge, context, mostRecent).value_or(std::vector<wiki::DocRow>());
  if (spaces.empty() && recent.empty()) return {};
  std::string overview = "The user's wiki at a glance:\n";
  if (!spaces.empty()) overview += fmt::format("Spaces: {}.\n", listOf(spaces, within(contextSize, spacesBudget)));
  if (!recent.empty()) {
    overview += "Most recently updated documents:\n";
    for (const auto& document : recent) {
      overview += fmt::format("- [{}](/documents/{})\n", cutWithDots(document.title, longestTitle), document.id);
    }
  }
  return overview += '\n';
}

// As many of the documents as fit, the last one cut.
std::string buildGroundingSystemContent(const std::vector<wiki::DocRow>& documents, std::size_t budget) {
  std::string content =
      "Answer the user's question using the wiki context below. Cite the documents you rely on as "
      "[Title](/documents/ID). If the context does not contain the answer, say so plainly.\n\nWiki context:\n";
  for (const auto& document : documents) {
    auto section = fmt::format("\n## {} (/documents/{})\n{}\n", document.title, document.id, document.snippet);
    if (content.size() >= budget) break;
    auto left = budget - content.size();
    content += cutWithDots(section, left);
    if (section.size() > left) break;
  }
  return content;
}

}  // namespace

Grounding buildGroundingFloor(wiki::Wiki& wiki, const Context& context, std::string_view question, bool lean,
                              int contextSize) {
  auto& bridge = wiki.bridge();
  if (bridge.config()->disableGrounding) return {};
  Grounding grounding{buildAmbientContext(bridge, context, contextSize), {}};
  auto hits = wiki.search(context, text::trimmed(question), mostHits);
  if (!hits) bridge.logf("[local-llm] grounding search failed: {}", hits.error().text());
  auto documents = std::move(hits).value_or(std::vector<wiki::DocRow>());
  for (auto& document : documents) {
    if (!lean) {
      auto whole = wiki::readDoc(bridge, context, document.id);
      if (whole && !whole->bodyText.empty()) document.snippet = cutWithDots(whole->bodyText, longestExcerpt);
    }
    grounding.sources.push_back({.id = document.id,
                                 .title = document.title,
                                 .route = fmt::format("/documents/{}", document.id),
                                 .reason = "wiki search"});
  }
  if (!documents.empty()) {
    grounding.text += buildGroundingSystemContent(documents, within(contextSize, lean ? leanBudget : budget));
  }
  grounding.text = text::trim(grounding.text);
  return grounding;
}

}  // namespace pelora::chat
