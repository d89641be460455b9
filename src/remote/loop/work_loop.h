#pragma once

#include "bridge/room.h"
#include "remote/loop/phase_report.h"

namespace pelora::remote {

// While the user has it switched on, asks the service for phases of its work and has them carried out here, one at a
// time. Any thread may call.
class WorkLoop {
 public:
  struct Times {
    Duration claim = 30s, renew = 60s;
  };

  WorkLoop(Bridge& bridge, LocalLoopEngine& engine, Times times) : bridge_(bridge), engine_(engine), times_(times) {}
  WorkLoop(Bridge& bridge, LocalLoopEngine& engine) : WorkLoop(bridge, engine, Times()) {}

  Room room();

  // Another account has signed in: it is asked for phases at once. A running one goes on for the account before.
  void letGo();

 private:
  void handleLocalLoopEnabled(http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  LocalLoopEngine& engine_;
  const Times times_;
  Queue<char> wake_{1};
};

}  // namespace pelora::remote
