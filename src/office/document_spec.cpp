/*
 * Defines the three kinds of office document and checks filenames and specs against their rules.
 * validateOfficeArtifactSpec() goes from the outside in: overall size, then the top-level keys,
 * then each part by the function for its kind. The first broken rule ends the check, and the path
 * handed down from call to call tells where it was. Lengths are counted in characters, except for
 * the spec as a whole, which is measured in bytes. The schemas in the table repeat many of these
 * limits for the agent, so a limit that changes has to change in both places.
 */
#include "office/document_spec.h"

#include <locale.h>
#include <wctype.h>

#include <set>

#include "base/json_value.h"

namespace pelora::office {

// `mostParts` is what the validator enforces and "maxItems" in the schema is what the agent is
// told, so the two must stay equal. `kind` also selects the checks in
// validateOfficeArtifactSpec(): a new kind without a branch there would have its parts checked for
// being objects and nothing more.
const OfficeArtifactKind officeArtifactKinds[] = {
    {.toolName = "create_word_document",
     .kind = "word",
     .extension = ".docx",
     .mimeType = "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
     .description =
         "Prepare a downloadable Word document from a bounded document specification. The application generates and "
         "validates the DOCX; this tool does not write files.",
     .specKey = "sections",
     .mostParts = 100,
     .partsSchema =
         R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object","additionalProperties":false,"properties":{)"
         R"("heading":{"type":"string","maxLength":300},)"
         R"("paragraphs":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}},)"
         R"("bullets":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}}}}})"},
    {.toolName = "create_spreadsheet",
     .kind = "spreadsheet",
     .extension = ".xlsx",
     .mimeType = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
     .description =
         "Prepare a downloadable spreadsheet from a bounded workbook specification. The application generates and "
         "validates the XLSX; this tool does not write files.",
     .specKey = "sheets",
     .mostParts = 20,
     .partsSchema =
         R"({"type":"array","minItems":1,"maxItems":20,"items":{"type":"object","additionalProperties":false,)"
         R"("required":["name","rows"],"properties":{"name":{"type":"string","minLength":1,"maxLength":31},)"
         R"("rows":{"type":"array","maxItems":5000,"items":{"type":"array","maxItems":100,"items":{"anyOf":[)"
         R"({"type":"string","maxLength":10000},{"type":"number"},{"type":"boolean"},{"type":"null"}]}}}}}})",
     .hasTitle = false},
    {.toolName = "create_presentation",
     .kind = "presentation",
     .extension = ".pptx",
     .mimeType = "application/vnd.openxmlformats-officedocument.presentationml.presentation",
     .description =
         "Prepare a downloadable PowerPoint presentation from a bounded slide specification. The application generates "
         "and validates the PPTX; this tool does not write files.",
     .specKey = "slides",
     .mostParts = 100,
     .partsSchema =
         R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object","additionalProperties":false,"properties":{)"
         R"("title":{"type":"string","maxLength":300},"body":{"type":"array","maxItems":8,)"
         R"("items":{"type":"string","maxLength":240},"description":"At most 700 total characters per slide."},)"
         R"("speakerNotes":{"type":"string","maxLength":10000}}}})"},
};

namespace {

using json::Value;

// 512 << 10 = 524,288 bytes, measured on the spec as encoded anew, so blanks between the JSON
// tokens of the original don't count.
constexpr std::size_t longestSpec = 512 << 10;

// Counts characters where size() would count bytes: "é" has two bytes in UTF-8 but counts as one.
// The view is a copy that shrinks from the front, so the caller's text stays whole.
std::size_t charactersOf(std::string_view text) {
  std::size_t count = 0;
  for (; !text.empty(); ++count) text::takeCharacter(text);
  return count;
}

// Also of other scripts: spreadsheets take two such names for one.
std::string lowerOf(std::string_view text) {
  // Made at the first call and kept for the life of the process. Naming a UTF-8 locale keeps the
  // result independent of the one the process runs in; that one is used only if this can't be
  // made.
  static const locale_t anyLanguage = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::string lower;
  while (!text.empty()) {
    auto character = wint_t(text::takeCharacter(text));
    text::append(lower, char32_t(anyLanguage ? ::towlower_l(character, anyLanguage) : ::towlower(character)));
  }
  return lower;
}

// The value of a member; null when it is missing.
const Value& memberOf(const Value& object, std::string_view name) {
  // Static, because the function returns a reference, which must still be valid after the return.
  // A found member is a reference into `object`, so it lasts no longer than that.
  static const Value none;
  auto found = object.find(std::string(name));
  return found == object.end() ? none : *found;
}

Result<> rejectUnknownKeys(const Value& object, std::initializer_list<std::string_view> allowed) {
  for (const auto& [key, value] : object.items()) {
    if (!text::isOneOf(key, allowed)) return fail("{} is not supported", key);
  }
  return {};
}

Result<> boundedString(const Value& value, const std::string& path, std::size_t longest) {
  // Null is also what memberOf() gives for a missing member, so this is what makes a text
  // optional.
  if (value.is_null()) return {};
  if (!value.is_string()) return fail("{} must be a string", path);
  if (charactersOf(value.get_ref<const std::string&>()) > longest) {
    return fail("{} must be {} characters or fewer", path, longest);
  }
  return {};
}

// How many characters it has in all.
Result<std::size_t> boundedStringArray(const Value& value, const std::string& path, std::size_t most,
                                       std::size_t longest) {
  std::size_t total = 0;
  if (value.is_null()) return total;
  if (!value.is_array()) return fail("{} must be an array", path);
  if (value.size() > most) return fail("{} must contain at most {} items", path, most);
  for (std::size_t i = 0; i < value.size(); ++i) {
    auto item = fmt::format("{}[{}]", path, i);
    // boundedString() would let null pass, so items are tested for being strings first: a missing
    // list is fine, a null inside one is not.
    if (!value[i].is_string()) return fail("{} must be a string", item);
    TRY(boundedString(value[i], item, longest));
    total += charactersOf(value[i].get_ref<const std::string&>());
  }
  return total;
}

// All three members are optional, so an empty object is a valid section.
Result<> validateWordSection(const Value& section, const std::string& path) {
  TRY_IN(path, rejectUnknownKeys(section, {"heading", "paragraphs", "bullets"}));
  TRY(boundedString(memberOf(section, "heading"), path + ".heading", 300));
  TRY(boundedStringArray(memberOf(section, "paragraphs"), path + ".paragraphs", 500, 10'000));
  TRY(boundedStringArray(memberOf(section, "bullets"), path + ".bullets", 500, 10'000));
  return {};
}

Result<> validatePresentationSlide(const Value& slide, const std::string& path) {
  TRY_IN(path, rejectUnknownKeys(slide, {"title", "body", "speakerNotes"}));
  TRY(boundedString(memberOf(slide, "title"), path + ".title", 300));
  constexpr std::size_t longestBody = 700;
  // The limits for single items don't ensure this one: 8 items of 240 characters would make 1,920.
  // Three full items already have 720 and are refused.
  if (TRY(boundedStringArray(memberOf(slide, "body"), path + ".body", 8, 240)) > longestBody) {
    return fail("{}.body must contain at most {} characters", path, longestBody);
  }
  return boundedString(memberOf(slide, "speakerNotes"), path + ".speakerNotes", 10'000);
}

Result<> validateSpreadsheetCell(const Value& cell) {
  if (cell.is_null() || cell.is_boolean() || cell.is_number()) return {};
  if (!cell.is_string()) return fail("cell must be a string, number, boolean, or null");
  const auto& said = cell.get_ref<const std::string&>();
  constexpr std::size_t longest = 10'000;
  if (charactersOf(said) > longest) return fail("string cell must be {} characters or fewer", longest);
  // Blanks in front are skipped first, so " =A1" is refused like "=A1". The text "-5" is refused
  // as well, while the number -5 has passed above. An empty text has no first character and is
  // allowed.
  auto start = text::trim(said).substr(0, 1);
  if (text::isOneOf(start, {"=", "+", "-", "@"})) return fail("formula-like string cells are not supported");
  return {};
}

Result<> validateSpreadsheetRows(const Value& rows, const std::string& path) {
  constexpr std::size_t mostRows = 5000, mostCells = 100;
  // Unlike the optional lists elsewhere, rows must be there: a missing member arrives as null and
  // fails here. An empty array passes.
  if (!rows.is_array()) return fail("{} must be an array", path);
  if (rows.size() > mostRows) return fail("{} must contain at most {} rows", path, mostRows);
  for (std::size_t r = 0; r < rows.size(); ++r) {
    const auto& row = rows[r];
    if (!row.is_array() || row.size() > mostCells) {
      return fail("{}[{}] must be an array of at most {} cells", path, r, mostCells);
    }
    for (std::size_t c = 0; c < row.size(); ++c) {
      if (auto valid = validateSpreadsheetCell(row[c]); !valid) {
        // The check of a cell doesn't know its place, so the place is added here, as in
        // "spec.sheets[0].rows[3][2]", with all indexes counted from 0.
        return fail(valid.error().in(fmt::format("{}[{}][{}]", path, r, c)));
      }
    }
  }
  return {};
}

// `names` is shared by all sheets of one spec and gains this sheet's name, so the sheets must be
// checked with the same set.
Result<> validateSpreadsheetSheet(const Value& sheet, const std::string& path, std::set<std::string>& names) {
  TRY_IN(path, rejectUnknownKeys(sheet, {"name", "rows"}));
  const auto& value = memberOf(sheet, "name");
  // A missing name, or one that isn't a string, becomes empty and gets the same error as a blank
  // one.
  auto name = value.is_string() ? value.get<std::string>() : "";
  constexpr std::size_t longest = 31;
  if (text::isBlank(name) || charactersOf(name) > longest) {
    return fail("{}.name must be a non-empty string of at most {} characters", path, longest);
  }
  if (name.find_first_of("[]:*?/\\") != name.npos) {
    return fail("{}.name contains an invalid spreadsheet character", path);
  }
  // The set holds lower-case names, and insert() reports false for one that it has already: "Data"
  // followed by "DATA" fails at the second sheet.
  if (!names.insert(lowerOf(name)).second) return fail("{}.name must be unique", path);
  return validateSpreadsheetRows(memberOf(sheet, "rows"), path + ".rows");
}

}  // namespace

Result<> validateOfficeArtifactFilename(std::string_view given, std::string_view extension) {
  auto name = text::trim(given);
  constexpr std::size_t longest = 128;
  if (name.empty()) return fail("filename is required");
  if (charactersOf(name) > longest) return fail("filename must be {} characters or fewer", longest);
  if (name.find_first_of("/\\") != name.npos) return fail("filename must be a basename without directory components");
  // The bytes are taken as unsigned, since a plain char may be negative beyond ASCII. Then each
  // byte of "é" would be less than a space and the name would be refused.
  if (std::any_of(name.begin(), name.end(), [](unsigned char c) { return c < ' ' || c == 0x7f; })) {
    return fail("filename contains a control character");
  }
  // Without a dot rfind() gives npos, which min() turns into the length; the extension is then
  // empty and doesn't match. In "plan.v2.docx" the last dot counts, and ".DOCX" is as good as
  // ".docx".
  auto dot = std::min(name.rfind('.'), name.size());
  if (!text::sameIgnoringCase(name.substr(dot), extension)) return fail("filename must end in {}", extension);
  // Refuses names such as ".docx" or ". .docx", in which nothing but dots and blanks stands before
  // the extension.
  if (name.substr(0, dot).find_first_not_of(" .") == name.npos) {
    return fail("filename must include a name before the extension");
  }
  return {};
}

Result<> validateOfficeArtifactSpec(const OfficeArtifactKind& kind, const json::Raw& raw) {
  auto spec = json::decode<Value>(raw.text);
  if (!spec || !spec->is_object()) return fail("spec must be an object");
  if (json::encode(*spec).size() > longestSpec) return fail("spec exceeds the {} byte limit", longestSpec);

  // The title has its own check here because it is allowed for some kinds only; the loop below
  // then skips it.
  if (auto title = spec->find("title"); title != spec->end()) {
    if (!kind.hasTitle) return fail("spec.title is not supported for {}", kind.kind);
    TRY(boundedString(*title, "spec.title", 300));
  }
  for (const auto& [key, value] : spec->items()) {
    if (key != "title" && key != kind.specKey) return fail("spec.{} is not supported for {}", key, kind.kind);
  }
  auto path = fmt::format("spec.{}", kind.specKey);
  const auto& parts = memberOf(*spec, kind.specKey);
  // Covers a missing member, too, which memberOf() gives as null.
  if (!parts.is_array() || parts.empty()) return fail("{} must be a non-empty array", path);
  if (parts.size() > kind.mostParts) {
    return fail("{} must contain at most {} {}", path, kind.mostParts, kind.specKey);
  }
  // Lives as long as this one call, so sheet names must differ within a spec but may recur in the
  // next. Other kinds leave it empty.
  std::set<std::string> names;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    auto part = fmt::format("{}[{}]", path, i);
    if (!parts[i].is_object()) return fail("{} must be an object", part);
    if (kind.kind == "word") TRY(validateWordSection(parts[i], part));
    if (kind.kind == "spreadsheet") TRY(validateSpreadsheetSheet(parts[i], part, names));
    if (kind.kind == "presentation") TRY(validatePresentationSlide(parts[i], part));
  }
  return {};
}

}  // namespace pelora::office
