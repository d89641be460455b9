#include "runtime/open_turn.h"

namespace pelora::runtime {

OpenTurn::~OpenTurn() {
  if (!isLetGo_) (void)letGo(timeToStop_);
}

Result<> OpenTurn::open(const Context& wanted, Adapter& adapter, ExecutionRequest request, const BeginAnew& beginAnew) {
  auto giveUp = wanted.onCancel([this] { life_.cancel(); });  // nobody can stop a turn that isn't there yet
  if (wanted.ended()) return fail(wanted.cause());
  session_ = TRY(begin(adapter, request, beginAnew));
  if (!session_.events) return fail("runtime adapter returned no event stream");
  if (session_.nativeSessionRef != request.resumeCursor) newSessionRef_ = session_.nativeSessionRef;
  return {};
}

Result<SessionHandle> OpenTurn::begin(Adapter& adapter, ExecutionRequest& request, const BeginAnew& beginAnew) const {
  if (request.resumeCursor.empty()) return adapter.start(life_, request);
  auto resumed = adapter.resume(life_, request);
  if (resumed || life_.ended() || !resumed.error().is(errors::notFound)) return resumed;
  request.resumeCursor.clear();
  TRY(beginAnew(request, resumed.error()));
  return adapter.start(life_, request);
}

Result<> OpenTurn::stop(const Read& read, const std::function<void(const Result<>& answer)>& answered) {
  if (life_.ended()) return {};  // given up while it was opened
  Tasks asking(life_);           // beside the reading, as the adapter may wait for room in its queue
  TRY(asking.start("stop agent", [&](const Context& context) {
    auto answer = session_.turn->stop(context.within(timeToStop_));
    if (answered) answered(answer);
  }));
  TRY(read(life_.within(2 * timeToStop_)));
  return {};
}

// An agent does nothing else while its queue is full.
bool OpenTurn::letGo(Duration patience) {
  isLetGo_ = true;
  life_.cancel();
  if (!session_.events) return true;
  auto limit = bridge_.tasks().context().within(patience);
  while (waitAny(limit, *session_.events)) {
    if (session_.events->pollAll().empty()) return true;
    if (limit.ended()) break;
  }
  return false;
}

}  // namespace pelora::runtime
