/*
 * Keeps drafts by name, in memory and as JSON files in a folder. `drafts_` holds those that exist,
 * `changed_` what has yet to reach the disk; keep() updates both under one lock, and store()
 * writes out the second. A change therefore outlasts the program only after store(). The files are
 * read once, on construction.
 */
#include "shell/web/drafts.h"

#include <sys/stat.h>

#include "http/message.h"
#include "shell/bridge/client.h"
#include "shell/log.h"

namespace pelora::shell {

namespace {

constexpr std::string_view ending = ".json", gone = "null";

Result<std::string> readDraft(const fs::path& file) {
  auto text = TRY(files::read(file));
  // Decoded just for the check: asModule() puts the text into a script as it stands, so one broken
  // file would spoil the whole module.
  TRY_IN(file.string(), json::decode<json::Raw>(text));
  return text;
}

}  // namespace

Drafts::Drafts(const platform::Folders& folders) : data_(folders.appData), folder_(data_ / "drafts") {
  files::removeLeftovers(folder_, Draft::prefix);
  std::error_code none;
  // With the error code a missing folder yields no entries instead of an exception.
  for (const auto& entry : fs::directory_iterator(folder_, none)) {
    if (entry.path().extension() != ending) continue;
    if (auto draft = readDraft(entry.path())) {
      drafts_[http::percentDecode(entry.path().stem().string())] = std::move(*draft);
    } else {
      logf("[drafts] left out: {}", draft.error().text());
    }
  }
}

bool Drafts::exist() const {
  auto config = readBridgeConfig().value_or(json::Value());
  auto tenant = numberMember(config, "tenant_id"), user = numberMember(config, "user_id");
  // Tenant 7 and user 42 give "/7/42/"; the slash at the end keeps user 4 from matching the drafts
  // of user 42.
  auto account = fmt::format("/{}/{}/", tenant, user);
  std::lock_guard lock(mutex_);
  return std::ranges::any_of(drafts_, [&](const auto& draft) {
    return draft.first.starts_with("draft.") || draft.first.find(account) != std::string::npos;
  });
}

std::string Drafts::asModule() const {
  std::lock_guard lock(mutex_);
  std::string members;
  for (const auto& [name, draft] : drafts_) members += fmt::format("{}:{},\n", json::encode(name), draft);
  // Doubled braces come out as single ones, so a draft "a" of 1 gives `export default {"a":1,};`
  // but for the line break.
  return fmt::format("export default {{{}}};\n", members);
}

void Drafts::keep(const std::string& name, std::string draft) {
  std::lock_guard lock(mutex_);
  if (draft == gone) {
    drafts_.erase(name);
  } else {
    drafts_[name] = draft;
  }
  // A removal is remembered as "null", or store() wouldn't know which file to delete.
  changed_[name] = std::move(draft);
}

Result<> Drafts::store() {
  auto held = TRY(writing_.take(Context()));  // the last words too, while the program ends
  Texts changed;
  {
    std::lock_guard lock(mutex_);
    // Taken out whole, so that keep() needn't wait while files are written.
    changed_.swap(changed);
  }
  if (changed.empty()) return {};
  auto written = write(changed);
  if (written) return {};
  std::lock_guard lock(mutex_);
  changed_.merge(changed);  // but for what is newer
  return written;
}

// A draft that gets another name is there under the new one before the old one goes.
Result<> Drafts::write(const Texts& changed) const {
  if (data_.empty()) return fail("the folder for drafts is unknown");
  ::mkdir(folder_.c_str(), 0700);  // but not what it lies in: a home that was locked meanwhile leaves an open folder
  Result<> all;
  for (const auto& [name, draft] : changed) {
    if (draft == gone) continue;
    if (auto written = files::replace(fileOf(name), draft); !written) all = written;
  }
  // One failed write doesn't stop the others, but it stops all removals, so a renamed draft
  // doesn't lose its old file before the new one is there.
  if (!all) return all;
  for (const auto& [name, draft] : changed) {
    if (draft == gone) TRY(files::remove(fileOf(name)));
  }
  return {};
}

fs::path Drafts::fileOf(const std::string& name) const {
  return folder_ / fmt::format("{}{}", http::percentEncode(name), ending);
}

Commands Drafts::commands() {
  return {
      {"keep_draft", Runs::inlined,
       [this](const Call& call) -> Result<std::string> {
         // A call without a draft removes the one of that name.
         auto draft = TRY(call.maybe<json::Raw>("draft")).value_or(json::Raw{std::string(gone)});
         keep(TRY(call.text("name")), std::move(draft.text));
         return nothing();
       }},
      {"store_drafts", Runs::asTask,
       [this](const Call&) -> Result<std::string> {
         TRY(store());
         return nothing();
       }},
  };
}

}  // namespace pelora::shell
