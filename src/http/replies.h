#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "http/message.h"

// The forms in which handlers read and answer.
namespace pelora::http {

// The request's whole body as a record.
template <class T>
Result<T> readJSON(const Request& request, std::size_t limit = std::size_t(64) << 20) {
  return json::decode<T>(TRY(request.body(limit)));
}

void writeJSONText(ResponseWriter& reply, int status, std::string text);

template <class T>
void writeJSON(ResponseWriter& reply, int status, const T& value) {
  writeJSONText(reply, status, json::encode(value));
}

void writeOK(ResponseWriter& reply, int status = 200);  // {"ok": true}

// {"error": text}
void writeError(ResponseWriter& reply, int status, std::string_view text);

void writeText(ResponseWriter& reply, int status, std::string_view text);  // plain, with a line feed

// The text of a server-sent event; without an "event:" line when it has no name.
std::string eventFrame(std::string_view event, std::string_view data);

// A piece of a chat completion as such an event: {"choices":[{"delta":{"content":text}}]}.
std::string contentFrame(std::string_view text);

// An event, in a single write, then a flush.
Result<> writeSSE(ResponseWriter& reply, std::string_view event, std::string_view data);
Result<> forwardContentChunk(ResponseWriter& reply, std::string_view text);

// Begins a stream of events; the client learns of it at once.
void startEventStream(ResponseWriter& reply);

}  // namespace pelora::http
