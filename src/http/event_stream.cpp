/*
 * Cuts a byte stream into lines and gathers their fields into an event, which an empty line
 * completes and hands on. A partial line and an open event wait in the reader between calls, so
 * pieces must come in order. An event still open when the bytes end is not handed on.
 */
#include "http/event_stream.h"

#include <algorithm>

namespace pelora::http {

namespace {

class EventReader {
 public:
  EventReader(std::function<Result<>(const ServerEvent& event)> handle, std::size_t longest)
      : handle_(std::move(handle)), longest_(longest) {}

  // A line ends with a carriage return, a line feed or both.
  Result<> operator()(std::string_view bytes) {
    while (!bytes.empty()) {
      // Keeps "\r\n" one line end even when a piece is cut between the two; else the feed would
      // read as an empty line and end the event early.
      if (std::exchange(afterReturn_, false) && bytes.front() == '\n') {
        bytes.remove_prefix(1);
        continue;
      }
      auto end = bytes.find('\n');
      if (auto earlier = bytes.substr(0, end).find('\r'); earlier != bytes.npos) end = earlier;
      auto line = bytes.substr(0, end);
      limit(line.size());
      if (end == bytes.npos || !line_.empty()) {
        keep(line);
        line = line_;
      }
      if (end == bytes.npos) break;
      afterReturn_ = bytes[end] == '\r';
      bytes.remove_prefix(end + 1);
      TRY(takeLine(line));
      line_.clear();
    }
    return {};
  }

 private:
  void limit(std::size_t more) {
    // Field names count too: with a limit of 10, 5 bytes of data and the line "data: x" make 12.
    if (event_.data.size() + line_.size() + more <= longest_) return;
    event_.tooLong = true;
    event_.data.clear();
  }

  void keep(std::string_view part) {
    line_ += part;
    // Of the lines that are passed over, only the empty one counts.
    if (event_.tooLong) line_.resize(std::min<std::size_t>(line_.size(), 1));
  }

  Result<> takeLine(std::string_view line) {
    if (line.empty()) return finishEvent();
    if (event_.tooLong) return {};
    auto field = line.substr(0, line.find(':'));  // empty for a comment
    // Without a colon the field is the whole line: for "data", min(5, 4) keeps substr() in range
    // and the value is empty.
    auto value = line.substr(std::min(field.size() + 1, line.size()));
    if (value.starts_with(' ')) value.remove_prefix(1);
    if (field == "data") event_.data.append(value) += '\n';
    if (field == "event") event_.name = value;
    if (field == "id") event_.id = value;
    return {};
  }

  Result<> finishEvent() {
    bool hasData = !event_.data.empty();
    // Each data line added a feed, so "a\nb\n" becomes "a\nb".
    if (hasData) event_.data.pop_back();
    auto handled = hasData || event_.tooLong ? handle_(event_) : Result<>();
    for (auto* text : {&event_.name, &event_.data, &event_.id}) text->clear();  // they keep their room for the next
    event_.tooLong = false;
    return handled;
  }

  std::function<Result<>(const ServerEvent& event)> handle_;
  std::size_t longest_;
  std::string line_;
  bool afterReturn_ = false;  // a line feed would belong to it
  ServerEvent event_;
};

}  // namespace

std::function<Result<>(std::string_view bytes)> eachEvent(std::function<Result<>(const ServerEvent& event)> handle,
                                                          std::size_t longest) {
  // The function holds the state of one body; another body needs its own.
  return EventReader(std::move(handle), longest);
}

}  // namespace pelora::http
