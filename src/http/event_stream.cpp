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
      if (std::exchange(afterReturn_, false) && bytes.front() == '\n') {
        bytes.remove_prefix(1);
        continue;
      }
      auto end = bytes.find_first_of("\r\n");
      keep(bytes.substr(0, end));
      if (end == bytes.npos) break;
      afterReturn_ = bytes[end] == '\r';
      bytes.remove_prefix(end + 1);
      TRY(takeLine());
      line_.clear();
    }
    return {};
  }

 private:
  void keep(std::string_view part) {
    if (event_.data.size() + line_.size() + part.size() > longest_) {
      event_.tooLong = true;
      event_.data.clear();
    }
    line_ += part;
    // Of the lines that are passed over, only the empty one counts.
    if (event_.tooLong) line_.resize(std::min<std::size_t>(line_.size(), 1));
  }

  Result<> takeLine() {
    if (line_.empty()) return finishEvent();
    if (event_.tooLong) return {};
    std::string_view value = line_;
    auto field = value.substr(0, value.find(':'));  // empty for a comment
    value.remove_prefix(std::min(field.size() + 1, value.size()));
    if (value.starts_with(' ')) value.remove_prefix(1);
    if (field == "data") event_.data.append(value) += '\n';
    if (field == "event") event_.name = value;
    if (field == "id") event_.id = value;
    return {};
  }

  Result<> finishEvent() {
    auto event = std::exchange(event_, {});
    if (event.data.empty() && !event.tooLong) return {};
    if (!event.tooLong) event.data.pop_back();
    return handle_(event);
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
  return EventReader(std::move(handle), longest);
}

}  // namespace pelora::http
