#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pelora::http {

// What a server sent as one event.
struct ServerEvent {
  std::string name;      // empty when it has none
  std::string data;      // its lines, joined by line feeds
  std::string id;        // empty when it has none
  bool tooLong = false;  // its data was longer than the limit, and is left out
};

// Takes the body of an event stream, in pieces of any size, and hands each event to `handle` as soon as
// it is complete. An error of `handle` is passed on.
//   auto handle = [&](const http::ServerEvent& event) -> Result<> {
//     if (event.data == "[DONE]") return http::enough();
//     ...
//   };
//   auto answer = TRY(http::fetch(context, request, head, http::eachEvent(handle)));
std::function<Result<>(std::string_view bytes)> eachEvent(std::function<Result<>(const ServerEvent& event)> handle,
                                                          std::size_t longest = 2 << 20);

}  // namespace pelora::http
