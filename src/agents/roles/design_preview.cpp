#include "agents/roles/design_preview.h"

#include "base/text.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestDocument = 524'288;

constexpr auto designInstructions =
    "You are a senior product designer. Produce an illustrative HTML preview of a planned software change, so that a "
    "reviewer can see what will change before approving the build. Produce one self-contained HTML document.\n"
    "Hard rules: inline CSS only; no script elements; no external resources (no CDN links, fonts, images or "
    "stylesheets); no network requests; well under 300 KB. Support light and dark themes through the "
    "prefers-color-scheme media feature, with explicit colours on the body.\n"
    "Structure: a short header that names the change, then a \"What will change\" section that shows the affected "
    "interface as simplified before and after panels labelled \"Today\" and \"After this change\" (without the "
    "\"Today\" panel when the change adds a brand-new surface). Use realistic content drawn from the spec, never "
    "placeholder text. Give each major region a data-plan-region attribute with a short kebab-case name, so that "
    "reviewers can refer to regions in feedback. Show non-visual changes (interfaces, data, infrastructure) as a "
    "simple "
    "labelled flow or table instead of screens. End with the footnote \"Illustrative preview - drawn by the plan "
    "model, "
    "not a screenshot.\"\n"
    "Reply only with a JSON object {\"html\": string}.";

constexpr auto previewSchema =
    R"({"type":"object","additionalProperties":false,"required":["html"],"properties":{"html":{"type":"string"}}})";

struct PlanPreviewReply {
  std::string html;

  void members(auto&& json) { json("html", html); }
};

std::string previewInput(std::string_view spec, const std::vector<AcceptanceCriterion>& criteria) {
  auto input = fmt::format("Planned change (approved spec draft):\n{}", text::trim(spec));
  if (!criteria.empty()) input += "\n\nAcceptance criteria:\n";
  for (const auto& criterion : criteria) input += fmt::format("- {}\n", criterion.text);
  return input + "\nProduce the illustrative HTML preview document now.";
}

Result<std::string> documentIn(std::string_view answer) {
  const auto reply = TRY(json::decode<PlanPreviewReply>(answer));
  const std::string_view said = reply.html;  // also in a fence, or between sentences
  const auto begin = said.find('<'), end = said.rfind('>');
  if (begin == said.npos || end == said.npos || end < begin) return fail("preview model returned no markup");
  const auto document = said.substr(begin, end + 1 - begin);
  if (document.size() <= longestDocument) return std::string(document);
  return fail("preview document is {} bytes, above the {} byte cap", document.size(), longestDocument);
}

std::string_view whatFailed(const LifecycleStageEvidence& evidence) {
  auto stage = evidence.failure ? std::string_view(evidence.failure->code) : "";
  if (stage == "profile_resolution") return "design profile unavailable";
  if (stage == "skill_resolution") return "design profile skills unavailable";
  return stage == "selection" ? "no runtime available for the design profile" : "preview authoring failed";
}

}  // namespace

Result<std::string> authorPlanPreview(Roles& roles, const Context& context, const RoleTask& task, std::string_view spec,
                                      const std::vector<AcceptanceCriterion>& criteria) {
  auto input = [&](auto&) { return previewInput(spec, criteria); };
  auto answer = roles.ask(context, task,
                          {.role = "design",
                           .instructions = designInstructions,
                           .input = input,
                           .schema = previewSchema,
                           .proseAs = "html"});
  return documentIn(TRY_IN(whatFailed(answer.evidence), std::move(answer.content)));
}

}  // namespace pelora::agents
