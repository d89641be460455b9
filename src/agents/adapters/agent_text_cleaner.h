#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/protocol/execution_request.h"

// What agents say, made fit for events and errors: without secrets, places of this machine and NUL characters.
namespace pelora::agents {

// How much of a text an agent's events take.
struct TextLimit {
  std::size_t bytes = std::string::npos, characters = std::string::npos;
};

// For all texts but the answer itself: trimmed, cut, and without paths.
std::string sanitizeText(std::string_view text, const TextLimit& limit);

inline constexpr TextLimit agentTextLimit{.bytes = 16000}, eventTextLimit{.characters = 8000};
inline std::string sanitizeAgentText(std::string_view text) { return sanitizeText(text, agentTextLimit); }

// A whole answer: trimmed, never cut, its paths shown as seen from the request's folders. JSON stays JSON, and an
// answer for a program as it is.
std::string sanitizeTextForWorkspace(std::string_view text, const runtime::ExecutionRequest& request);

// An error as it may leave an adapter; `otherwise` when nothing of its text is left.
Error sanitizeError(const Error& error, const TextLimit& limit, std::string_view otherwise);

// Whether a model service refuses for money. It does so with the status of a request that it doesn't take.
bool isAboutBalance(std::string_view refusal);

// The first that isn't blank, trimmed.
std::string firstNonBlank(std::initializer_list<std::string_view> texts);

// An answer that comes in pieces, cleaned as if it came at once: a path or a secret that may go on in the next piece
// is held back until it is whole, and so is all of an answer in JSON.
class StreamedAnswer {
 public:
  explicit StreamedAnswer(const runtime::ExecutionRequest& request);

  // What can be shown now; perhaps nothing.
  std::string add(std::string_view piece);

  // What was held back, when something else comes.
  std::string rest();

 private:
  std::string clean(std::string_view text);

  const std::vector<std::string> roots_;
  const bool isForProgram_, isJSON_;
  std::string held_;
  std::string before_ = " ";  // stands for the end of the text so far, by which the next piece is judged
};

}  // namespace pelora::agents
