// Passes for llama-server and whisper-server. What it does stands in the file of its model (fakes/model_file.h);
// what it was asked goes into a file beside that.
#include <cstdio>

#include "fakes/model_file.h"
#include "http/replies.h"
#include "http/server.h"

using namespace pelora;

namespace {

std::string valueAfter(const std::vector<std::string>& arguments, std::string_view a, std::string_view b) {
  for (std::size_t i = 0; i + 1 < arguments.size(); ++i) {
    if (arguments[i] == a || arguments[i] == b) return arguments[i + 1];
  }
  return {};
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  const fs::path file = valueAfter(arguments, "-m", "--model");
  auto model = json::decode<fakes::ModelFile>(files::read(file).value_or("")).value_or(fakes::ModelFile());
  auto note = [&](const std::string& line) {
    if (auto* log = std::fopen((file.string() + ".log").c_str(), "a")) {
      std::fputs((line + "\n").c_str(), log);
      std::fclose(log);
    }
  };
  note(text::join(arguments, " "));
  std::fputs(model.says.c_str(), stderr);
  if (model.exitCode >= 0) return model.exitCode;

  const auto ready = Clock::now() + std::chrono::milliseconds(model.loadingTime);
  auto answer = [&](http::Request& request, http::ResponseWriter& reply) {
    if (request.path == "/crash") std::_Exit(9);
    if (request.method == "GET") return http::writeText(reply, Clock::now() < ready ? 503 : 200, "");
    note(request.path + " " + request.body().value_or(""));
    auto found = model.replies.find(request.path);
    if (found == model.replies.end()) return http::writeText(reply, 404, "not found");
    http::writeJSONText(reply, found->second.status, found->second.body.text);
  };
  http::Server server(answer);
  auto port = text::toNumber<std::uint16_t>(valueAfter(arguments, "--port", "--port"));
  if (!port || !server.listen("127.0.0.1", *port)) return 1;
  (void)Context().sleep(std::chrono::hours(1));
}
