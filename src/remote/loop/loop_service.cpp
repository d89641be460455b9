#include "remote/loop/loop_service.h"

#include "http/message.h"

namespace pelora::remote {

namespace {

struct Installation {
  std::string installID = {};
  void members(auto&& json) { json("InstallID", installID); }
};

struct Ignored {
  void members(auto&&) {}
};

std::string pathOf(std::uint64_t run, std::string_view call) {
  return fmt::format("/code-agent/local-loop/{}/{}", run, call);
}

}  // namespace

template <class Reply, class Request>
Result<Reply> LocalLoopClient::post(const Context& context, const std::string& path, Request request) const {
  request.installID = bridge_.device().installID();
  auto session = TRY(signedIn(bridge_, account_));
  auto answer = TRY(remoteHostRequest(context, session, "POST", path, json::encode(request)));
  if constexpr (std::is_same_v<Reply, Ignored>) return Reply();
  return TRY_IN("decode response", json::decode<Reply>(answer));
}

Result<LocalLoopClaimResult> LocalLoopClient::claim(const Context& context,
                                                    const std::vector<std::string>& engines) const {
  CodeAgentLocalLoopClaimRequest request{.engines = engines, .capabilities = {std::string(localLoopCapability)}};
  return post<LocalLoopClaimResult>(context, "/code-agent/local-loop/claim", std::move(request));
}

Result<CodeAgentLocalLoopLease> LocalLoopClient::renew(const Context& context, std::uint64_t run) const {
  return post<CodeAgentLocalLoopLease>(context, pathOf(run, "renew"), Installation());
}

Result<LocalLoopEventResult> LocalLoopClient::event(const Context& context, std::uint64_t run,
                                                    CodeAgentLocalLoopEventRequest request) const {
  return post<LocalLoopEventResult>(context, pathOf(run, "event"), std::move(request));
}

Result<> LocalLoopClient::scope(const Context& context, std::uint64_t run,
                                CodeAgentLocalLoopScopeRequest request) const {
  TRY(post<Ignored>(context, pathOf(run, "scope"), std::move(request)));
  return {};
}

Result<LocalLoopPromoteResult> LocalLoopClient::promote(const Context& context, std::uint64_t run,
                                                        CodeAgentLocalLoopPromoteRequest request) const {
  return post<LocalLoopPromoteResult>(context, pathOf(run, "promote"), std::move(request));
}

Result<LocalLoopBudget> LocalLoopClient::budget(const Context& context, std::uint64_t run) const {
  auto session = TRY(signedIn(bridge_, account_));
  auto path = pathOf(run, "budget?installId=") + http::percentEncode(bridge_.device().installID());
  auto answer = TRY(remoteHostRequest(context, session, "GET", path));
  return TRY_IN("decode response", json::decode<LocalLoopBudget>(answer));
}

}  // namespace pelora::remote
