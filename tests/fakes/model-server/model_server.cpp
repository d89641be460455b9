// Passes for llama-server and whisper-server. What it does stands in the file of its model (fakes/model_file.h);
// what it was asked goes into a file beside that.
#include <signal.h>

#include <cstdio>
#include <stdexcept>

#include "fakes/model_file.h"
#include "http/client.h"
#include "http/replies.h"
#include "http/server.h"

using namespace pelora;

namespace {

// Takes the first match of either name. A name that is missing or stands last gives an empty
// string, which main() treats as "not given".
std::string valueAfter(const std::vector<std::string>& arguments, std::string_view a, std::string_view b) {
  for (std::size_t i = 0; i + 1 < arguments.size(); ++i) {
    if (arguments[i] == a || arguments[i] == b) return arguments[i + 1];
  }
  return {};
}

// Passes on the answer of another server as it comes, and breaks off where that does.
void forward(http::Request& request, http::ResponseWriter& reply, const std::string& address) {
  // Flushed at once, so that the caller sees the status before the first piece arrives. Of the
  // head, only the status is passed on.
  auto head = [&](const http::ClientResponse& answer) -> Result<> {
    reply.start(answer.status);
    return reply.flush();
  };
  auto piece = [&](std::string_view bytes) -> Result<> {
    TRY(reply.write(bytes));
    return reply.flush();
  };
  const http::ClientRequest same = {.method = "POST", .url = address + request.path, .body = *request.body()};
  // The status may be out by now, so a failure can no longer become an error reply.
  if (!http::fetch(request.context, same, head, piece)) throw std::runtime_error("broken off");
}

// In the form of the real llama-server.
void sayTimes(http::Request& request, http::ResponseWriter& reply, const fakes::ModelFile& model) {
  for (int i = 0; i < model.pieces && !request.context.ended(); ++i) {
    if (model.pause > 0) (void)request.context.sleep(std::chrono::microseconds(model.pause));
    // Doubled braces come out as single ones. The lone pair takes the clock's count, read after
    // the pause, so each piece carries the time of its own sending.
    constexpr auto event =
        R"({{"choices":[{{"finish_reason":null,"index":0,"delta":{{"content":"{} "}}}}],"created":1798180325,)"
        R"("id":"chatcmpl-9MpFrEVkyPQTdxWRQGzVXMvlWqOXjVLi","model":"times","system_fingerprint":"b1-2d2d9c2",)"
        R"("object":"chat.completion.chunk"}})";
    (void)http::writeSSE(reply, {}, fmt::format(event, Clock::now().time_since_epoch().count()));
  }
  (void)http::writeSSE(reply, {}, "[DONE]");
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  const fs::path file = valueAfter(arguments, "-m", "--model");
  // A file that is missing or can't be decoded gives the defaults: healthy at once, no early exit
  // and no replies.
  auto model = json::decode<fakes::ModelFile>(files::read(file).value_or("")).value_or(fakes::ModelFile());
  // Opens and closes the log for each line, so that what was noted is written out even if "/crash"
  // ends the process next.
  auto note = [&](const std::string& line) {
    if (auto* log = std::fopen((file.string() + ".log").c_str(), "a")) {
      std::fputs((line + "\n").c_str(), log);
      std::fclose(log);
    }
  };
  note(text::join(arguments, " "));
  std::fputs(model.says.c_str(), stderr);
  // Comes after the note and the message, so a start that fails leaves both behind.
  if (model.exitCode >= 0) return model.exitCode;

  const auto below = valueAfter(arguments, "--request-path", "--request-path");
  auto* key = std::getenv("LLAMA_API_KEY");
  // With a path prefix no key is asked for. Otherwise GET is free, and other methods need the key
  // if the environment has one: for "k" the header must be "Bearer k".
  auto mayAsk = [&](const http::Request& request) {
    if (!below.empty()) return true;
    return request.method == "GET" || !key || request.headers.get("Authorization") == std::string("Bearer ") + key;
  };
  const auto ready = Clock::now() + std::chrono::milliseconds(model.loadingTime);
  auto answer = [&](http::Request& request, http::ResponseWriter& reply) {
    if (!request.path.starts_with(below)) return http::writeText(reply, 404, "File Not Found");
    // What follows compares bare paths: with the prefix "/m", "/m/props" becomes "/props". An
    // empty prefix fits every path and removes nothing.
    request.path.erase(0, below.size());
    if (!mayAsk(request)) return http::writeText(reply, 401, "Invalid API Key");
    if (request.path == "/crash") std::_Exit(9);
    // Stops the whole process, so other requests hang as well. If it is continued, this request
    // goes on to the answers below.
    if (request.path == "/hang") ::raise(SIGSTOP);
    if (request.path == "/props") {
      auto* slots = std::getenv("LLAMA_ARG_N_PARALLEL");  // how many answers share the context
      return http::writeText(reply, 200, slots ? slots : "4");
    }
    if (request.path == "/spins") {
      auto* times = std::getenv("GOMP_SPINCOUNT");
      return http::writeText(reply, 200, times ? times : "");
    }
    // Any other GET counts as a question for its health, so paths with a GET answer of their own
    // must come before this. Only GET waits for the loading time; a POST is answered even before
    // it is over.
    if (request.method == "GET") return http::writeText(reply, Clock::now() < ready ? 503 : 200, "");
    if (!model.answersFrom.empty()) return forward(request, reply, model.answersFrom);
    if (model.pieces > 0) return sayTimes(request, reply, model);
    // Requests that were forwarded or answered with times have returned by now and leave no line
    // in the log.
    note(request.path + " " + request.body().value_or(""));
    fmt::print(stderr, "E srv operator(): can't parse {}\n", request.body().value_or(""));
    auto found = model.replies.find(request.path);
    if (found == model.replies.end()) return http::writeText(reply, 404, "not found");
    http::writeJSONText(reply, found->second.status, found->second.body.text);
  };
  // The handler refers to variables of main(), so the server is declared after them and goes
  // before them.
  http::Server server(answer);
  auto port = text::toNumber<std::uint16_t>(valueAfter(arguments, "--port", "--port"));
  // A port that is missing, out of range such as 70000, or can't be listened on ends the program
  // with 1. Otherwise it serves for the hour that main() sleeps.
  if (!port || !server.listen("127.0.0.1", *port)) return 1;
  (void)Context().sleep(std::chrono::hours(1));
}
