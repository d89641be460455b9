#include <gtest/gtest.h>

#include "fakes/need.h"
#include "runtime/described_adapter.h"
#include "runtime/protocol/adapter_registry.h"
#include "runtime/protocol/version_range.h"

namespace pelora::runtime {
namespace {

using fakes::need;
using fakes::reasonOf;

ExecutionRequest wholeRequest() {
  ExecutionRequest request;
  request.requestID = "r1";
  request.tenantID = 3;
  request.userID = 7;
  request.logicalConversationID = "chat:1";
  request.segmentID = "s1";
  request.providerInstanceID = "codex-desktop";
  request.runnerID = "desktop:local";
  request.profile = "chat";
  request.permissionPosture = "auto";
  request.input = "hello";
  return request;
}

TEST(RuntimeProtocol, RefusesRequestsThatAProviderCannotCarryOut) {
  struct Case {
    std::string reason;
    std::function<void(ExecutionRequest&, RuntimeCapabilities&)> change;
  };
  const Case cases[] = {
      {"", [](auto&, auto&) {}},
      {"",
       [](auto& request, auto&) {
         request.response = {"text", {"null"}};
       }},
      {"provider does not support model controls", [](auto& request, auto&) { request.serviceTier = "fast"; }},
      {"unsupported schema version 2", [](auto& request, auto&) { request.schemaVersion = 2; }},
      {"execution request identity is incomplete", [](auto& request, auto&) { request.segmentID = " "; }},
      {"execution request identity is incomplete", [](auto& request, auto&) { request.userID = 0; }},
      {"execution profile is not supported", [](auto& request, auto&) { request.profile = "general"; }},
      {"provider does not support text output", [](auto&, auto& able) { able.textOutput = false; }},
      {"permission posture is not supported", [](auto& request, auto&) { request.permissionPosture = "Ask"; }},
      {"execution resource context is incomplete", [](auto& request, auto&) { request.resourceType = "site"; }},
      {"execution input is required", [](auto& request, auto&) { request.input = "\n"; }},
      {"this assistant can't read the attachment - choose another assistant",
       [](auto& request, auto&) { request.attachments = {{.id = "1", .kind = "image"}}; }},
      {"this assistant can't read a.pdf - paste its text instead",
       [](auto& request, auto&) { request.attachments = {{.id = "1", .kind = "pdf", .name = "a.pdf"}}; }},
      {"this assistant can't read a.docx - paste its text instead",
       [](auto& request, auto& able) {
         able.pdfInput = true;
         request.attachments = {{.id = "1", .kind = "file", .name = "a.docx"}};
       }},
      {"provider does not support tools", [](auto& request, auto&) { request.toolProfileID = "chat:code"; }},
      {"provider does not support resume", [](auto& request, auto&) { request.resumeCursor = "thread"; }},
      {"response format is not supported", [](auto& request, auto&) { request.response.format = "xml"; }},
      {"JSON schema requires json response format", [](auto& request, auto&) { request.response.jsonSchema = {"{}"}; }},
      {"response JSON schema must be an object",
       [](auto& request, auto&) {
         request.response = {"json", {"{"}};
       }},
      {"provider does not support structured output",
       [](auto& request, auto&) {
         request.response = {"json", {R"({"type":"object"})"}};
       }},
  };
  for (const auto& [reason, change] : cases) {
    auto request = wholeRequest();
    RuntimeCapabilities able{.textOutput = true};
    change(request, able);
    EXPECT_EQ(reasonOf(validateRequest(request, able)), reason);
  }
}

TEST(RuntimeProtocol, TurnsModelControlsIntoEffortAndSpeed) {
  const ModelDescriptor model{
      .id = "m1",
      .reasoningEfforts = {"low", "high"},
      .speedTiers = {"fast"},
      .controls = {modelSelectControl("reasoningEffort", "Effort", {"low", "high", "low", "a b"}, "low"),
                   modelSelectControl("mood", "Mood", {"calm"}, "")}};
  const ProviderInstance known{
      .models = {model}, .catalogue = ModelCatalogueStatus{.known = true}, .fullNames = "maker-"};
  ASSERT_EQ(known.models[0].controls[0].options.size(), 2u);

  struct Case {
    std::string modelID, effort, tier;
    std::map<std::string, std::string> controls;
    std::string outcome;  // effort and tier, or why not
  };
  const Case cases[] = {
      {"m1", "", "fast", {{"reasoningEffort", "high"}}, "high fast"},
      {"default", "", "", {}, " "},
      {"maker-m2", "", "", {}, " "},
      {"m2", "", "", {}, "selected model is no longer available; choose a replacement"},
      {"", "low", "", {}, "select a discovered model before setting reasoning effort or speed"},
      {"", "", "", {{"mood", "calm"}}, "select a discovered model before setting model controls"},
      {"m1", "low", "", {{"reasoningEffort", "high"}}, "conflicting reasoning effort selections"},
      {"m1",
       "",
       "",
       {{"reasoningEffort", "max"}},
       R"(model control "reasoningEffort" is not available for this model)"},
      {"m1", "", "", {{"mood", "calm"}}, R"(model control "mood" is not supported by this adapter)"},
      {"m1", "max", "", {}, "selected reasoning effort is not available for this model"},
      {"m1", "", "slow", {}, "selected speed is not available for this model"},
  };
  for (const auto& [modelID, effort, tier, controls, outcome] : cases) {
    ExecutionRequest request;
    request.modelID = modelID;
    request.reasoningEffort = effort;
    request.serviceTier = tier;
    request.controls = controls;
    auto resolved = resolveModelControls(request, known);
    EXPECT_EQ(resolved ? resolved->reasoningEffort + " " + resolved->serviceTier : reasonOf(resolved), outcome);
    EXPECT_NE(resolved ? resolved->modelID : "", "default");
  }

  ExecutionRequest ofNoModel;
  ofNoModel.reasoningEffort = "high";
  EXPECT_TRUE(resolveModelControls(ofNoModel, {.models = {{.id = "default", .reasoningEfforts = {"high"}}}}));
}

EventEnvelope event(std::string kind, EventData data) {
  return {.eventID = "e1",
          .logicalConversationID = "c",
          .segmentID = "s",
          .sequence = 1,
          .occurredAt = Time::at(1, 500),
          .kind = std::move(kind),
          .data = std::move(data)};
}

TEST(RuntimeProtocol, KnowsWhatEachEventNeeds) {
  const std::pair<EventEnvelope, bool> cases[] = {
      {event("message.delta", {.text = " "}), true},
      {event("message.completed", {.text = " "}), false},
      {event("message.completed", {.text = "a", .role = "tool"}), false},
      {event("progress.updated", {.message = "a"}), false},
      {event("tool.failed", {.tool = ToolEvent{.callID = "1"}}), false},
      {event("approval.requested", {.approval = ApprovalEvent{.requestID = "1", .action = "run"}}), true},
      {event("question.requested", {}), false},
      {event("usage.updated", {.usage = UsageEvent{.inputTokens = -1}}), false},
      {event("usage.updated", {.usage = UsageEvent{.cacheSplit = CacheSplit{.readTokens = 2'000'000'000}}}), false},
      {event("made.up", {.text = "a"}), false},
  };
  for (const auto& [one, valid] : cases) EXPECT_EQ(bool(validateEvent(one)), valid) << json::encode(one);
}

TEST(RuntimeProtocol, EventsGoThroughAStreamAndBack) {
  auto sent = event("message.delta", {.text = "a\nb", .role = "assistant"});
  auto frame = canonicalRuntimeFrame(sent);
  EXPECT_EQ(frame,
            "event: runtime\ndata: {\"schemaVersion\":1,\"eventId\":\"e1\",\"logicalConversationId\":\"c\","
            "\"segmentId\":\"s\",\"sequence\":1,\"occurredAt\":\"1970-01-01T00:00:01.0000005Z\","
            "\"kind\":\"message.delta\",\"data\":{\"text\":\"a\\nb\",\"role\":\"assistant\"}}\n\n");
  auto received = parseCanonicalRuntimeFrame(frame);
  ASSERT_TRUE(received);
  EXPECT_EQ(canonicalRuntimeFrame(*received), frame);
  for (auto other : {"data: [DONE]\n\n", "data: {\"status\":\"thinking\"}\n\n", ""}) {
    EXPECT_FALSE(parseCanonicalRuntimeFrame(other));
  }
}

TEST(AdapterRegistry, WaitsForProvidersThatAreStillBeingMade) {
  AdapterRegistry registry;
  Context context;
  need(registry.add(context, std::make_shared<DescribedAdapter>("b")));
  EXPECT_EQ(need(registry.resolve(context, " b ")).instance.id, "b");
  EXPECT_EQ(reasonOf(registry.resolve(context.within(1ms), "a")), "context deadline exceeded");

  auto late = std::make_shared<DescribedAdapter>("a");
  std::jthread maker([&] { need(registry.add(context, late)); });
  EXPECT_EQ(need(registry.resolve(context, "a")).instance.id, "a");  // whoever else is being made
  maker = std::jthread([&] { registry.complete(); });
  auto all = need(registry.instances(context));
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0].id, "a");
  EXPECT_TRUE(registry.resolve(context, "c").error().is(errors::notFound));

  late->instance.id = "another";
  EXPECT_EQ(reasonOf(registry.resolve(context, "a")), "AI runtime provider descriptor is invalid");
  all = need(registry.instances(context));
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0].id + " " + all[0].health.state, "a unavailable");
  EXPECT_TRUE(all[1].ready());
  registry.renew();
  EXPECT_TRUE(registry.adapters().empty());
  EXPECT_FALSE(registry.resolve(context.within(1ms), "a"));
}

TEST(AdapterRegistry, ASlowProviderHoldsUpNobodyElse) {
  AdapterRegistry registry(10ms);
  Context context;
  for (const auto* id : {"a", "b", "c"}) registry.expect({.id = id, .label = id});
  need(registry.add(context, std::make_shared<DescribedAdapter>("b")));
  EXPECT_FALSE(registry.resolve(context.within(1ms), "a"));
  auto all = need(registry.instances(context));
  ASSERT_EQ(all.size(), 3u);
  EXPECT_EQ(all[0].health.state, "updating");
  EXPECT_TRUE(all[0].catalogue->refreshing && all[1].ready());

  registry.complete();  // without those that could not be made
  EXPECT_EQ(need(registry.instances(context)).size(), 1u);
  EXPECT_TRUE(registry.resolve(context, "a").error().is(errors::notFound));
}

TEST(ManagedVersions, CompareByTheirNumbers) {
  const std::tuple<std::string, std::string, int> cases[] = {
      {"1.2", "1.2.0", 0},           {"2.1.224", "2.1.99", 1}, {"1.18.2-beta.3", "1.18.2", 0},
      {"2026.03.11", "v2026.4", -1}, {"", "0.0.1", -1},        {"99999999999999999999.1", "8", 1},
  };
  for (const auto& [left, right, order] : cases) {
    EXPECT_EQ(compareManagedVersion(left, right) <=> 0, order <=> 0) << left << " and " << right;
  }

  const std::tuple<std::string, std::string, bool> tested[] = {
      {"1.18.5", "1.18", false}, {"1.19", "1.18", true}, {"1.18.1", "1.18.0", true}, {"", "1", false}, {"3", "", false},
  };
  for (const auto& [version, maximum, beyond] : tested) {
    EXPECT_EQ(managedBeyondTestedMaximum({.version = version, .testedMaximum = maximum}), beyond) << version;
  }
}

TEST(ManagedVersions, StandInWhatProgramsPrint) {
  const std::pair<std::string, std::string> cases[] = {
      {"agent-cli 0.144.4\n", "0.144.4"},
      {"2.1.224 (The Agent)", "2.1.224"},
      {"agent version v1.2.3,", "1.2.3"},
      {"command not found", ""},
      {"", ""},
  };
  for (const auto& [output, version] : cases) EXPECT_EQ(extractCLIField(output), version);
}

TEST(BuilderTools, TellTheConversationThatTheirAgentWorksFor) {
  const std::tuple<std::string, std::uint64_t, std::string> cases[] = {
      {" site:12:34 ", 0, "34"},   {"site:12:34", 5, "5"}, {"77", 0, "77"},
      {"chat:new", 0, "chat:new"}, {"a:0", 0, "a:0"},
  };
  for (const auto& [conversation, artifact, expected] : cases) {
    ExecutionRequest request{.logicalConversationID = conversation,
                             .artifactRequest = ArtifactGenerationRequest{.conversationID = artifact}};
    EXPECT_EQ(managedBuilderConversationID(request), expected);
  }
}

}  // namespace
}  // namespace pelora::runtime
