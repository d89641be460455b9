#pragma once

#include <string>
#include <string_view>

#include "bridge/cloud.h"
#include "models/models.h"

// A question and its answer, by the service's models or those of this machine, and which of them shall plan a build.
namespace pelora::runtime {

// Whether a user is signed in, who can ask the service's models.
bool cloudAuthReady(const Config& config);

// These return the model's answer to `user` under the instructions in `system`. The errors are for the user.

// May be empty. Fails with errors::signInExpired when that is so.
Result<std::string> cloudComplete(const Context& context, const CloudSession& session, std::string_view system,
                                  std::string_view user);

// Never empty. `onlyJSON`: the model can't write anything else. Only the context limits it, as the model may have to
// answer somebody else first.
Result<std::string> localCompleteModel(const Context& context, models::Models& models, const std::string& model,
                                       std::string_view system, std::string_view user, bool onlyJSON);

// The same by any server that speaks the OpenAI protocol.
Result<std::string> completeLocalOpenAIChat(const Context& context, const models::Endpoint& server,
                                            const std::string& model, std::string_view system, std::string_view user,
                                            bool onlyJSON);

// What models put into a Markdown fence though they were told not to.
std::string_view withoutFence(std::string_view answer);

// The JSON in an answer that also has a fence or sentences around it. An answer that is none, that breaks off, or that
// has several texts from which one would have to choose, only loses its fence.
std::string_view jsonIn(std::string_view answer);

// A server for chats with an installed model, which has to be switched on here.
Result<models::Endpoint> startLocalModel(const Context& context, models::Models& models, const std::string& model);
Result<> localModelsEnabled(const Config& config);

// Whether one can answer: it is installed, and so is the program that runs it.
Result<> localModelAvailable(models::Models& models);

// The planner of a build is "cloud", "codex", "claude", "opencode" or "local", which any other text stands for.
std::string normalizePlanner(std::string_view requested);

// "cloud" in the place of "local" when only that can work.
std::string effectivePlanner(models::Models& models, std::string_view requested);

}  // namespace pelora::runtime
