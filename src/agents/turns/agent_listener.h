#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "agents/turns/agent_output.h"
#include "base/context.h"
#include "base/output_tail.h"

namespace pelora::agents {

// Why a listener ends the program. The first is a success.
inline constexpr ErrorKind turnIsOver{"turn is over"};
inline constexpr ErrorKind endlessAnswer{"endless answer"};

// Hears what an agent's program says in one turn, line by line, and passes on what is for people. Its two outputs may
// be heard on a thread each.
class AgentListener {
 public:
  struct Audience {
    std::function<void(std::string_view text)> text;
    std::function<void(std::string_view what)> progress;
    std::function<void(std::string_view text)> errorText = {};  // of the output for errors; left out, it's text, too
    std::function<void()> stirs = {};                           // at each line
    bool onlyAnswers = false;                                   // of codex its last words, not what it says on the way
  };

  AgentListener(const Context& context, std::string_view agent, Audience audience)
      : isCodex_(agent == "codex"), program_(context.child()), audience_(std::move(audience)), output_(agent) {}

  // For as long as the program is to run: until it has said all, or more than anybody could read.
  const Context& program() const { return program_; }

  void hear(std::string_view line);
  void passOn();  // the text of the lines since the last call
  void hearError(std::string_view line);

  const std::string& session() const { return session_; }  // as the program calls it; empty when it hasn't
  const std::string& answer() const { return answer_; }    // its last words, of claude and codex
  bool hasSpoken() const { return told_ > 0; }
  bool hasAnswered() const { return answered_; }  // its model has spoken

  // How the turn has ended when its program has ended so. A failure tells what the program has said about it.
  Result<> outcome(const Result<>& ended) const;

  // What the program, not its model, has said: by that, too, a failure is explained.
  std::string ofTheProgram() const { return remarks_.text() + complaints_.text(); }

 private:
  void tell(std::string_view text, const std::function<void(std::string_view text)>& whom);

  const bool isCodex_;
  const Context program_;
  const Audience audience_;
  AgentOutput output_;
  std::string session_, answer_, text_;
  bool answered_ = false;
  OutputTail remarks_{2000}, complaints_{2000};  // on its output, and on the one for errors
  std::atomic<std::size_t> told_ = 0;            // bytes
};

}  // namespace pelora::agents
