#include "chat/tool_loop.h"

#include <algorithm>

#include "base/json_object.h"
#include "chat/model_context.h"
#include "http/replies.h"

namespace pelora::chat {

namespace {

constexpr std::string_view noAnswer = "No response was generated. Please try again.";
constexpr auto nobodySees =
    "error: nobody has this conversation open, so the user gets nothing but the text of your answer. Say there what it "
    "was to be, and that the user can ask for it again.";

// A tool as agents get it, and as models do.
struct ToolDefinition {
  std::string name, description;
  json::Raw inputSchema;

  void members(auto&& json) {
    json("name", name);
    json("description", description);
    json("inputSchema", inputSchema);
  }
};

struct ToolResult {
  struct Part {
    std::optional<std::string> text;
    void members(auto&& json) { json("text", text); }
  };
  std::optional<std::vector<Part>> content;
  json::Raw meta;

  void members(auto&& json) {
    json("content", content);
    json("_meta", meta);
  }
};

// What a result has to show to the user.
struct Shown {
  bool editProposal = false, generatedArtifact = false;

  void members(auto&& json) {
    json("editProposal", editProposal);
    json("generatedArtifact", generatedArtifact);
  }
};

struct ToolAnswer {
  std::string text;  // for the model
  json::Raw meta;    // for the client, when there is something to show
  Shown shown;
};

std::string toolResultText(const json::Raw& result, const std::optional<std::vector<ToolResult::Part>>& content) {
  if (!content) return result.text;
  std::string text;
  for (const auto& part : *content) {
    if (part.text) text += *part.text + '\n';
  }
  return text.substr(0, text.find_last_not_of('\n') + 1);
}

// Whatever goes wrong, the model gets to read it.
ToolAnswer runOneTool(const Context& context, const ChatTurn& turn, const ToolCall& call) {
  const auto& [name, written] = call.function;
  if (name.empty()) return {"error: tool call missing name"};
  json::Raw arguments{text::isBlank(written) ? "{}" : written};
  json::Reader reader(arguments.text);
  reader.readObject([&](std::string_view) { reader.skip(); });
  if (auto read = reader.finish(); !read) {
    return {fmt::format("error: could not parse arguments for {}: {}", name, read.error().text())};
  }
  auto result = turn.useTool(context, name, arguments);
  if (!result) return {"error: " + result.error().text()};
  auto decoded = json::decode<ToolResult>(result->text);
  if (!decoded) return {result->text};
  auto shown = json::decode<Shown>(decoded->meta.text).value_or(Shown());
  return {toolResultText(*result, decoded->content), std::move(decoded->meta), shown};
}

ChatMessage answerTo(const ToolCall& call, std::string text) {
  return {.role = "tool", .content = std::move(text), .toolCallID = call.id};
}

class StreamedLoop {
 public:
  StreamedLoop(const Context& context, ChatTurn turn, Generation& generation)
      : context_(context), turn_(std::move(turn)), generation_(generation) {}

  Result<LastAnswer> run() {
    LastAnswer last{std::string(noAnswer), {}};
    for (int turn = 0; turn <= turn_.turnLimit + 1; ++turn) {
      if (turn > turn_.turnLimit) turn_.request.tools.clear();  // it has looked long enough, and has to answer
      auto answer = ask();
      if (context_.ended()) return fail(context_.cause());
      if (!answer) {
        const auto& error = answer.error();
        if (turn == 0 && !shown_) return fail(error);
        logLine(fmt::format("[local-llm] tool-loop turn {}: {}", turn, error.text()));
        // Half an answer must not pass for a whole one, and the user would repeat in vain what is too long.
        if (shown_ || isAboutRoom(error)) return fail("{}", error.text());
        last.failure = error;
        break;
      }
      last.text = text::isBlank(answer->text) ? noAnswer : answer->text;
      if (answer->toolCalls.empty()) break;
      if (turn < turn_.turnLimit) useTools(*answer);
    }
    if (!shown_) generation_.recordText({std::string(noAnswer)});
    return last;
  }

 private:
  static bool isAboutRoom(const Error& error) {
    return error.is(errors::tooLarge) || error.is(questionTooLong) || error.is(answerCutOff);
  }

  // With as much of what has been said as the model takes.
  Result<Completion> ask() {
    bool apart = !spoke_;  // from the text of earlier turns
    auto say = [&](const std::vector<std::string>& pieces) {
      if (!std::exchange(apart, true)) generation_.recordText({"\n\n"});
      generation_.recordText(pieces);
      if (!std::all_of(pieces.begin(), pieces.end(), text::isBlank)) shown_ = spoke_ = true;
    };
    auto think = [&](const std::string& thought) {
      generation_.record("status", json::encode(json::object("message", thought)));
    };
    auto& request = turn_.request;
    std::size_t tools = 0;
    for (const auto& tool : request.tools) tools += tool.text.size();
    Completion answer;
    TRY(askWithinContext(turn_.server.contextSize, [&](std::size_t room) -> Result<> {
      fitInto(room - std::min(room / 2, tools), request.messages);
      answer = TRY(streamTurn(context_, turn_.server, request, say, think));
      return {};
    }));
    return answer;
  }

  void useTools(const Completion& answer) {
    auto& messages = turn_.request.messages;
    add(messages, answer.message());
    for (const auto& call : answer.toolCalls) {
      const auto& name = call.function.name;
      generation_.record("tool_call", json::encode(json::object("name", name, "status", "executing")));
      auto answered = runOneTool(context_, turn_, call);
      bool isToSee = answered.shown.editProposal || answered.shown.generatedArtifact;
      if (isToSee && !generation_.hasSubscribers()) {
        answered.text = nobodySees;  // clients that join later get only the text
      } else {
        if (answered.shown.editProposal) show("edit_proposal", answered.meta);
        if (answered.shown.generatedArtifact) show("generated_artifact", answered.meta);
      }
      generation_.record("tool_call", json::encode(json::object("name", name, "status", "complete")));
      add(messages, answerTo(call, std::move(answered.text)));
    }
  }

  void show(std::string_view event, const json::Raw& data) {
    generation_.record(event, json::encode(data));
    shown_ = true;
  }

  const Context& context_;
  ChatTurn turn_;
  Generation& generation_;
  bool shown_ = false;  // the user has got something
  bool spoke_ = false;  // some of it was text
};

}  // namespace

std::vector<json::Raw> openAIToolSchemas(const Toolbox& toolbox, const Context& context) {
  std::vector<json::Raw> schemas;
  for (const auto& tool : toolbox.list(context, {ToolGroup::wiki, ToolGroup::editing, ToolGroup::office,
                                                 ToolGroup::writing, ToolGroup::web, ToolGroup::synced})) {
    auto definition = json::decode<ToolDefinition>(tool.text);
    if (!definition || definition->name.empty()) continue;
    auto& [name, description, parameters] = *definition;
    // One tool without a schema, and the server would refuse them all.
    if (!parameters.text.starts_with('{')) parameters.text = R"({"type":"object","properties":{}})";
    schemas.push_back(
        {json::encode(json::object("type", "function", "function",
                                   json::object("name", name, "description", description, "parameters", parameters)))});
  }
  return schemas;
}

Result<LastAnswer> runToolLoop(const Context& context, ChatTurn turn, Generation& generation) {
  return StreamedLoop(context, std::move(turn), generation).run();
}

}  // namespace pelora::chat
