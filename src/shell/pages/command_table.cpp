#include "shell/pages/command_table.h"

#include "shell/bridge/agents.h"
#include "shell/bridge/commands.h"
#include "shell/capture/commands.h"
#include "shell/pages/access.h"
#include "shell/pages/desktop_commands.h"
#include "shell/pages/info.h"
#include "shell/pages/pdf.h"
#include "shell/pages/pickers.h"
#include "shell/updates/self_update.h"
#include "shell/web/served_bundle.h"
#include "shell/window/deep_links.h"
#include "shell/window/menus.h"

namespace pelora::shell {

namespace {

class CommandTable {
 public:
  // A module joins with its line here.
  CommandTable() {
    add(shellInfoCommands());
    add(deepLinkCommands());
    add(menuCommands());
    add(pageCommands());
    add(bundleCommands());
    add(bridgeCommands());
    add(updateCommands());
    add(agentCommands());
    add(pickerCommands());
    add(pdfCommands());
    add(captureCommands());
  }

  const PageCommand* find(std::string_view name) const {
    auto found = byName_.find(name);
    return found == byName_.end() ? nullptr : &found->second;
  }

 private:
  void add(Commands commands) {
    for (auto& command : commands) byName_.emplace(command.name, std::move(command));
  }

  std::map<std::string, PageCommand, std::less<>> byName_;
};

CommandTable& commandTable(Shell& shell) {
  return shell.component<CommandTable>([] { return std::make_unique<CommandTable>(); });
}

// The first line of a page's message; the argument object is the rest.
struct CallHead {
  std::string key, command;

  void members(auto&& json) {
    json("key", key);
    json("command", command);
  }
};

}  // namespace

void answerCall(Shell& shell, platform::PageCall call, platform::PageReply reply) {
  auto end = std::min(call.message.find('\n'), call.message.size());
  auto head = json::decode<CallHead>(std::string_view(call.message).substr(0, end)).value_or(CallHead{});
  auto command = commandTable(shell).find(head.command);
  bool admitted = commandAccess(shell).admits(call, head.key);
  if (!admitted || (!command && head.command.starts_with("plugin:"))) {
    return reply(fail("Command {} not allowed by ACL", head.command));
  }
  if (!command) return reply(fail("Command {} not found", head.command));

  // Arguments may be large: they are taken apart where the command runs.
  call.message.erase(0, end + 1);
  auto answer = [&shell, command, call = std::move(call), reply = std::move(reply)]() mutable {
    reply(command->body(shell, Arguments(command->name, std::move(call.message), std::move(call.window))));
  };
  if (command->runs == Runs::inlined) return answer();
  shell.startTask(command->name, std::move(answer));
}

Result<std::string> runCommand(Shell& shell, std::string_view name, std::string arguments) {
  auto command = commandTable(shell).find(name);
  if (!command) return fail("Command {} not found", name);
  return command->body(shell, Arguments(command->name, std::move(arguments)));
}

}  // namespace pelora::shell
