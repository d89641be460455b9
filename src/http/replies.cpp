#include "http/replies.h"

#include "base/json_object.h"

namespace pelora::http {

void writeJSONText(ResponseWriter& reply, int status, std::string text) {
  reply.headers().set("Content-Type", "application/json");
  reply.start(status);
  (void)reply.write(text += '\n');  // whoever hung up gets no answer
}

void writeOK(ResponseWriter& reply, int status) { writeJSONText(reply, status, R"({"ok":true})"); }

void writeError(ResponseWriter& reply, int status, std::string_view text) {
  writeJSON(reply, status, json::object("error", text));
}

void writeText(ResponseWriter& reply, int status, std::string_view text) {
  reply.headers().set("Content-Type", "text/plain; charset=utf-8");
  reply.headers().set("X-Content-Type-Options", "nosniff");
  reply.start(status);
  (void)reply.write(std::string(text) += '\n');
}

std::string eventFrame(std::string_view event, std::string_view data) {
  std::string frame;
  if (!event.empty()) frame.append("event: ").append(event) += '\n';
  return frame.append("data: ").append(data).append("\n\n");
}

std::string contentFrame(std::string_view text) {
  std::string frame = R"(data: {"choices":[{"delta":{"content":)";  // put together by hand: there are many of these
  return frame.append(json::encode(text)).append("}}]}\n\n");
}

Result<> writeSSE(ResponseWriter& reply, std::string_view event, std::string_view data) {
  TRY(reply.write(eventFrame(event, data)));
  return reply.flush();
}

Result<> forwardContentChunk(ResponseWriter& reply, std::string_view text) {
  TRY(reply.write(contentFrame(text)));
  return reply.flush();
}

void startEventStream(ResponseWriter& reply) {
  reply.headers().set("Content-Type", "text/event-stream");
  reply.headers().set("Cache-Control", "no-cache");
  reply.headers().set("Connection", "keep-alive");
  reply.start(200);
  (void)reply.flush();
}

}  // namespace pelora::http
