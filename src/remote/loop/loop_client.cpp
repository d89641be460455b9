#include "remote/loop/loop_client.h"

#include "agents/roles/cut_text.h"
#include "base/json_object.h"
#include "http/message.h"

namespace pelora::remote {

namespace {

using agents::clampRunes;

struct CodeAgentLocalLoopCheckOutcome {
  const agents::CheckSkillOutcome& check;

  void members(auto&& json) {
    json("SkillID", check.skillID);
    json("Passed", check.passed);
    json("Reason", clampRunes(text::trim(check.reason), 2000), json::OmitEmpty);
  }
};

// By what the service judges a pushed result. It takes no longer texts and lists.
struct CodeAgentLocalLoopPromoteRequest {
  const std::string& installID;
  const CodeAgentLocalLoopRun& phase;
  const LocalLoopBuildOutcome& outcome;

  void members(auto&& json) {
    constexpr std::size_t mostFindings = 50;
    const auto& report = outcome.report;
    const auto criteria = report.criteria.value_or(std::vector<agents::CriterionResult>());
    std::vector<std::string> met, findings;
    for (const auto& criterion : criteria) {
      if (criterion.isMet()) met.push_back(criterion.text);
    }
    auto open = criteria.size() - met.size();
    for (const auto& finding : report.gateFindings) {
      if (!finding.isGrave()) continue;
      ++open;
      bool isListed = findings.size() < mostFindings && !text::isBlank(finding.message);
      if (isListed) findings.push_back(clampRunes(text::trim(finding.message), 500));
    }
    std::vector<CodeAgentLocalLoopCheckOutcome> checks;
    for (const auto& check : report.checkOutcomes) checks.push_back({check});

    json("InstallID", installID);
    json("WorkBranch", text::trim(phase.workBranch));
    json("HeadSHA", outcome.headSHA, json::OmitEmpty);
    json("Title", clampRunes(outcome.title, 255), json::OmitEmpty);
    json("Summary", clampRunes(outcome.summary, 20000), json::OmitEmpty);
    json("TestsPassed", report.testsPassed);
    json("BuildPassed", report.buildPassed);
    json("CriteriaMet", met, json::OmitEmpty);
    json("FindingsOpen", open, json::OmitEmpty);
    json("AllCriteriaMet", !met.empty() && met.size() == criteria.size(), json::OmitEmpty);
    json("GateVerdict", report.gateVerdict, json::OmitEmpty);
    json("GateDegraded", report.gateDegraded, json::OmitEmpty);
    json("GateReviewer", clampRunes(report.gateReviewer, 64), json::OmitEmpty);
    json("GateFindings", findings, json::OmitEmpty);
    json("ReviewRemediations", report.reviewRemediations, json::OmitEmpty);
    json("CheckSkillOutcomes", checks, json::OmitEmpty);
  }
};

std::string pathOf(std::uint64_t run, std::string_view call) {
  return fmt::format("/code-agent/local-loop/{}/{}", run, call);
}

template <class Reply>
Result<Reply> read(const Result<std::string>& answer) {
  return TRY_IN("decode response", json::decode<Reply>(TRY(answer)));
}

}  // namespace

Result<std::string> LocalLoopClient::call(const Context& context, std::string_view method, const std::string& path,
                                          std::string body) const {
  auto session = TRY(signedIn(bridge_, account_));
  return remoteHostRequest(context, session, method, path, std::move(body));
}

Result<LocalLoopClaimResult> LocalLoopClient::claim(const Context& context,
                                                    const std::vector<std::string>& engines) const {
  auto body = json::encode(json::object("InstallID", installID(), "Engines", engines, json::OmitEmpty, "Capabilities",
                                        std::vector{"desktop.local-loop.v1"}));
  return read<LocalLoopClaimResult>(call(context, "POST", "/code-agent/local-loop/claim", std::move(body)));
}

Result<LocalLoopOrders> LocalLoopClient::renew(const Context& context, std::uint64_t run) const {
  auto body = json::encode(json::object("InstallID", installID()));
  return read<LocalLoopOrders>(call(context, "POST", pathOf(run, "renew"), std::move(body)));
}

Result<LocalLoopOrders> LocalLoopClient::event(const Context& context, std::uint64_t run,
                                               CodeAgentLocalLoopEventRequest request) const {
  request.installID = installID();
  return read<LocalLoopOrders>(call(context, "POST", pathOf(run, "event"), json::encode(request)));
}

Result<> LocalLoopClient::scope(const Context& context, std::uint64_t run, const LocalLoopScopeOutcome& outcome) const {
  const auto question = text::trim(outcome.question);
  auto body = question.empty()
                  ? json::encode(json::object("InstallID", installID(), "Spec", outcome.spec, json::OmitEmpty,
                                              "Criteria", outcome.criteria, json::OmitEmpty))
                  : json::encode(json::object("InstallID", installID(), "Question", question));
  TRY(call(context, "POST", pathOf(run, "scope"), std::move(body)));
  return {};
}

Result<LocalLoopPromoteResult> LocalLoopClient::promote(const Context& context, const CodeAgentLocalLoopRun& phase,
                                                        const LocalLoopBuildOutcome& outcome) const {
  auto body = json::encode(CodeAgentLocalLoopPromoteRequest{installID(), phase, outcome});
  return read<LocalLoopPromoteResult>(call(context, "POST", pathOf(phase.runID, "promote"), std::move(body)));
}

Result<LocalLoopOrders> LocalLoopClient::budget(const Context& context, std::uint64_t run) const {
  return read<LocalLoopOrders>(
      call(context, "GET", pathOf(run, "budget?installId=") + http::percentEncode(installID())));
}

}  // namespace pelora::remote
