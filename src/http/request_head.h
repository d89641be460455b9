#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"

namespace pelora::http {

// A request whose first lines are understood, and what they say about its body and its connection.
struct RequestHead : Request {
  bool http10 = false;
  bool keepAlive = true;         // the client may send more requests after this one
  bool expectsContinue = false;  // the client waits for a word before it sends the body
  bool chunked = false;
  std::uint64_t bodySize = 0;  // unless chunked
};

// Why a request isn't served, as the answer says it.
struct Refusal {
  int status;
  std::string_view text;
};

// How many bytes the head at the beginning of `bytes` has, its empty line included; 0 while some of it
// is missing. A broken line ends it early, for parseHead() to refuse. `searched` bytes were looked
// through before.
std::size_t headSize(std::string_view bytes, std::size_t searched = 0);

// Refuses whatever two programs could read in two ways: that is how requests are smuggled past the one
// that checks them.
std::optional<Refusal> parseHead(std::string_view text, RequestHead& head);

// The size of a chunk, from its first line.
std::optional<std::uint64_t> parseChunkSize(std::string_view line);

}  // namespace pelora::http
