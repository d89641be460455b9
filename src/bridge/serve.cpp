#include "bridge/serve.h"

#include "bridge/daemon_lock.h"
#include "bridge/stop_signals.h"
#include "http/server.h"
#include "http/sockets.h"

namespace pelora {

namespace {

Result<> serveUntilTold(Bridge& bridge, std::uint16_t port, const std::vector<Room>& rooms) {
  http::RouteTable routes;
  for (const auto& room : rooms) {
    for (const auto& route : room.routes) TRY(routes.add(route));
  }
  const bool isHosted = bridge.profile() == RuntimeProfile::hosted;
  http::Server server([&rooms, answer = http::guarded(routes, isHosted)](auto& request, auto& reply) {
    for (const auto& room : rooms) {
      if (room.beforeEach) room.beforeEach();
    }
    answer(request, reply);
  });
  // On a hosted machine the service's own caller may be another user.
  if (!isHosted) {
    orLog("warning: other users of this machine can use this bridge", server.refuseOtherUsers());
  }
  TRY(server.listen("127.0.0.1", port));
  auto savePort = [&bridge, port = server.port()] {
    auto saved = bridge.configuration().savePort(port);
    if (!saved) bridge.logf("warning: the desktop program can't find this bridge: save port: {}", saved.error().text());
    return saved.has_value();
  };
  // A full disk may have room later. The log says why a window that opens meanwhile can't find this bridge.
  auto tryAgain = [savePort](const Context& context) {
    while (context.sleep(10s) && !savePort()) {
    }
  };
  if (!savePort()) TRY(bridge.tasks().start("port", tryAgain));
  bridge.logf("listening on 127.0.0.1:{}", server.port());
  for (const auto& room : rooms) {
    for (const auto& loop : room.loops) TRY(bridge.tasks().start(loop.name, loop.work));
  }

  (void)bridge.shutdownRequested().await(Context());
  const auto end = Clock::now() + 4500ms;  // the desktop shell waits for 5 s
  server.closePort();                      // first: it takes an open port for a bridge that hangs, and kills it
  server.finish(3500ms);                   // what is being answered gets that long
  bridge.context().cancel();
  leaveAfter(end - Clock::now());  // agents may have work to commit
  server.shutdown();
  return {};
}

}  // namespace

// Who has the lock lives, or is ending: then its port is closed already, and the desktop shell may have started the
// next one.
Result<Descriptor> becomeTheDaemon(Bridge& bridge) {
  auto lockFile = daemon_lock::fileOf(bridge.configuration());
  auto patience = bridge.context().within(10s);
  while (true) {
    auto lock = files::lock(Context().within(100ms), lockFile);
    if (lock) {
      orLog("agents may look for the data elsewhere",
            daemon_lock::writeDataFolder(*lock, bridge.config()->dataFolder()));
      return lock;
    }
    if (!lock.error().is(errors::timedOut)) {
      orLog("a second daemon won't be noticed", fail(lock.error()));
      return Descriptor();
    }
    bridge.configuration().refresh();
    auto port = std::uint16_t(bridge.config()->bridgePort);
    bool answers = http::connectTo(patience, "127.0.0.1", port).has_value();
    if (answers || patience.ended()) return fail("already running on port {}", port);
  }
}

Result<> serve(Bridge& bridge, std::uint16_t port, const std::vector<Room>& rooms) {
  auto served = serveUntilTold(bridge, port, rooms);
  bridge.tasks().stop();  // after the last request, which may have started some
  return served;
}

}  // namespace pelora
