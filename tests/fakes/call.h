#pragma once

#include <stdexcept>

#include "bridge/room.h"
#include "fakes/recorder.h"

namespace pelora::fakes {

// Asks a room as a local program would: its routes stand behind the real guard, but no server. The context's end is
// that of the connection.
inline Recorder call(const Room& room, std::string method, std::string path, std::string body = {},
                     http::Headers headers = {}, const Context& context = {}) {
  http::RouteTable routes;
  for (const auto& route : room.routes) {
    if (auto added = routes.add(route); !added) throw std::runtime_error(added.error().text());
  }
  headers.set("Host", "127.0.0.1");
  auto query = path.find('?') == path.npos ? std::string() : path.substr(path.find('?') + 1);
  http::Request request{.method = std::move(method),
                        .path = path.substr(0, path.find('?')),
                        .query = std::move(query),
                        .rawPath = path.substr(0, path.find('?')),
                        .headers = std::move(headers),
                        .context = context,
                        .stream = http::bodyOf(std::move(body))};
  Recorder reply;
  if (room.beforeEach) room.beforeEach();
  http::guarded(routes)(request, reply);
  return reply;
}

}  // namespace pelora::fakes
