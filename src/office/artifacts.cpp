/*
 * Carries a generated document from the agent's process to the conversation in which its user sees
 * it. The step from surfaceArtifacts() takes the "_meta" of a finished tool call and posts it to
 * the daemon; the handler in room() decodes it, checks it again, and records it in the running
 * generation or passes it to the relay. The reply's status is what joins the two sides: 200 means
 * taken, and anything else becomes an error that tells the agent to help the user in another way.
 */
#include "office/artifacts.h"

#include "base/secrets.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "bridge/daemon_calls.h"
#include "bridge/generations.h"
#include "bridge/process_context.h"
#include "http/replies.h"
#include "office/generated_artifact.h"

namespace pelora::office {

namespace {

// 528 KiB is 16 KiB more than the 512 KiB that a spec may have, which leaves room for the names,
// the acknowledgement and the JSON around it.
constexpr std::size_t longestMessage = 528 << 10;

struct ArtifactMessage {
  std::string conversationID;
  json::Raw artifact;

  void members(auto&& json) {
    json("ConversationID", conversationID);
    json("Artifact", artifact);
  }
};

struct ToolResult {
  json::Raw meta;
  void members(auto&& json) { json("_meta", meta); }
};

bool isOfOurs(std::string_view tool) {
  return std::any_of(std::begin(officeArtifactKinds), std::end(officeArtifactKinds),
                     [&](const auto& kind) { return kind.toolName == tool; });
}

// The document comes from another process, so the tool's own checks are repeated here before it
// goes any further. The kind is looked up first, as the extension, the MIME type and the rules for
// the spec all depend on it.
Result<> validateCorrelatedOfficeArtifact(const OfficeArtifact& artifact) {
  auto kind = std::find_if(std::begin(officeArtifactKinds), std::end(officeArtifactKinds),
                           [&](const auto& each) { return each.kind == artifact.kind; });
  if (kind == std::end(officeArtifactKinds)) return fail("unsupported artifact format");
  if (!isUUID(artifact.clientArtifactID)) return fail("artifact ClientArtifactID must be a UUID");
  TRY(validateOfficeArtifactFilename(artifact.name, kind->extension));
  if (!text::isOneOf(artifact.status, {"pending", "complete", "failed"})) return fail("artifact Status is invalid");
  // A missing type is taken for the kind's own and passes; one that is present must match exactly.
  if (artifact.contentType.value_or(std::string(kind->mimeType)) != kind->mimeType) {
    return fail("artifact ContentType does not match Kind");
  }
  return validateOfficeArtifactSpec(*kind, artifact.spec);
}

// Fails when nobody gets it: whoever comes later to the conversation's stream is told of its text only.
Result<> recordGeneratedArtifact(Bridge& bridge, const RelayArtifact& relay, const Account& account,
                                 const std::string& conversation, const std::string& payload) {
  if (conversation.empty()) return fail("no conversation is named");
  auto made = TRY(json::decode<GeneratedArtifact>(payload));
  if (!made.generatedArtifact) return fail("it is no document");
  TRY(validateCorrelatedOfficeArtifact(made.artifact));
  auto generation = bridge.generations().get(account, conversation);
  // A generation in this daemon comes first, and the relay gets its turn when there is none. With
  // neither, the document is refused.
  if (!generation) return relay ? relay(account, conversation, payload) : fail("nothing runs there");
  if (!generation->hasSubscribers()) return fail("nobody watches");
  generation->record("generated_artifact", payload);
  return {};
}

}  // namespace

Toolbox::Step surfaceArtifacts(Bridge& bridge) {
  return [&bridge](const Context& context, std::string_view tool, const json::Raw& result) -> Result<> {
    // The results of other tools pass without an error and without a call to the daemon.
    if (!isOfOurs(tool)) return {};
    std::string reason;
    ArtifactMessage message{.conversationID = toolContextFromEnv().stream()};
    if (!message.conversationID.empty()) {
      message.artifact = json::decode<ToolResult>(result.text).value_or(ToolResult()).meta;
      // It may go to another device of the user's.
      auto reply = callDaemon(bridge, context.within(40s), "/internal/generated-artifact", json::encode(message));
      // The handler answers 204 when nobody takes the document. That is a success in HTTP, too, so
      // the test has to be for 200 itself.
      if (reply && reply->status == 200) return {};
      if (reply) reason = reasonOf(*reply);
    }
    return fail("The document can't be attached here: {}. Write the file yourself, or tell the user its content.",
                reason.empty() ? "no open Pelora conversation takes it" : reason);
  };
}

Room room(Bridge& bridge, RelayArtifact relay) {
  // The handler keeps the relay as its own but only refers to the bridge, which must outlive the
  // room.
  auto handleArtifact = [&bridge, relay = std::move(relay)](http::Request& request, http::ResponseWriter& reply) {
    auto message = http::readJSON<ArtifactMessage>(request, longestMessage);
    if (!message) return http::writeError(reply, 400, "bad JSON: " + message.error().text());
    auto taken = recordGeneratedArtifact(bridge, relay, accountOfCaller(request, bridge),
                                         text::trimmed(message->conversationID), json::encode(message->artifact));
    if (taken) return http::writeOK(reply);
    if (taken.error().is(errors::tooLarge)) return http::writeError(reply, 413, taken.error().text());
    reply.start(204);
  };
  Room room;
  room.answer(http::anyMethod, "/internal/generated-artifact", fromOwnProcess(handleArtifact));
  return room;
}

}  // namespace pelora::office
