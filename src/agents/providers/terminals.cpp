#include "agents/providers/terminals.h"

#include "agents/access/agent_facts.h"
#include "agents/adapters/coding_agent.h"
#include "agents/providers/provider_login.h"
#include "agents/turns/conversation_folders.h"
#include "base/json_object.h"
#include "base/queue.h"
#include "base/shell_command.h"
#include "base/text.h"
#include "base/user_shell.h"
#include "bridge/process_context.h"
#include "http/replies.h"
#include "http/web_socket.h"

namespace pelora::agents {

namespace {

constexpr TerminalSize firstSize{.columns = 120, .rows = 30};
constexpr std::uint16_t longestSide = 1000;

struct TerminalControl {
  std::string type;
  std::uint16_t cols = 0, rows = 0;

  void members(auto&& json) {
    json("type", type);
    json("cols", cols);
    json("rows", rows);
  }
};

void writeTerminalText(http::WebSocket& page, const auto& message) {
  (void)page.writeText(Context(), json::encode(message));  // the page may have left
}

Result<std::unique_ptr<Child>> startTerminalPTY(const Launcher& launcher, const fs::path& program,
                                                const fs::path& folder, OutputHandler output) {
  Command command{.program = userShell(), .arguments = {"-il"}, .folder = folder};
  command.environment =
      launcher.cliChildEnv(program, {{"PELORA_INTERNAL_SECRET", internalLoopbackSecret()}, {"TERM", "xterm-256color"}});
  command.terminal = firstSize;
  return Child::start(command, {.output = std::move(output)});
}

void resize(Child& shell, std::string_view message) {
  auto control = json::decode<TerminalControl>(message).value_or(TerminalControl());
  if (control.type != "resize" || control.cols == 0 || control.rows == 0) return;
  shell.resize({.columns = std::min(control.cols, longestSide), .rows = std::min(control.rows, longestSide)});
}

// What the page says goes to the shell, until `open` ends or the page leaves. That is also seen while a program reads
// nothing of what is typed.
void pumpTerminal(const Context& open, http::WebSocket& page, Child& shell) {
  Queue<std::string> typed(10'000);  // a paste comes in many pieces, faster than programs read
  Tasks typing(open);
  auto started = typing.start("terminal input", [&](const Context& context) {
    while (auto text = typed.pop(context)) (void)shell.write(context, *text);  // its end shows in its output
  });
  if (!started) return;
  while (auto message = page.read(open)) {
    message->binary ? void(typed.push(open, std::move(message->data))) : resize(shell, message->data);
  }
}

int ptyExitCode(const Result<ExitStatus>& status) { return status && status->code ? *status->code : -1; }

}  // namespace

Room Terminals::room() {
  Room room;
  auto terminal = http::with(&Terminals::handleCodeAgentTerminal, *this);
  room.answer("GET", "/code-agent/terminal", http::until(bridge_.shutdownRequested(), terminal));
  room.answer(http::anyMethod, "/code-agent/open-terminal", http::with(&Terminals::handleCodeAgentOpenTerminal, *this));
  return room;
}

// What an agent has written in a conversation, the user finds in its terminal.
Result<fs::path> Terminals::folderFor(const http::Request& request) const {
  auto config = bridge_.config();
  auto conversation = text::trimmed(request.parameter("conversationId"));
  if (!conversation.empty()) return conversationFolder(*config, accountOf(*config), conversation);
  auto folder = config->dataFolder() / "chat-cli";
  TRY_IN("create chat workspace", files::makeFolders(folder));
  return folder;
}

void Terminals::handleCodeAgentTerminal(http::Request& request, http::ResponseWriter& reply) {
  auto cli = normalizeCLI(request.parameter("cli"));
  if (auto checked = checkSupportedCLI(cli); !checked) return http::writeError(reply, 400, checked.error().text());
  auto accepted = http::WebSocket::accept(request, reply);
  if (!accepted) return;
  auto& page = **accepted;
  auto refuse = [&](std::string_view message, int code, std::string_view reason) {
    writeTerminalText(page, json::object("type", "error", "message", message));
    page.close(code, reason);
  };
  auto program = launcher_.resolveCLILaunch(request.context, cli);
  if (program.empty()) return refuse(cliNotFoundMessage(cli), 1000, "cli not found");
  auto folder = folderFor(request);
  if (!folder) return refuse("could not prepare workspace: " + folder.error().text(), 1011, "workspace");

  auto open = request.context.child();
  Event silent;  // the shell's output has ended
  auto output = [&](const Context& context, std::string_view bytes) {
    if (bytes.empty()) silent.set();
    if (bytes.empty() || !page.writeBinary(context, bytes)) open.cancel();
  };
  auto shell = startTerminalPTY(launcher_, program, *folder, output);
  if (!shell) {
    return refuse(fmt::format("could not start a terminal for {}: {}", cli, shell.error().text()), 1011, "spawn");
  }
  pumpTerminal(open, page, **shell);
  if (!silent.isSet()) return;  // the page has left, or the bridge ends
  writeTerminalText(page, json::object("type", "exit", "code", ptyExitCode((*shell)->wait(Context().within(1s)))));
  page.close(1000, "exited");
}

void Terminals::handleCodeAgentOpenTerminal(http::Request& request, http::ResponseWriter& reply) {
  // Of a foreign page that asks by way of a picture, the browser tells no origin. Another port of this machine is the
  // "same-site".
  auto site = request.headers.get("Sec-Fetch-Site");
  if ((site == "cross-site" || site == "same-site") && !request.headers.has("Origin")) {
    return http::writeText(reply, 403, "origin not allowed");
  }
  auto cli = normalizeCLI(request.parameter("cli"));
  if (auto checked = checkSupportedCLI(cli); !checked) return http::writeError(reply, 400, checked.error().text());
  auto folder = folderFor(request);
  if (!folder) return http::writeError(reply, 500, "could not prepare workspace: " + folder.error().text());
  auto program = launcher_.resolveCLILaunch(request.context, cli);
  auto opened = openTerminalWindow(bridge_, launcher_.cliChildEnv(program), "cd " + shellQuoted(folder->string()));
  if (!opened) return http::writeError(reply, 500, opened.error().text());
  http::writeOK(reply);
}

}  // namespace pelora::agents
