// What it costs an agent to reach its model by way of the bridge, beside asking the model's service itself; and how
// long it waits for a permission that the rules decide, beside a request that is answered at once.

#include "agents/access/broker.h"
#include "agents/access/model_gateway.h"
#include "agents/access/permission_tools.h"
#include "bridge/daemon_calls.h"
#include "fakes/bridge.h"
#include "http/plain_client.h"
#include "http/replies.h"
#include "http/server.h"
#include "measure.h"
#include "wiki/schema.h"

namespace pelora::bench {
namespace {

using fakes::need;

constexpr int events = 20'000;

// Streams an answer as a model's service does, event by event, but as fast as it can.
void answer(http::Request& request, http::ResponseWriter& reply) {
  (void)request.body();
  const std::string text(60, 'x');
  bool isLong = request.path.starts_with("/stream");
  for (int i = 0; i < (isLong ? events : 1); ++i) {
    (void)http::writeSSE(reply, "content_block_delta", fmt::format(R"({{"index":{},"text":"{}"}})", i, text));
  }
}

struct Way {
  int port;
  std::string target, headers;

  std::string request(std::string_view path, std::string_view body) const {
    return fmt::format("POST {}{} HTTP/1.1\r\nHost: 127.0.0.1\r\n{}Content-Length: {}\r\n\r\n{}", target, path, headers,
                       body.size(), body);
  }
};

double eventsPerSecond(const Way& way) {
  http::PlainClient client(way.port);
  auto start = Clock::now();
  client.send(way.request("/stream/responses", "{}"));
  client.finishSending();  // so that the connection ends with the answer
  std::string piece(64 << 10, 0);
  while (client.readInto(piece.data(), piece.size()) > 0) {
  }
  return events / std::chrono::duration<double>(Clock::now() - start).count();
}

// In milliseconds, on a connection that is open, for a request as large as an agent's first.
double timeToFirstByte(const Way& way) {
  http::PlainClient client(way.port);
  const auto request = way.request("/short/responses", std::string(80'000, ' '));
  std::vector<double> times;
  for (int i = 0; i < 20; ++i) {
    auto start = Clock::now();
    client.send(request);
    auto piece = client.readOnce();
    times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    // The gateway knows the size of an answer that came at once.
    while (!piece.ends_with("0\r\n\r\n") && !piece.ends_with("\n\n")) piece += client.readOnce();
  }
  return median(times);
}

void measureGateway() {
  http::Server service(answer);
  need(service.listen());
  fakes::TestBridge bridge;
  agents::ModelGateway gateway(*bridge, {{"openai", fmt::format("http://127.0.0.1:{}", service.port())}});
  http::RouteTable routes;
  for (const auto& route : gateway.room().routes) need(routes.add(route));
  http::Server front(http::guarded(routes));
  need(front.listen());

  auto grant = need(gateway.issue("run-1", "openai", "key", 1h, 4096));
  const Way direct{service.port(), "", ""};
  const Way through{front.port(), "/internal/model-gateway/openai", fmt::format("Authorization: Bearer {}\r\n", grant)};

  auto rate = alternate([&] { return eventsPerSecond(direct); }, [&] { return eventsPerSecond(through); });
  report("model's answer through the gateway", fmt::format("{:.0f}/s", rate.floor),
         fmt::format("{:.0f}/s", rate.reached), fmt::format("80 %: {:.0f} %", 100 * rate.ratio), rate.ratio >= 0.8);
  auto first = alternate([&] { return timeToFirstByte(direct); }, [&] { return timeToFirstByte(through); });
  report("first byte through the gateway", fmt::format("{:.2f} ms", first.floor),
         fmt::format("{:.2f} ms", first.reached), "under 1 ms more", first.reached - first.floor < 1);
}

constexpr int calls = 200;

// Rules of a service that has many.
std::string ruleset() {
  std::string rules;
  for (int i = 0; i < 200; ++i) {
    rules += fmt::format(R"({{"tools":["Bash"],"command":"\\bdeploy-{}\\s+(?:now|later)\\b","verdict":"deny"}},)", i);
  }
  return R"({"postures":{"auto":[)" + rules + R"({"verdict":"allow"}]}})";
}

void measurePermissions() {
  fakes::TestBridge bridge({wiki::schema()});
  auto account = accountOf(*bridge->config());
  need(bridge->database().run(
      Context(), {"INSERT INTO permission_ruleset_cache (service, tenant_id, user_id, body) VALUES (?, ?, ?, ?)",
                  {account.service, account.tenantID, account.userID, ruleset()}}));
  agents::Broker broker(*bridge);
  auto room = broker.room([](auto) { return agents::Asker{.genKey = "run", .sessionKey = "run"}; });
  room.answer(http::anyMethod, "/internal/nothing", fromOwnProcess([](auto& request, auto&) { (void)request.body(); }));
  http::RouteTable routes;
  for (const auto& route : room.routes) need(routes.add(route));
  http::Server daemon(http::guarded(routes));
  need(daemon.listen("127.0.0.1", 0));
  need(bridge->configuration().savePort(daemon.port()));

  auto ask = json::encode(agents::PermissionRequestBody{
      .runID = "run", .toolName = "Bash", .toolInput = {{"command", {R"("git status --short")"}}}});
  auto milliseconds = [&](std::string_view path) {
    auto start = Clock::now();
    for (int i = 0; i < calls; ++i) need(callDaemon(*bridge, Context(), path, ask));
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count() / calls;
  };
  auto measured = alternate([&] { return milliseconds("/internal/nothing"); },
                            [&] { return milliseconds("/internal/permission-request"); });
  report("a permission decided by 200 rules", fmt::format("{:.2f} ms", measured.floor),
         fmt::format("{:.2f} ms", measured.reached), "under 5 ms", measured.reached < 5);
}

}  // namespace
}  // namespace pelora::bench

int main() {
  pelora::bench::measureGateway();
  pelora::bench::measurePermissions();
}
