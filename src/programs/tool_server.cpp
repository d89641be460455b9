#include "programs/tool_server.h"

#include <unistd.h>

#include "agents/access/permission_tools.h"
#include "agents/access/ruleset.h"
#include "agents/chat/edit_proposals.h"
#include "base/text.h"
#include "bridge/daemon_calls.h"
#include "bridge/process_context.h"
#include "bridge/stop_signals.h"
#include "chat/cloud_tools.h"
#include "chat/skill_prompts.h"
#include "http/proxies.h"
#include "mcp/stdio_loop.h"
#include "models/models.h"
#include "office/artifacts.h"
#include "office/document_tools.h"
#include "wiki/tools.h"

namespace pelora {

Result<> addTools(Toolbox& toolbox, Bridge& bridge, wiki::Wiki& wiki, chat::Skills& skills, chat::BuilderTools& builder,
                  studio::VideoTools& video, bool takesEdits, bool takesDocuments) {
  // Earlier sources win over later ones.
  TRY(toolbox.add(wiki::tools(wiki, takesEdits)));
  TRY(toolbox.add(agents::tools(bridge)));
  if (takesDocuments) TRY(toolbox.add(office::tools()));
  chat::addSkills(toolbox, skills);
  toolbox.add(chat::cloudTools(bridge));
  builder.addTo(toolbox);
  toolbox.add(video.tools());
  return {};
}

Result<> runToolServer(Bridge& bridge) {
  http::askForProxies([&bridge](const Context& context, const std::string& url) -> Result<std::string> {
    auto told = TRY(askDaemon(bridge, context.within(2s), "/internal/proxy?url=" + http::percentEncode(url)));
    return told.succeeded() ? Result<std::string>(text::trimmed(told.body)) : fail("an older daemon");
  });
  wiki::Wiki wiki(bridge, agents::checkRuleset);
  chat::Skills skills(bridge);
  chat::BuilderTools builder(bridge);
  models::Models models(bridge);
  studio::VideoTools video(bridge, models, skills, wiki);
  Toolbox toolbox(bridge);
  const auto own = toolContextFromEnv();  // documents also reach a user on another device
  TRY(addTools(toolbox, bridge, wiki, skills, builder, video, own.isWatched, own.isWatched || own.isRemote));
  toolbox.afterCall(agents::surfaceEditProposals(bridge));
  toolbox.afterCall(office::surfaceArtifacts(bridge));
  auto keepSkills = [&](const Context& context) {
    skills.takeFromDaemon(context);
    skills.keepUp(context);
  };
  TRY(bridge.tasks().start("skills", keepSkills));
  auto watchCloudTools = [&](const Context& context) { chat::watchCloudTools(toolbox, bridge, context); };
  orLog("cloud tools", bridge.tasks().start("cloud tools", watchCloudTools));
  auto leaving = bridge.context().onCancel([] { leaveAfter(1s); });
  auto output = mcp::claimStandardOutput();
  bridge.logf("stdio MCP server ready - awaiting initialize");
  mcp::serveLines(bridge, toolbox, STDIN_FILENO, std::move(output));
  bridge.logf("stdin closed - exiting");
  return {};
}

}  // namespace pelora
