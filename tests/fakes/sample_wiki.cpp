/*
 * Turns a folder tree into the spaces and documents of a sample wiki: each entry of the root is a
 * space, each entry in that a document. Both levels are sorted first, so that the numbers of the
 * spaces don't depend on the order in which the disk lists them. The first failure is returned in
 * place of a partial wiki.
 */
#include <map>

#include "base/text.h"
#include "fakes/cloud_documents.h"
#include "markup/markdown_to_editor.h"

namespace pelora::fakes {

namespace {

Result<std::vector<fs::path>> sortedEntries(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(folder, error)) entries.push_back(entry.path());
  // A folder that can't be opened gives a loop without entries, so only this check tells it from
  // an empty one.
  if (error) return fail(Error::ofSystem(error.value()).in(folder.string()));
  std::sort(entries.begin(), entries.end());
  return entries;
}

// "people-and-culture" is "People and culture".
std::string nameOf(std::string slug) {
  slug = text::replaceAll(std::move(slug), "-", " ");
  slug[0] = char(std::toupper(slug[0]));
  return slug;
}

std::string timeOf(std::string_view day) { return fmt::format("{}T09:00:00Z", day); }

Result<CloudDocument> readDocument(const fs::path& file) {
  auto content = TRY(files::read(file));
  constexpr std::string_view line = "---\n";
  // The search begins behind the opening line, or that would be found as the closing one.
  auto end = content.find(line, line.size());
  if (!content.starts_with(line) || end == content.npos) return fail("no lines of \"---\"");
  std::map<std::string, std::string, std::less<>> about;
  for (auto entry : text::split(std::string_view(content).substr(line.size(), end - line.size()), "\n")) {
    auto colon = std::min(entry.find(':'), entry.size());
    if (!entry.empty()) about[std::string(entry.substr(0, colon))] = text::trim(entry.substr(colon).substr(1));
  }
  CloudDocument document{.id = text::toNumber<std::int64_t>(about["id"]).value_or(0), .title = about["title"]};
  // An id that isn't a number has become 0 above and is refused like a missing one.
  if (document.id == 0 || document.title.empty()) return fail("no id or title");
  document.body = markup::markdownToEditor(std::string_view(content).substr(end + line.size()));
  document.summary = about["summary"];
  document.isArchived = about["archived"] == "yes";
  document.createdByID = text::toNumber<std::int64_t>(about["author"]);
  document.createdAt = timeOf(about["created"]);
  document.updatedAt = timeOf(about["updated"].empty() ? about["created"] : about["updated"]);
  return document;
}

}  // namespace

Result<SampleWiki> readSampleWiki(const fs::path& folder) {
  SampleWiki wiki;
  for (const auto& space : TRY(sortedEntries(folder))) {
    auto slug = space.filename().string();
    // The size is taken before the new space is in, so the first gets 0 + 1 = 1.
    wiki.spaces.push_back({std::int64_t(wiki.spaces.size()) + 1, nameOf(slug), slug});
    for (const auto& file : TRY(sortedEntries(space))) {
      wiki.documents.push_back(TRY_IN(file.string(), readDocument(file)));
      wiki.documents.back().spaceID = wiki.spaces.back().id;
    }
  }
  return wiki;
}

}  // namespace pelora::fakes
