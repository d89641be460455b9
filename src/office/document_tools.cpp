/*
 * Offers one tool for each kind of office document, which checks the agent's description of it and
 * wraps that up for the page. No file is made here: the result holds a pending document with a new
 * UUID, beside a short text for the model. tools() builds the list from officeArtifactKinds, and
 * each tool runs createOfficeArtifact() with its own kind.
 */
#include "office/document_tools.h"

#include "base/json_object.h"
#include "base/secrets.h"
#include "office/generated_artifact.h"

namespace pelora::office {

namespace {

// Doubled braces stand for single ones in a format string. `partsSchema` is inserted as an
// argument, so its own braces are left as they are. The key of the parts appears twice, as
// required and as a property: for a spreadsheet, "sheets", with no "title" after it.
json::Raw schemaOf(const OfficeArtifactKind& kind) {
  return {fmt::format(
      R"({{"type":"object","additionalProperties":false,"required":["name","spec"],"properties":{{)"
      R"("name":{{"type":"string","minLength":1,"maxLength":128,"description":"Safe output filename ending in {}."}},)"
      R"("spec":{{"type":"object","additionalProperties":false,"required":["{}"],"properties":{{"{}":{}{}}}}}}}}})",
      kind.extension, kind.specKey, kind.specKey, kind.partsSchema,
      kind.hasTitle ? R"(,"title":{"type":"string","maxLength":300})" : "")};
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
  // The schema is just what the agent is told; these checks enforce the rules, and their errors go
  // back to it.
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
  // The same document is given twice. surfaceArtifacts() reads the one under "_meta", so the
  // daemon depends on that key.
  return json::Raw{json::encode(json::object("content", content, "structuredContent", made, "_meta", made))};
}

}  // namespace

std::vector<Tool> tools() {
  std::vector<Tool> tools;
  for (const auto& kind : officeArtifactKinds) {
    tools.push_back({.group = ToolGroup::office,
                     .name = std::string(kind.toolName),
                     .description = std::string(kind.description),
                     .inputSchema = schemaOf(kind),
                     .run = calling(createOfficeArtifact, kind)});
  }
  return tools;
}

}  // namespace pelora::office
