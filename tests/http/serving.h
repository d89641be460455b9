/*
 * Starts a listening server for a test and writes simple GET requests.
 */
#pragma once

#include <gtest/gtest.h>

#include "http/server.h"
#include "plain_client.h"

namespace pelora::http {

inline std::unique_ptr<Server> serve(Handler handler, ServerLimits limits = {}) {
  auto server = std::make_unique<Server>(std::move(handler), limits);
  auto listening = server->listen();
  // A failed listen counts as a test failure, but the test goes on with the server.
  EXPECT_TRUE(listening) << listening.error().text();
  return server;
}

// Extra headers must each end with a line break, since the blank line follows directly.
inline std::string get(std::string_view target, std::string_view headers = {}) {
  return fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\n{}\r\n", target, headers);
}

}  // namespace pelora::http
