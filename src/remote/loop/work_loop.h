#pragma once

#include "bridge/room.h"
#include "remote/loop/phase_runner.h"

namespace pelora::remote {

struct WorkLoopTimes {
  Duration claim = 30s;
  PhaseTimes phase = {};
};

// While the user has it switched on for the account that is signed in, asks the service for phases of its work and has
// them carried out here, one at a time. Any thread may call.
class WorkLoop {
 public:
  WorkLoop(Bridge& bridge, LocalLoopEngine& engine, WorkLoopTimes times = {})
      : bridge_(bridge), engine_(engine), times_(times) {}

  Room room();

  // The service is asked for phases of the new account at once. A running one goes on for the account before.
  void accountChanged() { wakeUp(); }

 private:
  void runLocalLoop(const Context& context);
  void noteAccount();
  void tick(const Context& context);
  void giveBack(const Context& context, const LocalLoopClient& service, std::uint64_t run);
  template <class Work>
  bool accept(Work& work, const Account& account);
  bool localLoopReady() const { return bridge_.config()->signedIn(); }
  void wakeUp() { (void)wake_.offer({}); }
  void tellEnabled(http::Request& request, http::ResponseWriter& reply);
  void handleLocalLoopEnabled(http::Request& request, http::ResponseWriter& reply);

  Bridge& bridge_;
  LocalLoopEngine& engine_;
  const WorkLoopTimes times_;
  Queue<char> wake_{1};
  FailureLog claimLog_{"[local-loop] claim"};

  // Used by the loop's thread only: the service wants no claim of this account before that time.
  Clock::time_point notBefore_;
  Account waiting_;
};

}  // namespace pelora::remote
