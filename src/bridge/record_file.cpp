#include "bridge/record_file.h"

namespace pelora::record_file {

Result<std::string> read(const fs::path& file) {
  auto text = files::read(file);
  if (!text && text.error().is(errors::notFound)) return "";
  return text;
}

Result<Descriptor> lock(const fs::path& file) {
  auto folder = files::behindLinks(file).parent_path();
  return files::lock(Context().within(5s), folder / ".pelora.lock");  // each change replaces the file itself
}

std::string withMember(std::string_view text, std::string_view name, std::string_view value) {
  struct Member {
    std::string text;     // with the blanks before its name
    std::size_t valueAt;  // in `text`
    bool meant;
  };
  std::vector<Member> members;
  json::Reader reader(text);
  auto next = text.find('{') + 1;
  reader.readObject([&](std::string_view found) {
    if (!members.empty()) next = text.find(',', next) + 1;
    auto old = reader.skip();
    auto valueAt = std::size_t(old.data() - text.data()), end = valueAt + old.size();
    members.push_back(
        {std::string(text.substr(next, end - next)), valueAt - next, text::sameIgnoringCase(found, name)});
    next = end;
  });

  auto written = text::replaceAll(std::string(value), "\n", "\n  ");
  bool isThere = false;
  for (auto& member : members) {
    if (member.meant) member.text.replace(member.valueAt, std::string::npos, written), isThere = true;
  }
  if (written.empty()) std::erase_if(members, [](const Member& member) { return member.meant; });
  if (!written.empty() && !isThere) members.push_back({fmt::format("\n  \"{}\": {}", name, written), 0, true});

  std::string changed;
  for (const auto& member : members) changed += (changed.empty() ? "{" : ",") + member.text;
  return (changed.empty() ? "{" : changed) + "\n}\n";
}

}  // namespace pelora::record_file
