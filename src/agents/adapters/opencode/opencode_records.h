#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json_at.h"

// What OpenCode's server tells, as far as it matters here.
namespace pelora::agents::opencode {

// What stands there, or nothing where it has another form.
template <class T>
T read(const json::Raw& value) {
  return json::at<T>(value.text);
}

// Why the agent gave up, or the provider of its model.
struct Trouble {
  std::string name;
  json::Raw data;

  bool isAbort() const { return name == "MessageAbortedError"; }

  void members(auto&& json) {
    json("name", name);
    json("data", data);
  }
};

struct TroubleData {
  int statusCode = 0;  // of the provider's answer
  std::string message;

  void members(auto&& json) {
    json("statusCode", statusCode);
    json("message", message);
  }
};

// A message or a session.
struct Info {
  std::string id, sessionID, parentID;
  std::string role;    // whose message it is: "user", "assistant"
  std::string mode;    // "compaction" for a summary that makes room
  std::string finish;  // why the model stopped: "stop", "length", "unknown" when its connection broke
  json::Raw tokens;    // how many the model has used
  double cost = 0;     // in dollars
  std::optional<Trouble> error;

  void members(auto&& json) {
    json("id", id);
    json("sessionID", sessionID);
    json("parentID", parentID);
    json("role", role);
    json("mode", mode);
    json("finish", finish);
    json("tokens", tokens);
    json("cost", cost);
    json("error", error);
  }
};

struct ToolState {
  std::string status, title, output;
  json::Raw input, metadata;

  void members(auto&& json) {
    json("status", status);
    json("title", title);
    json("output", output);
    json("input", input);
    json("metadata", metadata);
  }
};

// A piece of a message: some text, a thought, a tool at work.
struct Part {
  std::string id, sessionID, messageID, type, text, tool;
  ToolState state;

  void members(auto&& json) {
    json("id", id);
    json("sessionID", sessionID);
    json("messageID", messageID);
    json("type", type);
    json("text", text);
    json("tool", tool);
    json("state", state);
  }
};

struct Option {
  std::string label;

  void members(auto&& json) { json("label", label); }
};

struct Question {
  std::string question, prompt;
  std::vector<Option> options;

  void members(auto&& json) {
    json("question", question);
    json("prompt", prompt);
    json("options", options);
  }
};

// A word, or an object with the word as its type.
struct Status {
  std::string type;
  // Of a "retry":
  int attempt = 0;        // how often the provider has failed to answer the same request
  std::int64_t next = 0;  // when it is asked again, in milliseconds since 1970
  std::string message;    // why it has failed

  void readJSON(json::Reader& reader) {
    if (reader.peek() == '"') return reader.readText(type);
    reader.readObject([&](std::string_view name) {
      if (name == "type") return reader.read(type);
      if (name == "attempt") return reader.read(attempt);
      if (name == "next") return reader.read(next);
      if (name == "message") return reader.read(message);
      reader.skip();
    });
  }
};

// The properties of all events. Each kind has some of them.
struct Properties {
  std::string id, sessionID, messageID, partID, requestID;
  Info info;
  Part part;
  std::string field, delta;
  Status status;
  Trouble error;
  std::string permission, type, title;
  std::vector<std::string> patterns;
  json::Raw metadata;  // of a permission: what the tool is told
  json::Raw tool;      // of a permission: the call that needs it
  std::string reply;
  Question question;  // when it is the only one, its members stand here
  std::vector<Question> questions;

  void members(auto&& json) {
    json("id", id);
    json("sessionID", sessionID);
    json("messageID", messageID);
    json("partID", partID);
    json("requestID", requestID);
    json("info", info);
    json("part", part);
    json("field", field);
    json("delta", delta);
    json("status", status);
    json("error", error);
    json("permission", permission);
    json("type", type);
    json("title", title);
    json("patterns", patterns);
    json("metadata", metadata);
    json("tool", tool);
    json("reply", reply);
    question.members(json);
    json("questions", questions);
  }
};

// The answer to a prompt: the agent's last message.
struct Reply {
  Info info;
  std::vector<Part> parts;

  void members(auto&& json) {
    json("info", info);
    json("parts", parts);
  }
};

}  // namespace pelora::agents::opencode
