/*
 * Holds compile-time constants, error kinds and small records, with one namespace for each
 * subject. The constants are inline, so all source files that include the header share one object
 * of each. The durations carry their unit in their type: hours convert to seconds by themselves,
 * while a conversion that could lose precision does not compile. The second agent namespace only
 * re-exports names of the first, so a new constant must be added to its list to be visible in
 * both.
 */
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "base/result.h"

// Settings and records of the service itself. The bridge knows them, but does nothing by them.
namespace pelora::data_model {

using namespace std::chrono_literals;

namespace analytics_contract {
inline constexpr int schemaVersion = 1;
inline constexpr std::string_view unaryOperators[] = {"NOT", "-", "+"};
inline constexpr std::string_view chartPalettes[] = {"teal", "blue", "violet", "amber", "neutral"};
inline constexpr std::string_view tableFormatStyles[] = {"positive", "negative", "warning", "emphasis", "muted"};
inline constexpr std::string_view dashboardDensities[] = {"comfortable", "compact"};
inline constexpr std::string_view dashboardModes[] = {"auto", "light", "dark"};
}  // namespace analytics_contract

namespace dashboard_metric {
inline constexpr int maxSourceRows = 500, maxGroups = 100, maxFilters = 10, maxGroupFields = 2;
}

namespace database {
inline constexpr auto connectTimeout = 2s;
}

namespace code_agent {
inline constexpr ErrorKind connectorNil{"code_agent: connector is nil"};
inline constexpr ErrorKind connectorWrongType{"code_agent: connector is not CodeAgent type"};
inline constexpr ErrorKind connectorMissingEndpoint{"code_agent: connector BaseURL is empty"};
inline constexpr ErrorKind connectorMissingSecret{"code_agent: connector APIKey is empty"};
inline constexpr ErrorKind invalidNeedsInputToken{"code_agent: needs-input token invalid"};

// One auto declaration must deduce one type, so only values in seconds can join this list; the 2h
// and 15min below need declarations of their own.
inline constexpr auto defaultChatTimeout = 300s, defaultWakeTimeout = 180s, defaultStatusTimeout = 15s,
                      defaultOneShotTimeout = 300s, defaultPatchTimeout = 30s, oneShotWakeProbeInterval = 5s;
inline constexpr auto needsInputTokenTTL = 2h;
inline constexpr auto cloudSessionTokenTTL = 15min;
inline constexpr auto wakeTokenCacheTTL = 60s;
inline constexpr auto agentTaskColdStartBudget = 240s, agentTaskFailureConfirmation = 30s, agentTaskCleanupBudget = 75s,
                      agentTaskTerminationWaitBudget = 60s, agentTaskTerminationPoll = 1s;
}  // namespace code_agent

// The very objects of code_agent, so that an error is of the kind that either names.
namespace cloud_agent {
using code_agent::connectorMissingEndpoint;
using code_agent::connectorMissingSecret;
using code_agent::connectorNil;
using code_agent::connectorWrongType;
using code_agent::defaultChatTimeout;
using code_agent::defaultOneShotTimeout;
using code_agent::defaultStatusTimeout;
using code_agent::defaultWakeTimeout;
using code_agent::invalidNeedsInputToken;
using code_agent::needsInputTokenTTL;
}  // namespace cloud_agent

namespace ai_models {
inline constexpr auto fetchTimeout = 15s;
inline constexpr auto cacheTTL = 1h;

// A fresh record has a zero window, zero costs and hasMeta false, so a zero by itself does not
// tell an unset cost from a free one.
struct ProviderModel {
  std::string modelID, name;
  bool vision = false;
  int contextWindow = 0;
  double inputCostPerMTok = 0, outputCostPerMTok = 0;
  bool hasMeta = false;
};
}  // namespace ai_models

namespace ai {
inline constexpr int openAIEmbeddingSmallDimensions = 1536, openAIEmbeddingLargeDimensions = 3072,
                     voyageEmbeddingDimensions = 1024, aiExecutionProfileSchemaVersion = 1, openAIChatMaxTokens = 4096;
inline constexpr auto subscriptionValidationTimeout = 20s;
// A raw string, so that the quotes of the JSON need no escapes.
inline constexpr std::string_view claudeStablePrefixCacheControl = R"({"type":"ephemeral"})";
inline constexpr ErrorKind embeddingUnsupported{"embeddings are not supported by this AI provider"};

// What cached input costs, as a part of the usual price.
struct CacheMultipliers {
  std::string_view provider;
  double read, write;
};
// At a usual price of 2.00, an "anthropic" read comes to 0.20 and a write to 2.50; for "openai" a
// read comes to 0.50 and a write to nothing.
inline constexpr CacheMultipliers providerCacheMultipliers[] = {{"anthropic", 0.1, 1.25}, {"openai", 0.25, 0}};
}  // namespace ai

namespace image_generation {
struct Price {
  std::string_view size;
  int cents;
};
// Whole cents keep sums exact: ten images of 1024x1536 come to 60.
inline constexpr Price perImageCents[] = {{"1024x1024", 4}, {"1024x1536", 6}, {"1536x1024", 6}};
}  // namespace image_generation

}  // namespace pelora::data_model
