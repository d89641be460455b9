#include "office/document_tools.h"

#include "base/json_object.h"
#include "base/secrets.h"
#include "office/generated_artifact.h"

namespace pelora::office {

namespace {

struct Described {
  std::string_view description, items;  // the schema of what stands under the document's key
  bool hasTitle = true;
};

// In the order of officeArtifactKinds.
constexpr Described described[] = {
    {"Prepare a downloadable Word document from a bounded document specification. The application generates and "
     "validates the DOCX; this tool does not write files.",
     R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object","additionalProperties":false,"properties":{)"
     R"("heading":{"type":"string","maxLength":300},)"
     R"("paragraphs":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}},)"
     R"("bullets":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}}}}})"},
    {"Prepare a downloadable spreadsheet from a bounded workbook specification. The application generates and "
     "validates the XLSX; this tool does not write files.",
     R"({"type":"array","minItems":1,"maxItems":20,"items":{"type":"object","additionalProperties":false,)"
     R"("required":["name","rows"],"properties":{"name":{"type":"string","minLength":1,"maxLength":31},)"
     R"("rows":{"type":"array","maxItems":5000,"items":{"type":"array","maxItems":100,"items":{"anyOf":[)"
     R"({"type":"string","maxLength":10000},{"type":"number"},{"type":"boolean"},{"type":"null"}]}}}}}})",
     false},
    {"Prepare a downloadable PowerPoint presentation from a bounded slide specification. The application generates and "
     "validates the PPTX; this tool does not write files.",
     R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object","additionalProperties":false,"properties":{)"
     R"("title":{"type":"string","maxLength":300},"body":{"type":"array","maxItems":8,)"
     R"("items":{"type":"string","maxLength":240},"description":"At most 700 total characters per slide."},)"
     R"("speakerNotes":{"type":"string","maxLength":10000}}}})"},
};

json::Raw schemaOf(const OfficeArtifactKind& kind, const Described& about) {
  return {fmt::format(
      R"({{"type":"object","additionalProperties":false,"required":["name","spec"],"properties":{{)"
      R"("name":{{"type":"string","minLength":1,"maxLength":128,"description":"Safe output filename ending in {}."}},)"
      R"("spec":{{"type":"object","additionalProperties":false,"required":["{}"],"properties":{{"{}":{}{}}}}}}}}})",
      kind.extension, kind.specKey, kind.specKey, about.items,
      about.hasTitle ? R"(,"title":{"type":"string","maxLength":300})" : "")};
}

struct DocumentArguments {
  std::string name;
  json::Raw spec;

  void members(auto&& json) {
    json("name", name);
    json("spec", spec);
  }
};

Result<json::Raw> createOfficeArtifact(const OfficeArtifactKind& kind, const Context&,
                                       const DocumentArguments& arguments) {
  TRY(validateOfficeArtifactFilename(arguments.name, kind.extension));
  TRY(validateOfficeArtifactSpec(kind, arguments.spec));
  const GeneratedArtifact made{.generatedArtifact = true,
                               .artifact = {.clientArtifactID = newUUID(),
                                            .kind = std::string(kind.kind),
                                            .name = arguments.name,
                                            .status = "pending",
                                            .spec = arguments.spec,
                                            .contentType = std::string(kind.mimeType)},
                               .ack = std::string(acknowledgement)};
  const std::vector<TextPart> content{{made.ack}};
  return json::Raw{json::encode(json::object("content", content, "structuredContent", made, "_meta", made))};
}

}  // namespace

std::vector<Tool> tools() {
  std::vector<Tool> tools;
  for (std::size_t i = 0; i < std::size(officeArtifactKinds); ++i) {
    const auto& kind = officeArtifactKinds[i];
    tools.push_back({.group = ToolGroup::office,
                     .name = std::string(kind.toolName),
                     .description = std::string(described[i].description),
                     .inputSchema = schemaOf(kind, described[i]),
                     .run = calling(createOfficeArtifact, kind)});
  }
  return tools;
}

}  // namespace pelora::office
