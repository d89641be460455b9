#include "remote/loop/work_loop.h"

#include "http/replies.h"

namespace pelora::remote {

Room WorkLoop::room() {
  Room room;
  room.answer("/local-loop/enabled", http::with(&WorkLoop::handleLocalLoopEnabled, *this));
  return room;
}

void WorkLoop::letGo() { (void)wake_.offer({}); }

void WorkLoop::handleLocalLoopEnabled(http::Request&, http::ResponseWriter& reply) {
  http::writeError(reply, 503, "not built yet");
}

}  // namespace pelora::remote
