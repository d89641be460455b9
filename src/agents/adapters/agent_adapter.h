#pragma once

#include "runtime/protocol/adapter.h"

namespace pelora::agents {

// The agent's program had ended before the turn began: a new adapter can do it.
inline constexpr ErrorKind programEnded{"program ended"};

// One of the user's agent programs as a provider of AI turns. Nobody may call its turns after it has gone.
class AgentAdapter : public runtime::Adapter {
 public:
  // False once the program has ended, or never came to answer: a new adapter is worth trying then. One that
  // refuses to work, such as a program that is too new, stays usable and says why.
  virtual bool usable() const { return true; }

  // Whether a model service has refused the sign-in that the program has. It may keep that one until it ends, whatever
  // the user does, so the next turns are for a new program.
  virtual bool refused() const { return false; }
};

}  // namespace pelora::agents
