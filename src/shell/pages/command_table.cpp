/*
 * Finds the command that a page's message names and runs it. A message is a line of JSON with key
 * and command, then the argument object. answer() decodes only that line, checks access, and then
 * runs the body at once or hands it to the tasks; either way the result goes out through `reply`.
 */
#include "shell/pages/command_table.h"

namespace pelora::shell {

namespace {

// The first line of a page's message; the argument object is the rest.
struct CallHead {
  std::string key, command;

  void members(auto&& json) {
    json("key", key);
    json("command", command);
  }
};

}  // namespace

Result<> CommandTable::add(const std::vector<Commands>& lists) {
  for (const auto& list : lists) {
    for (const auto& command : list) {
      if (!byName_.emplace(command.name, command).second) return fail("two commands named {}", command.name);
    }
  }
  return {};
}

void CommandTable::answer(platform::PageCall call, platform::PageReply reply) const {
  // Without a newline this is the message's length; npos + 1 would be 0, and the erase() below
  // would remove nothing.
  auto end = std::min(call.message.find('\n'), call.message.size());
  auto head = json::decode<CallHead>(std::string_view(call.message).substr(0, end)).value_or(CallHead{});
  auto found = byName_.find(head.command);
  bool known = found != byName_.end();
  if (!access_.admits(call, head.key) || (!known && head.command.starts_with("plugin:"))) {
    return reply(fail("Command {} not allowed by ACL", head.command));
  }
  if (!known) return reply(fail("Command {} not found", head.command));

  // Arguments may be large: they are taken apart where the command runs.
  call.message.erase(0, end + 1);
  const auto& command = found->second;
  // The command is held by reference, so the table must outlive its tasks. `reply` is copied, as
  // it is needed again below when no task can be started.
  auto run = [&command, call = std::move(call), reply](const Context& context) mutable {
    reply(command.body(Call(context, command.name, std::move(call.message), std::move(call.window))));
  };
  if (command.runs == Runs::inlined) return run(tasks_.context());
  if (auto started = tasks_.start(command.name, std::move(run)); !started) reply(fail(started.error()));
}

}  // namespace pelora::shell
