#include "wiki/tools.h"

#include "markup/clean_emphasis.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "wiki/document_writes.h"
#include "wiki/web_search.h"

namespace pelora::wiki {

namespace {

using Arguments = json::Value;
using Answer = Result<json::Value>;

constexpr int mostListed = 200;

int limitOf(const Arguments& arguments) {
  return int(std::clamp<std::int64_t>(intArg(arguments, "limit", 0), 0, mostListed));
}

template <class T>
json::Value asText(const T& value) {
  return textResult(json::encode(value, 2));
}

// A document for whoever reads it outside the editor.
struct ReadDocument {
  std::int64_t id = 0;
  std::string title, summary;
  std::optional<std::int64_t> spaceID;
  std::string updated, markdown;

  void members(auto&& json) {
    json("id", id);
    json("title", title);
    json("summary", summary, json::OmitEmpty);
    json("space_id", spaceID, json::OmitEmpty);
    json("updated", updated);
    json("body", markdown);
  }
};

Answer search(Wiki& wiki, const Context& context, const Arguments& arguments) {
  auto query = textArg(arguments, "query");
  if (text::isBlank(query)) return fail("query is required");
  return asText(TRY(wiki.search(context, query, limitOf(arguments), intArg(arguments, "space_id", 0))));
}

Answer recent(Wiki& wiki, const Context& context, const Arguments& arguments) {
  return asText(TRY(listRecent(wiki.bridge(), context, limitOf(arguments), intArg(arguments, "space_id", 0))));
}

Answer documents(Wiki& wiki, const Context& context, const Arguments& arguments) {
  auto mine = arguments.find("created_by_me");
  DocumentFilter filter{.createdByMe = mine != arguments.end() && *mine == true,
                        .spaceID = intArg(arguments, "space_id", 0),
                        .createdAfter = textArg(arguments, "created_after"),
                        .createdBefore = textArg(arguments, "created_before")};
  return asText(TRY(listDocuments(wiki.bridge(), context, filter, limitOf(arguments))));
}

Answer spaces(Wiki& wiki, const Context& context, const Arguments&) {
  return asText(TRY(listSpaces(wiki.bridge(), context)));
}

Answer read(Wiki& wiki, const Context& context, const Arguments& arguments) {
  auto id = intArg(arguments, "id", 0);
  if (id == 0) return fail("id is required");
  auto document = TRY(readDoc(wiki.bridge(), context, id));
  return asText(ReadDocument{.id = document.id,
                             .title = document.title,
                             .summary = document.summary,
                             .spaceID = document.spaceID,
                             .updated = document.updated,
                             .markdown = markup::editorToMarkdown(document.body)});
}

Answer proposeEdit(Wiki&, const Context&, const Arguments& arguments) {
  static constexpr std::string_view operations[] = {"replace_selection", "spellcheck", "insert", "replace_document"};
  auto operation = textArg(arguments, "op");
  if (std::find(std::begin(operations), std::end(operations), operation) == std::end(operations)) {
    return fail("op must be one of {}", fmt::join(operations, ", "));
  }
  if (!arguments.contains("content_markdown")) return fail("content_markdown is required");
  auto markdown = markup::cleanEmphasis(textArg(arguments, "content_markdown"));
  auto result = textResult(
      "Edit proposed. It has been shown to the user as a diff for them to approve or reject; do not assume it is "
      "applied.");
  result["_meta"] = {{"editProposal", true},
                     {"op", operation},
                     {"explanation", textArg(arguments, "explanation")},
                     {"contentMarkdown", markdown},
                     {"contentJson", markup::markdownToEditor(markdown)}};
  return result;
}

Answer create(Wiki& wiki, const Context& context, const Arguments& arguments) {
  NewDocument document{.title = textArg(arguments, "title"),
                       .markdown = textArg(arguments, "markdown"),
                       .spaceID = intArg(arguments, "space_id", 0)};
  if (text::isBlank(document.title)) return fail("title is required");
  auto id = TRY(createDocument(wiki.bridge(), context, document));
  return textResult(fmt::format("Document {} created.", id));
}

std::optional<std::string> maybeText(const Arguments& arguments, const char* name) {
  return arguments.contains(name) ? std::optional(textArg(arguments, name)) : std::nullopt;
}

Answer update(Wiki& wiki, const Context& context, const Arguments& arguments) {
  auto id = intArg(arguments, "id", 0);
  if (id == 0) return fail("id is required");
  auto title = maybeText(arguments, "title"), markdown = maybeText(arguments, "markdown");
  if (!title && !markdown) return fail("title or markdown is required");
  if (title && text::isBlank(*title)) return fail("title must not be empty");
  TRY(updateDocument(wiki.bridge(), context, id, title, markdown));
  return textResult(fmt::format("Document {} updated.", id));
}

Answer fetchPage(Wiki&, const Context& context, const Arguments& arguments) {
  auto address = textArg(arguments, "url");
  if (text::isBlank(address)) return fail("url is required");
  return textResult(TRY(webFetch(context, address)));
}

Answer searchWeb(Wiki&, const Context& context, const Arguments& arguments) {
  auto query = textArg(arguments, "query");
  if (text::isBlank(query)) return fail("query is required");
  return asText(TRY(webSearch(context, query, int(std::clamp<std::int64_t>(intArg(arguments, "limit", 10), 1, 10)))));
}

struct Entry {
  ToolGroup group;
  const char *name, *description, *inputSchema;
  Answer (*run)(Wiki& wiki, const Context& context, const Arguments& arguments);
};

constexpr Entry entries[] = {
    {ToolGroup::wiki, "pelora_search",
     "Search the user's Pelora wiki by topic or keyword. Gives the best documents with the place that matched; read "
     "one "
     "in full with pelora_read_doc.",
     R"({"type":"object","properties":{
       "query":{"type":"string","description":"Words to look for. Quotes keep a phrase together."},
       "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
       "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}},"required":["query"]})",
     search},
    {ToolGroup::wiki, "pelora_list_recent",
     "List the documents of the user's Pelora wiki that were changed last, newest first.",
     R"({"type":"object","properties":{
       "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
       "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}}})",
     recent},
    {ToolGroup::wiki, "pelora_list_documents",
     "Count and list documents of the user's Pelora wiki by creation date, creator or space. The total is exact, "
     "however "
     "few are listed.",
     R"({"type":"object","properties":{
       "created_by_me":{"type":"boolean","description":"Only documents that the user created."},
       "space_id":{"type":"integer","description":"Only in this space; see pelora_list_spaces."},
       "created_after":{"type":"string","description":"Created on or after this date, as in 2026-03-04."},
       "created_before":{"type":"string","description":"Created before this date."},
       "limit":{"type":"integer","description":"How many documents at most; 10 when left out."}}})",
     documents},
    {ToolGroup::wiki, "pelora_list_spaces", "List the spaces of the user's Pelora wiki with their ids, by name.",
     R"({"type":"object","properties":{}})", spaces},
    {ToolGroup::wiki, "pelora_read_doc", "Read one document of the user's Pelora wiki in full, as Markdown.",
     R"({"type":"object","properties":{
       "id":{"type":"integer","description":"The document's id, as the other tools give it."}},"required":["id"]})",
     read},
    {ToolGroup::editing, "propose_edit",
     "Propose a change to the document that the user has open. The user sees it as a diff and approves or rejects it.",
     R"({"type":"object","properties":{
       "op":{"type":"string","enum":["replace_selection","spellcheck","insert","replace_document"],
             "description":"What the content is to do."},
       "content_markdown":{"type":"string","description":"The new content, as Markdown."},
       "explanation":{"type":"string","description":"One sentence for the user: what changes and why."}},
       "required":["op","content_markdown"]})",
     proposeEdit},
    {ToolGroup::writing, "pelora_create_document", "Create a private, unpublished document in the user's Pelora wiki.",
     R"({"type":"object","properties":{
       "title":{"type":"string"},
       "markdown":{"type":"string","description":"The content, as Markdown."},
       "space_id":{"type":"integer","description":"The space to put it in; see pelora_list_spaces."}},
       "required":["title","markdown"]})",
     create},
    {ToolGroup::writing, "pelora_update_document",
     "Change the title or the whole content of a document of the user's Pelora wiki. What is left out stays.",
     R"({"type":"object","properties":{
       "id":{"type":"integer"},
       "title":{"type":"string"},
       "markdown":{"type":"string","description":"The whole new content, as Markdown."}},"required":["id"]})",
     update},
    {ToolGroup::web, "web_fetch", "Read a public web page as Markdown.",
     R"({"type":"object","properties":{"url":{"type":"string"}},"required":["url"]})", fetchPage},
    {ToolGroup::web, "web_search", "Search the web. Gives titles, addresses and snippets.",
     R"({"type":"object","properties":{
       "query":{"type":"string"},
       "limit":{"type":"integer","description":"How many results at most, up to 10."}},"required":["query"]})",
     searchWeb},
};

}  // namespace

std::vector<Tool> tools(Wiki& wiki) {
  std::vector<Tool> tools;
  for (const auto& entry : entries) {
    Tool tool{.group = entry.group,
              .name = entry.name,
              .description = entry.description,
              .inputSchema = {entry.inputSchema},
              .run = [&wiki, run = entry.run](const Context& context, const Arguments& arguments) {
                return run(wiki, context, arguments);
              }};
    if (entry.group == ToolGroup::writing) {
      tool.needs = &Config::writeEnabled;
      tool.refusal = "write tools are disabled on this device";
    }
    if (entry.group == ToolGroup::web) {
      tool.needs = &Config::allowWebAccess;
      tool.refusal = "web access is disabled on this device";
    }
    tools.push_back(std::move(tool));
  }
  return tools;
}

}  // namespace pelora::wiki
