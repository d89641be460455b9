/*
 * Takes apart the argument object of one page call and hands out its values singly. The
 * constructor notes where each member's value stands in the text without decoding it; textOf()
 * looks a key up there, and the readers decode just what a command asks for. Failures pass through
 * wrong(), which names both key and command.
 */
#include "shell/pages/call.h"

#include "base/secrets.h"

namespace pelora::shell {

namespace {

// How the page client sends bytes: {"$bytes":"<Base64>"}.
constexpr std::string_view packedStart = R"({"$bytes":")", packedEnd = R"("})";

bool isPacked(std::string_view text) { return text.starts_with(packedStart) && text.ends_with(packedEnd); }

// Off the text of a JSON list, without a value in between: there may be 64 million of them.
Result<std::string> readBytes(std::string_view list) {
  if (!list.starts_with('[')) return fail("a list of bytes expected");
  list = list.substr(1, list.size() - 2);
  std::string bytes;
  while (true) {
    // The search gives npos once only blanks are left, and remove_prefix() must not go past the
    // end.
    list.remove_prefix(std::min(list.find_first_not_of(", \t\r\n"), list.size()));
    if (list.empty()) return bytes;
    std::uint8_t byte = 0;
    // The type of `byte` sets the range: 256 overflows, -1 is no unsigned number. Of 1.5 it takes
    // the 1, and the next round fails at the point.
    auto [end, error] = std::from_chars(list.data(), list.data() + list.size(), byte);
    if (error != std::errc{}) return fail("a whole number from 0 to 255 expected");
    bytes += char(byte);
    list.remove_prefix(std::size_t(end - list.data()));
  }
}

}  // namespace

Call::Call(Context context, std::string command, std::string arguments, std::string window)
    : context_(std::move(context)),
      command_(std::move(command)),
      object_(std::move(arguments)),
      window_(std::move(window)) {
  json::Reader reader(object_);
  // Any other value leaves members_ empty: required arguments are then reported missing, optional
  // ones count as not given.
  if (reader.peek() != '{') return;
  reader.readObject([&](std::string_view name) {
    auto text = reader.skip();
    // An offset, unlike a view, still fits after the Call and its text are copied or moved.
    members_[std::string(name)] = {std::size_t(text.data() - object_.data()), text.size()};
  });
}

Result<std::string> Call::bytes(std::string_view key) const {
  auto text = TRY(textOf(key));
  auto bytes = isPacked(text)
                   ? fromBase64(text.substr(packedStart.size(), text.size() - packedStart.size() - packedEnd.size()))
                   : readBytes(text);
  if (!bytes) return wrong(key, bytes.error().text());
  return bytes;
}

bool Call::isGiven(std::string_view key) const {
  if (isPacked(object_)) return true;  // textOf() tells what is wrong with it
  return members_.contains(key) && textOf(key) != std::string_view("null");
}

Result<std::string_view> Call::textOf(std::string_view key) const {
  if (isPacked(object_)) {
    return wrong(key, fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload",
                                  command_, key));
  }
  auto found = members_.find(key);
  if (found == members_.end()) {
    return wrong(key, fmt::format("command {} missing required key {}", command_, key));
  }
  return std::string_view(object_).substr(found->second.start, found->second.size);
}

Failure Call::wrong(std::string_view key, std::string_view reason) const {
  return fail("invalid args `{}` for command `{}`: {}", key, command_, reason);
}

}  // namespace pelora::shell
