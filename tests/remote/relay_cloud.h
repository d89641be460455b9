#pragma once

#include "base/crypto.h"
#include "base/json_value.h"
#include "fakes/cloud.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "remote/host/relay_records.h"

namespace pelora::remote {

// The service's side of a paired machine, on a fakes::Cloud. Offers each command again until it is acknowledged or has
// expired, and takes nothing that isn't signed as agreed. Any thread may call.
class RelayCloud {
 public:
  static constexpr std::uint64_t hostID = 12;

  // `hostKey`: the machine's public key, in Base64.
  RelayCloud(fakes::Cloud& cloud, std::string installID, std::string hostKey)
      : cloud_(cloud), installID_(std::move(installID)), hostKey_(std::move(hostKey)) {
    // Goes with the last request that is being answered.
    std::shared_ptr<void> used(nullptr, [over = over_](void*) { over.set(); });
    cloud_.replace("/remote-desktop-host/",
                   [this, used = std::move(used)](auto& request, auto& reply) { answer(request, reply); });
  }
  ~RelayCloud() {
    cloud_.replace("/remote-desktop-host/");
    (void)over_.await(fakes::patience());
  }

  void setState(const std::string& state) {  // of the pairing: "pending" or "paired"
    std::lock_guard lock(mutex_);
    state_ = state;
  }
  void setID(std::uint64_t id) {  // another pairing in the place of this one
    std::lock_guard lock(mutex_);
    listedID_ = id;
  }
  void forgetOnce() {  // the next list is empty
    std::lock_guard lock(mutex_);
    isForgotten_ = true;
  }
  void failAt(const std::string& content) {  // with status 500, whenever an event has it
    std::lock_guard lock(mutex_);
    badContent_ = content;
  }
  std::string state() const {
    std::lock_guard lock(mutex_);
    return state_;
  }

  // A command to be offered from now on. `change` makes it another one than was signed.
  using Change = std::function<void(CommandEnvelope& command)>;
  CommandEnvelope send(const std::string& action, const std::string& payload = {}, std::uint64_t session = 5,
                       const Change& beforeSigning = {}, const Change& change = {}) {
    std::lock_guard lock(mutex_);
    ++last_;
    CommandEnvelope command{.version = 1,
                            .commandID = 100 + last_,
                            .envelopeID = fmt::format("envelope-{}", last_),
                            .tenantID = 3,
                            .ownerUserID = 7,
                            .remoteHostID = hostID,
                            .sessionID = session,
                            .sequence = last_,
                            .action = action,
                            .expiresAt = Time::now() + 1min,
                            .idempotencyKey = fmt::format("key-{}", last_),
                            .payload = {payload}};
    if (beforeSigning) beforeSigning(command);
    command.signature = toBase64(sign(textOf(command), key_));
    if (change) change(command);
    offered_.push_back(command);
    return command;
  }

  // What it has taken, in order. Waits until there are `atLeast` so many.
  std::vector<json::Value> acknowledgements(std::size_t atLeast = 0) { return await(acknowledgements_, atLeast); }
  std::vector<json::Value> events(std::size_t atLeast = 0) { return await(events_, atLeast); }
  std::vector<json::Value> heartbeats(std::size_t atLeast = 0) { return await(heartbeats_, atLeast); }

  // What happens while it is asked for commands. To be set before anybody asks.
  std::function<void()> whileAsked;

  // How often it was asked for commands; waits in the same way.
  std::size_t claims(std::size_t atLeast = 0) {
    std::unique_lock lock(mutex_);
    arrived_.wait_until(lock, *fakes::patience().deadline(), [&] { return claims_ >= atLeast; });
    return claims_;
  }

 private:
  using Messages = std::vector<json::Value>;

  // The parts of a message that are signed as they came.
  struct Signed {
    json::Raw snapshot, result;
    void members(auto&& json) {
      json("Snapshot", snapshot);
      json("Result", result);
    }
  };

  struct EventRequest {
    json::Raw event;
    void members(auto&& json) { json("Event", event); }
  };

  static std::string hex(std::string_view text) { return toHex(sha256(text)); }
  static std::string hexOrNone(const json::Raw& part) {
    return part.text.empty() || part.text == "null" ? "" : hex(part.text);
  }

  static std::string textOf(const CommandEnvelope& c) {
    return fmt::format("pelora-remote-command:v{}:{}:{}:{}:{}:{}:{}:{}:{}:{}:{}:{}", c.version, c.commandID,
                       c.envelopeID, c.tenantID, c.ownerUserID, c.remoteHostID, c.sessionID, c.sequence, c.action,
                       c.expiresAt.nanoseconds(), c.idempotencyKey, hexOrNone(c.payload));
  }

  // The payload with all its blanks: it was signed so.
  static std::string written(CommandEnvelope command) {
    auto payload = std::exchange(command.payload.text, "");
    auto text = json::encode(command);
    return payload.empty() ? text : fmt::format(R"({{"Payload":{},{})", payload, text.substr(1));
  }

  Messages await(const Messages& messages, std::size_t atLeast) {
    std::unique_lock lock(mutex_);
    arrived_.wait_until(lock, *fakes::patience().deadline(), [&] { return messages.size() >= atLeast; });
    return messages;
  }

  void answer(http::Request& request, http::ResponseWriter& reply) {
    auto path = request.path.substr(std::string_view("/remote-desktop-host/").size());
    auto text = request.body().value_or("");
    auto body = json::Value::parse(text, nullptr, false);
    std::unique_lock lock(mutex_);
    auto fits = [&](std::string_view call) { return path == fmt::format("{}/{}", hostID, call); };
    if (path.empty()) return http::writeJSONText(reply, 200, std::exchange(isForgotten_, false) ? "[]" : list());
    if (fits("heartbeat")) return take(heartbeats_, std::move(body), true, reply);
    if (fits("activate")) {
      bool isGood = isSignedBy(
          fmt::format("pelora-remote-host-activate:v1:3:{}:{}:{}", hostID, installID_, confirmedAt_.nanoseconds()),
          body);
      if (isGood) state_ = "paired";
      return http::writeJSONText(reply, isGood ? 200 : 403, "{}");
    }
    if (fits("command/claim")) return claim(body, reply);
    if (fits("command/ack")) return acknowledge(text, std::move(body), reply);
    if (fits("command/event")) return takeEvent(text, std::move(body), reply);
    http::writeError(reply, 404, "there is nothing here");
  }

  std::string list() const {
    return fmt::format(R"([{{"ID":11,"InstallID":"another","State":"paired"}},)"
                       R"({{"ID":{},"InstallID":"{}","State":"{}","PhoneConfirmedAt":"{}"}}])",
                       listedID_, installID_, state_, confirmedAt_.text());
  }

  void claim(const json::Value& body, http::ResponseWriter& reply) {
    if (whileAsked) whileAsked();
    ++claims_;
    arrived_.notify_all();
    auto text = fmt::format("pelora-remote-command-claim:v1:3:7:{}:{}:{}", hostID, body["ClaimID"].get<std::string>(),
                            instantOf(body));
    if (!isSignedBy(text, body)) return http::writeError(reply, 403, "the claim isn't signed");
    std::erase_if(offered_, [](auto& command) { return command.expiresAt < Time::now() - 1s; });
    std::vector<std::string> commands;
    for (const auto& command : offered_) commands.push_back(written(command));
    http::writeJSONText(reply, 200,
                        fmt::format(R"({{"SigningPublicKey":"{}","Commands":[{}]}})",
                                    toBase64(std::string_view(key_).substr(32)), text::join(commands, ",")));
  }

  void acknowledge(std::string_view text, json::Value body, http::ResponseWriter& reply) {
    auto parts = json::decode<Signed>(text).value();
    auto known = commandOf(body);
    bool isGood = known && isSignedBy(fmt::format("pelora-remote-command-ack:v1:{}:{}:{}:{}:{}:{}", hex(textOf(*known)),
                                                  body["EventID"].get<std::string>(), body["State"].get<std::string>(),
                                                  instantOf(body), hexOrNone(parts.snapshot), hexOrNone(parts.result)),
                                      body);
    if (isGood) std::erase_if(offered_, [&](auto& one) { return one.commandID == known->commandID; });
    take(acknowledgements_, std::move(body), isGood, reply);
  }

  void takeEvent(std::string_view text, json::Value body, http::ResponseWriter& reply) {
    auto parts = json::decode<Signed>(json::decode<EventRequest>(text).value().event.text).value();
    const auto& event = body["Event"];
    if (event.value("Content", std::string()) == badContent_) return http::writeError(reply, 500, "out of order");
    auto known = commandOf(body);
    bool isGood =
        known && isSignedBy(fmt::format("pelora-remote-command-event:v1:{}:{}:{}:{}:{}:{}:{}", hex(textOf(*known)),
                                        event["EventID"].get<std::string>(), event["Kind"].get<std::string>(),
                                        event["State"].get<std::string>(), instantOf(event),
                                        hex(event.value("Content", std::string())), hexOrNone(parts.result)),
                            event);
    take(events_, event, isGood, reply);
  }

  void take(Messages& messages, json::Value message, bool isGood, http::ResponseWriter& reply) {
    if (!isGood) return http::writeError(reply, 403, "the message isn't signed");
    messages.push_back(std::move(message));
    arrived_.notify_all();
    http::writeJSONText(reply, 200, "{}");
  }

  std::optional<CommandEnvelope> commandOf(const json::Value& body) {
    for (const auto& command : offered_) known_[command.commandID] = command;
    auto found = known_.find(body["CommandID"].get<std::uint64_t>());
    if (found == known_.end() || found->second.envelopeID != body["EnvelopeID"]) return {};
    return found->second;
  }

  static std::int64_t instantOf(const json::Value& body) {
    return Time::parse(body["OccurredAt"].get<std::string>()).value().nanoseconds();
  }

  bool isSignedBy(std::string_view text, const json::Value& body) const {
    return isSignedBase64(text, body["Signature"].get<std::string>(), hostKey_);
  }

  fakes::Cloud& cloud_;
  const Event over_;
  const std::string installID_, hostKey_, key_ = newSigningKey();
  const Time confirmedAt_ = Time::now();

  mutable std::mutex mutex_;
  std::condition_variable arrived_;
  std::string state_ = "paired";
  std::string badContent_ = "none";
  std::uint64_t listedID_ = hostID;
  bool isForgotten_ = false;
  std::uint64_t last_ = 0;
  std::size_t claims_ = 0;
  std::vector<CommandEnvelope> offered_;
  std::map<std::uint64_t, CommandEnvelope> known_;
  Messages acknowledgements_, events_, heartbeats_;
};

}  // namespace pelora::remote
