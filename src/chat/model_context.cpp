#include "chat/model_context.h"

#include <algorithm>

#include "base/text.h"
#include "chat/completion.h"
#include "wiki/document_edits.h"

namespace pelora::chat {

namespace {

constexpr std::size_t bytesOfToken = 3;  // few texts have less
constexpr std::size_t leastRoom = 1024;

// An image comes as a long text, but a model doesn't read it as one.
std::size_t sizeOf(const json::Raw& message) {
  constexpr std::size_t sizeOfImage = 3000;
  constexpr std::string_view image = ";base64,";
  auto size = message.text.size();
  for (auto at = message.text.find(image); at != std::string::npos; at = message.text.find(image, at)) {
    auto end = std::min(message.text.find('"', at), message.text.size());
    size -= std::min(size, end - at);
    size += sizeOfImage;
    at = end;
  }
  return size;
}

struct Role {
  std::string role;
  void members(auto&& json) { json("role", role); }
};
std::string roleOf(const json::Raw& message) { return json::decode<Role>(message.text).value_or(Role()).role; }

// Where the question begins that comes after the one at `start`; the end when that is the last one.
Messages::iterator nextQuestion(Messages::iterator start, Messages::iterator end) {
  return std::find_if(start + 1, end, [](const json::Raw& message) { return roleOf(message) == "user"; });
}

// Takes up to `surplus` bytes from a message that is only text, from its end or its middle.
std::size_t shorten(json::Raw& message, std::size_t surplus, bool fromMiddle = false) {
  const auto mark = fmt::format(" {}", wiki::cutMark);
  auto decoded = json::decode<ChatMessage>(message.text);
  if (!decoded || decoded->content.size() <= 2 * mark.size()) return 0;
  auto& text = decoded->content;
  auto before = message.text.size();
  auto most = std::max(text.size() - std::min(text.size(), surplus + mark.size()), mark.size());
  auto atEnd = fromMiddle ? most / 2 : 0;
  auto end = text.substr(text::cutBytes(text, text.size() - atEnd).size());
  text = fmt::format("{}{}{}", text::cutBytes(text, most - atEnd), mark, end);
  message.text = json::encode(*decoded);
  return before - std::min(before, message.text.size());
}

}  // namespace

Result<> askWithinContext(int contextSize, const std::function<Result<>(std::size_t room)>& ask) {
  auto room = std::size_t(contextSize) * 3 / 4 * bytesOfToken;
  while (true) {
    auto asked = ask(room);
    if (asked || !asked.error().is(questionTooLong) || room < leastRoom) return asked;
    room /= 2;
  }
}

void fitInto(std::size_t room, Messages& messages) {
  std::size_t size = 0;
  for (const auto& message : messages) size += sizeOf(message);
  if (size <= room || messages.empty()) return;

  // A model's server reads anew all that stands behind a change. So the beginning changes seldom, and in large steps.
  auto first = messages.begin();
  if (roleOf(*first) == "system") {
    // It begins with who the model is, and ends with what the client wants of it.
    auto length = first->text.size();
    if (length > room / 2) size -= shorten(*first, length - room / 2, true);
    ++first;
  }
  const auto step = room / 3 + 1, surplus = size - std::min(size, room);
  const auto enough = size - (surplus + step - 1) / step * step;
  auto kept = first;
  while (size > enough && kept != messages.end()) {
    auto next = nextQuestion(kept, messages.end());
    auto left = size;
    for (auto lost = kept; lost != next; ++lost) left -= sizeOf(*lost);
    if (next == messages.end() || (size <= room && left < room / 2)) break;
    kept = next;
    size = left;
  }
  messages.erase(first, kept);

  for (auto& message : messages) {
    if (size > room && roleOf(message) == "tool") size -= shorten(message, size - room);
  }
}

}  // namespace pelora::chat
