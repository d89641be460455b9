#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "bridge/account.h"
#include "bridge/bridge.h"

// Copies the wiki, and what the service has configured for it.
namespace pelora::wiki {

// Whether permission rules of the service may replace those in use.
using RulesetCheck = std::function<Result<>(std::string_view body)>;

// Each returns how many it has copied. On any failure the last good state stays.
Result<std::int64_t> syncDocuments(Bridge& bridge, const Context& context);
Result<std::int64_t> syncSpaces(Bridge& bridge, const Context& context);

// These give the version that is in use afterwards.
Result<std::int64_t> syncSystemPrompt(Bridge& bridge, const Context& context);
Result<std::int64_t> syncPermissionRuleset(Bridge& bridge, const Context& context, const RulesetCheck& check);
Result<std::int64_t> syncCLITools(Bridge& bridge, const Context& context);

// What the service has configured for an account, as received; empty while nothing is known.
Result<std::string> systemPromptOf(Database& database, const Context& context, const Account& account);
Result<std::string> permissionRulesetOf(Database& database, const Context& context, const Account& account);
Result<std::string> commandLineToolsOf(Database& database, const Context& context, const Account& account);

}  // namespace pelora::wiki
