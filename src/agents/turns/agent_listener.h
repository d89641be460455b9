#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "base/context.h"
#include "base/output_tail.h"

namespace pelora::agents {

// Why a listener ends the program. The first is a success.
inline constexpr ErrorKind turnIsOver{"turn is over"};
inline constexpr ErrorKind endlessAnswer{"endless answer"};

// Reads what an agent's program writes in one turn, line by line, and hands on what is for people. Its two outputs may
// be read on a thread each.
class AgentListener {
 public:
  struct Handlers {
    std::function<void(std::string_view text)> text;
    std::function<void(std::string_view what)> progress;
    std::function<void(std::string_view text)> errorText = {};  // from the error output; by default it goes to `text`
    std::function<void()> anyLine = {};                         // called for each line, whatever it holds
    bool onlyAnswers = false;                                   // of an agent that thinks aloud only the last message
  };

  AgentListener(const Context& context, std::string_view agent, Handlers handlers)
      : thinksAloud_(factsOf(agent).thinksAloud),
        program_(context.child()),
        handlers_(std::move(handlers)),
        output_(codingAgent(agent).output()) {}

  // The context for the program: ends when the turn is complete, or longer than anybody could read.
  const Context& program() const { return program_; }

  void onLine(std::string_view line);
  void flush();  // hands on the text of the lines since the last call
  void onErrorLine(std::string_view line);

  const std::string& session() const { return session_; }  // the program's name for it; empty if it has told none
  const std::string& answer() const { return answer_; }    // the last message, of claude and codex
  bool isRefused() const { return refused_; }              // the model refuses the conversation as it is now
  bool hasText() const { return length_ > 0; }
  bool hasAnswered() const { return answered_; }  // some text was the model's

  // The outcome of the turn, by that of its program. A failure has the program's own explanation.
  Result<> outcome(const Result<>& ended) const;

  // What the program itself has written, not its model: warnings and errors.
  std::string messages() const {
    auto remarks = remarks_.text();
    bool isOpen = !remarks.empty() && !remarks.ends_with('\n');
    return remarks + (isOpen ? "\n" : "") + complaints_.text();
  }

 private:
  void emit(std::string_view text, const std::function<void(std::string_view text)>& handler);

  const bool thinksAloud_;
  const Context program_;
  const Handlers handlers_;
  const std::unique_ptr<AgentOutput> output_;
  std::string session_, answer_, text_;
  bool answered_ = false, refused_ = false;
  OutputTail remarks_{2000}, complaints_{2000};  // messages() on the output, and on the one for errors
  std::atomic<std::size_t> length_ = 0;          // of the text so far, in bytes
};

}  // namespace pelora::agents
