#include "http/replies.h"

namespace pelora::http {

namespace {

struct ErrorReply {
  std::string_view error;
  void members(auto&& json) { json("error", error); }
};

}  // namespace

void writeJSONText(ResponseWriter& reply, int status, std::string text) {
  reply.headers().set("Content-Type", "application/json");
  reply.start(status);
  (void)reply.write(text += '\n');  // whoever hung up gets no answer
}

void writeError(ResponseWriter& reply, int status, std::string_view text) {
  writeJSON(reply, status, ErrorReply{text});
}

void writeText(ResponseWriter& reply, int status, std::string_view text) {
  reply.headers().set("Content-Type", "text/plain; charset=utf-8");
  reply.headers().set("X-Content-Type-Options", "nosniff");
  reply.start(status);
  (void)reply.write(std::string(text) += '\n');
}

Result<> writeSSE(ResponseWriter& reply, std::string_view event, std::string_view data) {
  std::string frame;
  if (!event.empty()) frame = fmt::format("event: {}\n", event);
  fmt::format_to(std::back_inserter(frame), "data: {}\n\n", data);
  TRY(reply.write(frame));
  return reply.flush();
}

Result<> forwardContentChunk(ResponseWriter& reply, std::string_view text) {
  return writeSSE(reply, {}, fmt::format(R"({{"choices":[{{"delta":{{"content":{}}}}}]}})", json::encode(text)));
}

void startEventStream(ResponseWriter& reply) {
  reply.headers().set("Content-Type", "text/event-stream");
  reply.headers().set("Cache-Control", "no-cache");
  reply.headers().set("Connection", "keep-alive");
  reply.start(200);
  (void)reply.flush();
}

}  // namespace pelora::http
