#include "agents/chat/chat_frames.h"

#include "base/json.h"
#include "base/json_object.h"
#include "http/replies.h"

namespace pelora::agents {

void recordStatus(Generation& generation, std::string_view message) {
  generation.record("status", json::encode(json::object("message", message)));
}

std::string_view chatRunOutcome(const Context& turn, bool stalled, std::string_view answer) {
  if (stalled) return "The assistant stopped responding. Please try again.";
  if (turn.ended()) {
    bool late = turn.cause().is(errors::timedOut);
    return late ? "The assistant timed out before responding. Please try again." : "";
  }
  return text::isBlank(answer) ? noResponse : "";
}

std::string_view chatRunResult(const Context& turn, bool stalled, bool failed) {
  if (stalled) return "stalled";
  if (turn.ended()) return turn.cause().is(errors::timedOut) ? "timed_out" : "cancelled";
  return failed ? "error" : "success";
}

std::string chatErrorFrameDetailed(std::string_view message, std::string_view code, std::string_view hint,
                                   std::string_view detail) {
  return http::eventFrame("error",
                          json::encode(json::object("error", message, "code", code, "hint", hint, "detail", detail)));
}

std::string chatErrorDetail(std::string_view said, const std::optional<Error>& error) {
  said = text::trim(said);
  if (!error) return std::string(said);
  return said.empty() ? error->text() : fmt::format("{}\n{}", said, error->text());
}

}  // namespace pelora::agents
