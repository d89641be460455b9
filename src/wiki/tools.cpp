#include "wiki/tools.h"

#include "base/json_object.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "markup/mend_markdown.h"
#include "wiki/document_text.h"
#include "wiki/sync.h"
#include "wiki/web_search.h"

namespace pelora::wiki {

namespace {

using Answer = Result<json::Raw>;

constexpr std::int64_t mostListed = 10'000, mostUseful = 200;  // people go on reading where agents should ask anew

int limitOf(std::int64_t limit) { return int(limit > 0 ? std::min(limit, mostListed) : usualLimit); }

// A list as data, and beside it, in words, whether there are more or some are missing. `missing` is what
// Wiki::whatIsMissing() said before the list was made: the rest may arrive meanwhile.
template <class List>
json::Raw listResult(const List& list, const std::string& missing, const std::string& more = "") {
  std::vector<std::string> texts = {json::show(list)};
  for (const auto& remark : {more, missing}) {
    if (!remark.empty()) texts.push_back(remark);
  }
  return textResult(texts);
}

// Drops those beyond `limit`, and for agents those that they wouldn't see. Tells whether there are more, of `total`.
std::string shorten(const Wiki& wiki, std::vector<DocRow>& found, int limit, std::int64_t total) {
  if (std::ssize(found) > limit) found.resize(std::size_t(limit));
  std::size_t size = 0;
  auto isUnseen = [&](const DocRow& row) { return (size += json::show(row).size()) > longestAnswer; };
  if (!wiki.runsPasses()) found.erase(std::ranges::find_if(found, isUnseen), found.end());
  auto listed = std::ssize(found);
  if (listed == total) return "";
  auto more = listed == 1 ? "There are more than this one." : fmt::format("There are more than these {}.", listed);
  bool mayListMore = listed == limit && limit < mostUseful;
  return mayListMore ? fmt::format("{} A higher limit lists up to {}.", more, mostUseful) : more;
}

// Fails for an unknown space: an empty list would look as if the wiki had nothing.
Result<> checkSpace(Wiki& wiki, const Context& context, std::int64_t id) {
  if (id == 0) return {};
  auto spaces = TRY(listSpaces(wiki.bridge(), context));
  if (spaces.empty()) return {};  // they haven't arrived
  bool isThere = std::any_of(spaces.begin(), spaces.end(), [&](const Space& space) { return space.id == id; });
  return isThere ? Result<>() : fail("there is no space {}; pelora_list_spaces tells the ids", id);
}

// For a list with one more document than `limit`, if there are more.
json::Raw foundResult(const Wiki& wiki, std::vector<DocRow> found, const std::string& missing, int limit) {
  auto more = shorten(wiki, found, limit, std::ssize(found));
  return listResult(found, missing, more);
}

struct Search {
  std::string query;
  WholeNumber spaceID, limit;

  void members(auto&& json) {
    json("query", query);
    json("space_id", spaceID);
    json("limit", limit);
  }
};

Answer search(Wiki& wiki, const Context& context, const Search& arguments) {
  if (text::isBlank(arguments.query)) return fail("query is required");
  auto missing = TRY(wiki.whatIsMissing(context));
  auto limit = limitOf(arguments.limit);
  std::string note;
  auto found = TRY(wiki.search(context, arguments.query, limit + 1, arguments.spaceID, true, &note));
  bool isDoubtful = found.empty() || !TRY(wiki.isSearchable(context));  // it may have met damage
  if (missing.empty() && isDoubtful) missing = TRY(wiki.whatIsMissing(context));
  if (found.empty() && missing.empty()) TRY(checkSpace(wiki, context, arguments.spaceID));
  return foundResult(wiki, std::move(found), text::trimmed(note + ' ' + missing), limit);
}

struct Recent {
  WholeNumber spaceID, limit;

  void members(auto&& json) {
    json("space_id", spaceID);
    json("limit", limit);
  }
};

Answer recent(Wiki& wiki, const Context& context, const Recent& arguments) {
  auto missing = TRY(wiki.whatIsMissing(context));
  auto limit = limitOf(arguments.limit);
  auto found = TRY(listRecent(wiki.bridge(), context, limit + 1, arguments.spaceID));
  if (found.empty() && missing.empty()) TRY(checkSpace(wiki, context, arguments.spaceID));
  return foundResult(wiki, std::move(found), missing, limit);
}

struct Listing {
  bool createdByMe = false;
  WholeNumber spaceID, limit;
  std::string createdAfter, createdBefore;

  void members(auto&& json) {
    json("created_by_me", createdByMe);
    json("space_id", spaceID);
    json("created_after", createdAfter);
    json("created_before", createdBefore);
    json("limit", limit);
  }
};

Answer documents(Wiki& wiki, const Context& context, const Listing& arguments) {
  DocumentFilter filter{.createdByMe = arguments.createdByMe,
                        .spaceID = arguments.spaceID,
                        .createdAfter = arguments.createdAfter,
                        .createdBefore = arguments.createdBefore};
  auto missing = TRY(wiki.whatIsMissing(context));
  auto limit = limitOf(arguments.limit);
  auto list = TRY(listDocuments(wiki.bridge(), context, filter, limit));
  if (list.total == 0 && missing.empty()) TRY(checkSpace(wiki, context, arguments.spaceID));
  auto more = shorten(wiki, list.documents, limit, list.total);
  return listResult(list, missing, more);
}

struct Nothing {
  void members(auto&&) {}
};

Answer spaces(Wiki& wiki, const Context& context, const Nothing&) {
  auto missing = TRY(wiki.whatIsMissing(context));
  auto list = TRY(listSpaces(wiki.bridge(), context));
  return listResult(list, missing);
}

struct Reading {
  WholeNumber id, part;
  std::string version;

  void members(auto&& json) {
    json("id", id);
    json("part", part);
    json("version", version);
  }
};

Answer read(Wiki& wiki, const Context& context, const Reading& arguments) {
  if (arguments.id == 0) return fail("id is required");
  const auto document = TRY(wiki.read(context, arguments.id));
  const auto markdown = markup::editorToMarkdown(document.body);
  auto text = TRY(shownText(document, markdown, arguments.part, arguments.version));
  auto forPrograms =
      json::encode(json::object("id", document.id, "title", document.title, "summary", document.summary,
                                json::OmitEmpty, "space_id", document.spaceID, json::OmitEmpty, "updated",
                                document.updatedAt, "version", versionOf(markdown), "body", markdown));
  return textResult({std::move(text)}, {std::move(forPrograms)});
}

Result<> checkLength(std::string_view markdown) {
  constexpr std::size_t longest = 2 << 20;  // takes seconds to read
  if (markdown.size() > longest) return fail("the text is longer than {} bytes", longest);
  std::ptrdiff_t rows = 0, widest = 0;  // each row of a table gets as many cells as the widest
  for (auto line : text::split(markdown, "\n")) {
    auto cells = std::ranges::count(line, '|');
    rows += cells > 0;
    widest = std::max(widest, cells);
  }
  return rows * widest <= 2'000'000 ? Result<>() : fail("a table is too large");
}

struct Proposing {
  std::string operation, explanation, version;
  std::optional<std::string> markdown;
  std::optional<WholeNumber> id;

  void members(auto&& json) {
    json("op", operation);
    json("explanation", explanation);
    json("content_markdown", markdown);
    json("id", id);
    json("version", version);
  }
};

Answer proposeEdit(Wiki& wiki, const Context& context, const Proposing& arguments) {
  static constexpr std::string_view operations[] = {"replace_selection", "spellcheck", "insert", "replace_document"};
  if (!text::isOneOf(arguments.operation, operations)) {
    return fail("op must be one of {}", fmt::join(operations, ", "));
  }
  if (!arguments.markdown) return fail("content_markdown is required");
  TRY_IN("content_markdown", checkLength(*arguments.markdown));
  auto written = *arguments.markdown;
  auto version = takeHead(written);
  const auto markdown = markup::mendMarkdown(written);
  auto content = markup::markdownToEditor(markdown);
  if (arguments.operation == "replace_document") {
    if (!arguments.id) return fail("id is required: that of the open document, or 0 while it has none");
    TRY(version);
    if (!arguments.version.empty()) version = arguments.version;
    const DocumentEdit edit{.id = *arguments.id, .markdown = written, .version = *version, .isShorter = true};
    if (edit.id != 0) content = TRY(editedBody(edit, TRY(wiki.read(context, edit.id)).body));
  }
  const auto proposal =
      json::encode(json::object("editProposal", true, "op", arguments.operation, "explanation", arguments.explanation,
                                "contentMarkdown", markdown, "contentJson", content));
  return textResult({"Edit proposed. It has been shown to the user as a diff for them to approve or reject; do not "
                     "assume it is applied."},
                    {proposal});
}

struct Creating {
  std::string title, draft;
  std::optional<std::string> markdown;
  WholeNumber spaceID, original;

  void members(auto&& json) {
    json("title", title);
    json("markdown", markdown);
    json("space_id", spaceID);
    json("original", original);
    json("draft", draft);  // the window's
  }
};

Answer create(Wiki& wiki, const Context& context, const Creating& arguments) {
  if (text::isBlank(arguments.title)) return fail("title is required");
  if (!arguments.markdown) return fail("markdown is required");
  TRY_IN("markdown", checkLength(*arguments.markdown));
  NewDocument document{.title = arguments.title, .markdown = *arguments.markdown, .spaceID = arguments.spaceID};
  document.draft = arguments.draft;
  (void)takeHead(document.markdown);
  if (arguments.original != 0) document.original = TRY(wiki.read(context, arguments.original)).body;
  if (!checkSpace(wiki, context, document.spaceID)) {  // it may be new
    orLog(context, "sync spaces", syncSpaces(wiki.bridge(), context));
    TRY(checkSpace(wiki, context, document.spaceID));
  }
  auto written = TRY(wiki.create(context, document));
  return textResult(
      {fmt::format("Document {} created. Its version is {}. Only its author sees it until it is published.", written.id,
                   written.version)},
      {json::encode(json::object("id", written.id))});
}

struct Updating {
  WholeNumber id;
  std::optional<std::string> title, markdown;
  std::string replaced, version;
  bool isEverywhere = false, isShorter = false;

  void members(auto&& json) {
    json("id", id);
    json("title", title);
    json("markdown", markdown);
    json("replaces", replaced);
    json("everywhere", isEverywhere);
    json("version", version);
    json("shorter", isShorter);
  }
};

Answer update(Wiki& wiki, const Context& context, const Updating& arguments) {
  auto [id, title, markdown, replaced, version, isEverywhere, isShorter] = arguments;
  if (id == 0) return fail("id is required");
  if (!markdown && (!title || !replaced.empty())) return fail("title or markdown is required");
  // Some models fill in what they leave out.
  if (title && markdown && text::isBlank(*title)) title.reset();
  if (title && replaced.empty() && text::isBlank(markdown.value_or(""))) markdown.reset();
  if (title && text::isBlank(*title)) return fail("title must not be empty");
  if (markdown) TRY_IN("markdown", checkLength(*markdown));
  if (markdown && replaced.empty()) {
    const auto read = TRY(takeHead(*markdown));
    if (text::isBlank(version)) version = read;
    if (text::isBlank(version)) {
      return fail(
          "name in \"replaces\" what \"markdown\" is to take the place of. Only to write the whole text anew, read "
          "document {} and pass on its version",
          id.value);
    }
  }
  std::string note;
  auto written = TRY(wiki.update(context, {id, title, markdown, replaced, isEverywhere, version, isShorter}, &note));
  if (!markdown) return textResult(fmt::format("Document {} updated.", written.id));
  auto said = fmt::format("Document {} updated. Its version is {} now. {}", written.id, written.version, note);
  return textResult(text::trimmed(said));
}

struct Fetching {
  std::string address;
  void members(auto&& json) { json("url", address); }
};

Answer fetchPage(Wiki&, const Context& context, const Fetching& arguments) {
  if (text::isBlank(arguments.address)) return fail("url is required");
  return textResult(TRY(webFetch(context, arguments.address)));
}

struct WebSearching {
  std::string query;
  WholeNumber limit{10};

  void members(auto&& json) {
    json("query", query);
    json("limit", limit);
  }
};

Answer searchWeb(Wiki&, const Context& context, const WebSearching& arguments) {
  if (text::isBlank(arguments.query)) return fail("query is required");
  auto limit = int(std::clamp<std::int64_t>(arguments.limit, 1, 10));
  return textResult(json::show(TRY(webSearch(context, arguments.query, limit))));
}

}  // namespace

std::vector<Tool> tools(Wiki& wiki, bool inChat) {
  std::vector<Tool> tools = {
      {ToolGroup::wiki,
       "pelora_search",
       "Search the user's Pelora wiki by topic or keyword. Gives the best documents with the place that matched; read "
       "one in full with pelora_read_doc.",
       {R"({"type":"object","properties":{
         "query":{"type":"string",
                  "description":"Words to look for. Quotes keep a phrase together; user* also finds longer words."},
         "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
         "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}},"required":["query"]})"},
       calling(search, wiki)},
      {ToolGroup::wiki,
       "pelora_list_recent",
       "List the documents of the user's Pelora wiki that were changed last, newest first.",
       {R"({"type":"object","properties":{
         "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
         "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}}})"},
       calling(recent, wiki)},
      {ToolGroup::wiki,
       "pelora_list_documents",
       "Count and list documents of the user's Pelora wiki by creation date, creator or space. The total is exact, "
       "however few are listed.",
       {R"({"type":"object","properties":{
         "created_by_me":{"type":"boolean","description":"Only documents that the user created."},
         "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
         "created_after":{"type":"string","description":"Created on or after this date, as in 2026-03-04."},
         "created_before":{"type":"string","description":"Created before this date."},
         "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}}})"},
       calling(documents, wiki)},
      {ToolGroup::wiki,
       "pelora_list_spaces",
       "List the spaces of the user's Pelora wiki with their ids, by name.",
       {R"({"type":"object","properties":{}})"},
       calling(spaces, wiki)},
      {ToolGroup::wiki,
       "pelora_read_doc",
       "Read one document of the user's Pelora wiki in full, as Markdown. The lines between the first two --- tell "
       "about the document and aren't part of its text; also whether it comes in several parts.",
       {R"({"type":"object","properties":{
         "id":{"type":"integer","description":"The document's id, as the other tools give it."},
         "part":{"type":"integer","description":"Of a long document; the first when left out."},
         "version":{"type":"string","description":"Needed with a later part, as the first one tells it."}},
         "required":["id"]})"},
       calling(read, wiki)},
      {ToolGroup::editing,
       "propose_edit",
       "Propose a change to the document that the user has open. The user sees it as a diff and approves or rejects "
       "it.",
       {R"({"type":"object","properties":{
         "op":{"type":"string","enum":["replace_selection","spellcheck","insert","replace_document"],
               "description":"What the content is to do."},
         "content_markdown":{"type":"string","description":"The new content, as Markdown."},
         "explanation":{"type":"string","description":"One sentence for the user: what changes and why."},
         "id":{"type":"integer",
               "description":"Needed with replace_document, so that layout and pictures stay: the document's id."},
         "version":{"type":"string",
                    "description":"With the id: the version of the text that you have read by pelora_read_doc."}},
         "required":["op","content_markdown"]})"},
       calling(proposeEdit, wiki)},
      {ToolGroup::writing,
       "pelora_create_document",
       "Create a private, unpublished document in the user's Pelora wiki.",
       {R"({"type":"object","properties":{
         "title":{"type":"string"},
         "markdown":{"type":"string","description":"The content, as Markdown without HTML."},
         "original":{"type":"integer",
                     "description":"The id of the document that is translated, or a template: its layout is kept."},
         "space_id":{"type":"integer","description":"The space to put it in; see pelora_list_spaces."}},
         "required":["title","markdown"]})"},
       calling(create, wiki)},
      {ToolGroup::writing,
       "pelora_update_document",
       "Change a document of the user's Pelora wiki. To change or add something, name in \"replaces\" what stands "
       "there: "
       "\"markdown\" takes its place, and all else stays. Without \"replaces\", \"markdown\" becomes the whole text, "
       "and "
       "what it lacks is deleted.",
       {R"({"type":"object","properties":{
         "id":{"type":"integer"},
         "title":{"type":"string","description":"A new title."},
         "replaces":{"type":"string","description":"The words or the part to change, exactly as in the text. )"
        R"(To add something, name what stands beside it, and repeat that in markdown."},
         "markdown":{"type":"string","description":"What takes their place, as Markdown without HTML."},
         "everywhere":{"type":"boolean","description":"Needed, as true, to change these words in several places."},
         "version":{"type":"string",
                    "description":"Only to write the whole text anew: the version of the one that you have read."},
         "shorter":{"type":"boolean",
                    "description":"Only once you were asked whether much of the text is to go: true if it is."}},
         "required":["id"]})"},
       calling(update, wiki)},
      {ToolGroup::web,
       "web_fetch",
       "Read a public web page as Markdown.",
       {R"({"type":"object","properties":{"url":{"type":"string"}},"required":["url"]})"},
       calling(fetchPage, wiki)},
      {ToolGroup::web,
       "web_search",
       "Search the web. Gives titles, addresses and snippets.",
       {R"({"type":"object","properties":{
         "query":{"type":"string"},
         "limit":{"type":"integer","description":"How many results at most, up to 10."}},"required":["query"]})"},
       calling(searchWeb, wiki)},
  };
  if (!inChat) std::erase_if(tools, [](const Tool& tool) { return tool.group == ToolGroup::editing; });
  for (auto& tool : tools) {
    tool.onlyReads = tool.group == ToolGroup::wiki;
    if (tool.group == ToolGroup::writing) {
      tool.needs = &Config::writeEnabled;
      tool.refusal =
          "write tools are disabled on this device - \"write_enabled\": true in Pelora's config.json enables them";
    }
    if (tool.group == ToolGroup::web) {
      tool.needs = &Config::allowWebAccess;
      tool.refusal =
          "web access is disabled on this device - \"allow_web_access\": true in Pelora's config.json enables it";
    }
  }
  return tools;
}

}  // namespace pelora::wiki
