#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/json_value.h"
#include "base/text.h"
#include "chat/skills.h"
#include "fakes/bridge.h"
#include "fakes/call.h"
#include "fakes/cloud.h"
#include "fakes/scripted_adapter.h"
#include "runtime/protocol/adapter_registry.h"
#include "runtime/turns.h"
#include "wiki/schema.h"
#include "wiki/wiki.h"

namespace pelora::runtime {

using fakes::need;
using Stage = fakes::ScriptedAdapter::Stage;

// What a stream of events says, each event on a line: "message.completed assistant Hello", at last "done completed".
inline std::vector<std::string> linesOf(std::string_view stream) {
  std::vector<std::string> lines;
  for (auto frame : text::split(stream, "\n\n")) {
    if (auto event = parseCanonicalRuntimeFrame(frame); event && frame.starts_with("event: runtime")) {
      const auto& data = event->data;
      auto line = event->kind;
      for (const auto* part : {&data.role, &data.status, &data.code, &data.text, &data.summary, &data.message}) {
        if (!part->empty()) line += " " + *part;
      }
      if (data.approval) line += " " + data.approval->requestID + " " + data.approval->decision;
      lines.push_back(std::move(line));
    } else if (frame.starts_with("event: done")) {
      lines.push_back("done " + std::string(text::split(frame, "\"")[3]));
    }
  }
  return lines;
}

// A bridge that has nothing but AI turns, with one agent. Another one on the same folder goes on where it ended.
struct TurnsDaemon {
  TurnsDaemon(const fs::path& folder, const std::string& apiBase, std::shared_ptr<fakes::ScriptedAdapter> does,
              TurnRunner::Limits atMost = {.stop = 400ms, .stopAnswer = 5min})
      : limits(atMost), agent(std::move(does)), bridge(schemas(), changeTo(apiBase), folder) {
    need(adapters.add(Context(), agent));
    adapters.complete();
  }
  ~TurnsDaemon() { end(); }

  // As the process does both.
  void startLoops() {
    for (const auto& loop : room.loops) need(bridge->tasks().start(loop.name, loop.work));
  }
  void end() {
    bridge->context().cancel();
    bridge->tasks().stop();
  }

  fakes::Recorder ask(const std::string& method, const std::string& path, std::string body = "{}",
                      const Context& context = {}) const {
    return fakes::call(room, method, "/ai-runtime/session" + path, std::move(body),
                       {{"Origin", "pelora-app://localhost"}}, context);
  }

  // A new session's path.
  std::string admit(std::string_view more = {}) const {
    auto body = fmt::format(R"({{"logicalConversationId":"chat:{}","providerInstanceId":"{}"{}}})", newUUID(),
                            agent->instance.id, more);
    return "/" + need(json::decode<json::Value>(ask("POST", "", body).body))["id"].get<std::string>();
  }

  static std::vector<Database::Schema> schemas() { return {wiki::schema(), schema()}; }
  static std::function<void(Config&)> changeTo(const std::string& apiBase) {
    return [&](Config& config) { config.apiBase = apiBase; };
  }

  const TurnRunner::Limits limits;
  std::shared_ptr<fakes::ScriptedAdapter> agent;
  fakes::TestBridge bridge;
  AdapterRegistry adapters;
  chat::BuilderTools builder{*bridge};
  wiki::Wiki wiki{*bridge, {}};
  chat::Skills skills{*bridge};
  Store store{*bridge, need(loadOrCreateKey(*bridge->config()))};
  Turns turns{*bridge, store, adapters, builder, wiki, skills, limits};
  const Room room = turns.room();
};

}  // namespace pelora::runtime
