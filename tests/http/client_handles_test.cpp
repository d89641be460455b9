/*
 * Makes two exchanges with a local server, each through ClientHandles of its own, and counts the
 * server's connections to see if the second took over the first one's. One connection means that
 * it was used again, two that it was given up.
 */
#include "http/client_handles.h"

#include <gtest/gtest.h>

#include "peer.h"

namespace pelora::http {
namespace {

// One exchange, from an address of this machine.
void call(ClientHandles& handles, const std::string& url, const char* from) {
  ::curl_easy_setopt(handles.easy(), CURLOPT_URL, url.c_str());
  ::curl_easy_setopt(handles.easy(), CURLOPT_INTERFACE, from);
  ::curl_easy_setopt(handles.easy(), CURLOPT_NOPROXY, "*");
  ::curl_multi_add_handle(handles.multi(), handles.easy());
  // Starts at 1 so that the transfer is driven at least once; curl then sets it to 0 when the
  // transfer is over.
  for (int running = 1; running > 0;) {
    ::curl_multi_perform(handles.multi(), &running);
    if (running > 0) ::curl_multi_poll(handles.multi(), nullptr, 0, 1000, nullptr);
  }
  handles.rememberConnection();
  ::curl_multi_remove_handle(handles.multi(), handles.easy());
}

TEST(ClientHandles, ComeWithoutAConnectionThatMayLeadNowhere) {
  const struct {
    const char* name;
    const char* from;
    Duration rest;
    int connections;
  } cases[] = {
      {"just used", "127.0.0.1", 0s, 1},
      {"from before a sleep", "127.0.0.1", 1min, 2},
      {"from another network", "127.0.0.2", 0s, 2},
  };
  for (const auto& [name, from, rest, connections] : cases) {
    Peer peer([](const Context& context, SocketStream& line) {
      // Serves any number of requests on a connection, or none could be used twice.
      while (!readUntil(context, line, "\r\n\r\n").empty()) {
        (void)line.write(context, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
      }
    });
    // The second handles are made as if `rest` had passed, without waiting for it.
    for (auto now : {Time::now(), Time::now() + rest}) {
      ClientHandles handles(peer.url(), now);
      call(handles, peer.url(), from);
    }
    EXPECT_EQ(peer.connections(), connections) << name;
  }
}

}  // namespace
}  // namespace pelora::http
