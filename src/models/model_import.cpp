/*
 * Checks a GGUF file and its optional projector, copies them under a new id and only then puts
 * them in place. importModel does what needs no lock first, then holds the lock from the space
 * check to the last replacement. Both copies are complete before a file in the folder is touched,
 * so a failed or cancelled copy leaves the installed models as they were.
 */
#include "models/model_import.h"

#include <sys/stat.h>

#include <fstream>
#include <optional>

#include "base/crypto.h"
#include "base/queue.h"
#include "base/secrets.h"
#include "base/text.h"
#include "base/whole_copy.h"
#include "models/model_folders.h"

namespace pelora::models {

namespace {

// One at a time: two files of the same name would get the same id.
TaskLock imports;

// "My Model (Q4).GGUF" becomes "my-model-q4": a run of other characters gives a single dash, and
// none stays at either end. Dots go too, so "x.mmproj.gguf" gives "x-mmproj" and its copy isn't
// mistaken for a projector when the folder is scanned. A name without any usable character becomes
// "imported".
std::string importIDFromPath(const fs::path& model) {
  auto name = text::lower(model.filename().string());
  if (name.ends_with(languageModelSuffix)) name.resize(name.size() - languageModelSuffix.size());
  std::string id;
  for (char c : name) {
    bool stays = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
    if (stays) {
      id += c;
    } else if (!id.empty() && id.back() != '-') {
      id += '-';
    }
  }
  if (id.ends_with('-')) id.pop_back();
  return id.empty() ? "imported" : id;
}

std::string uniqueID(const fs::path& folder, const fs::path& model) {
  auto id = importIDFromPath(model);
  std::error_code unknown;
  // symlink_status doesn't follow links, so even a dangling one counts as taken, and so does a
  // name that can't be checked. The six digits come from the path as given, not from the contents.
  auto taken = fs::symlink_status(folder / (id + std::string(languageModelSuffix)), unknown);
  return taken.type() == fs::file_type::not_found ? id : id + "-" + toHex(sha256(model.string())).substr(0, 6);
}

Result<Draft> copyOf(const Context& context, const fs::path& source, const fs::path& target) {
  auto copy = TRY(Draft::of(target, 0644, files::Links::replace));
  TRY(files::copyWhole(context, source, copy));
  return copy;
}

// How much room a copy takes.
Result<std::uint64_t> sizeOf(const fs::path& file, std::string_view what) {
  struct stat status {};
  if (::stat(file.c_str(), &status) != 0) return fail(Error::ofSystem(errno).in(fmt::format("import: stat {}", what)));
  if (S_ISDIR(status.st_mode)) return fail("import: {} is a directory", file.string());
  if (!S_ISREG(status.st_mode)) return fail("import: {} is not a regular file", file.string());  // a pipe may never end
  // A file that is shorter than four bytes or can't be read leaves zeros here, and so fails the
  // comparison.
  std::string start(4, '\0');
  std::ifstream(file, std::ios::binary).read(start.data(), std::streamsize(start.size()));
  if (start != "GGUF") return fail("import: {} is not a GGUF model", file.filename().string());
  return std::uint64_t(status.st_size);
}

Result<> checkSpace(const fs::path& folder, std::uint64_t needed) {
  auto free = files::freeDiskBytesAt(folder);
  // Compared in bytes; only the message rounds down to whole MiB.
  if (needed <= free) return {};
  return fail("import: {} MiB needed, {} MiB free on the disk", needed >> 20, free >> 20);
}

}  // namespace

Result<std::string> importModel(const Context& context, const fs::path& folder, const fs::path& model,
                                const fs::path& projector) {
  if (model.empty()) return fail("import: empty model path");
  if (!text::lower(model.string()).ends_with(languageModelSuffix)) {
    return fail("import: model file must end in .gguf, got {}", model.filename().string());
  }
  auto size = TRY(sizeOf(model, "model"));
  if (!projector.empty()) size += TRY(sizeOf(projector, "mmproj"));
  TRY_IN("import: mkdir", files::makeFolders(folder, 0755));

  // Held until the function returns. uniqueID sees only files that have their final name, so a
  // second import must not choose its id before this one has replaced its files.
  auto held = TRY(imports.take(context));
  TRY(checkSpace(folder, size));
  auto id = uniqueID(folder, model);
  auto place = folder / (id + std::string(languageModelSuffix));
  auto projectorPlace = folder / (id + std::string(projectorSuffix));
  auto copy = TRY_IN("import: copy model", copyOf(context, model, place));
  std::optional<Draft> projectorCopy;
  if (!projector.empty()) {
    projectorCopy.emplace(TRY_IN("import: copy mmproj", copyOf(context, projector, projectorPlace)));
  }
  // In this order no model ever stands beside another one's projector.
  TRY_IN("import: copy mmproj", files::remove(projectorPlace));
  // If this or the next step fails, the old projector is gone already. Until the next step is
  // done, a scan lists the model without a projector.
  TRY_IN("import: copy model", copy.replace());
  if (projectorCopy) TRY_IN("import: copy mmproj", projectorCopy->replace());
  return id;
}

}  // namespace pelora::models
