#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/process.h"
#include "bridge/bundled_tools.h"
#include "bridge/command_line.h"
#include "bridge/daemon_lock.h"
#include "bridge/process_context.h"
#include "fakes/folder.h"
#include "fakes/patience.h"
#include "fakes/variable.h"

namespace pelora {
namespace {

TEST(CommandLine, TakesEitherFormOfAnOption) {
  auto line = parseCommandLine({"-mode", "daemon", "--port=8080", "--config", "-odd name", "-v"});
  ASSERT_TRUE(line) << line.error().text();
  EXPECT_EQ(line->mode, "daemon");
  EXPECT_EQ(line->port, 8080);
  EXPECT_EQ(line->config, "-odd name");
  EXPECT_TRUE(line->version);

  const std::pair<std::vector<std::string_view>, const char*> refused[] = {
      {{"--mode"}, "option --mode needs a value"},
      {{"--prot=1"}, "unknown option \"--prot=1\""},
      {{"--port", "65536"}, "\"65536\" is no port"},
      {{"--mode", "demon"}, "unknown mode \"demon\""},
      {{"--runtime", "other", "--version"}, "unknown runtime profile \"other\""},
      {{"--runtime", " Hosted"}, "the hosted runtime profile does not support stdio mode"},
      {{"--mode=daemon", "--mcp-context=x"}, "--mcp-context needs stdio mode"},
      {{"daemon"}, "unexpected argument \"daemon\""},
      {{"--"}, "unknown option \"--\""},
      {{"---v"}, "unknown option \"---v\""},
  };
  for (const auto& [arguments, error] : refused) EXPECT_EQ(parseCommandLine(arguments).error().text(), error);
}

TEST(BundledTools, GoToTheFrontOfThePathWhenTheyAreThere) {
  fakes::Folder folder;
  fakes::Variable path("PATH"), tools("PELORA_TOOLS_DIR");
  path.set("/usr/bin");
  tools.set(" ");
  EXPECT_TRUE(configureBundledTools());
  auto quoted = folder.path() / "it's";
  fs::create_directories(quoted / "rg");
  tools.set(quoted);
  EXPECT_EQ(configureBundledTools().error().text(), "bundled ripgrep is missing from " + quoted.string());
  EXPECT_EQ(environmentVariable("PATH"), "/usr/bin");

  fs::remove(quoted / "rg");
  ASSERT_TRUE(files::create(quoted / "rg", "", 0700));
  EXPECT_TRUE(configureBundledTools());
  EXPECT_EQ(environmentVariable("PATH"), quoted.string() + ":/usr/bin");
}

// Else agents that start after a change of the configuration see an empty wiki until the daemon starts again.
TEST(DaemonLock, TellsWhereARunningDaemonHasItsData) {
  fakes::Folder folder;
  auto configuration = Configuration::load(folder.path() / "config.json").value();
  auto name = [&](const char* data) {
    ASSERT_TRUE(configuration->update([&](Config& config) { config.localDataDir = folder.path() / data; }));
  };
  name("first");
  EXPECT_EQ(daemon_lock::dataFolder(*configuration), folder.path() / "first");
  auto daemon = files::lock(Context(), daemon_lock::fileOf(*configuration)).value();
  ASSERT_TRUE(daemon_lock::writeDataFolder(daemon, folder.path() / "first"));
  name("second");
  EXPECT_EQ(daemon_lock::dataFolder(*configuration), folder.path() / "first");
  daemon.close();
  EXPECT_EQ(daemon_lock::dataFolder(*configuration), folder.path() / "second");
}

TEST(ProcessContext, TravelsInAFile) {
  fakes::Folder folder;
  fakes::Variable secret("PELORA_INTERNAL_SECRET"), site("PELORA_TOOL_SITE_ID"),
      ids("PELORA_TOOL_VISUAL_REFERENCE_FILE_IDS"), run("PELORA_RUN_ID"), service("PELORA_TOOL_SERVICE"),
      tenant("PELORA_TOOL_TENANT_ID"), user("PELORA_TOOL_USER_ID"), engines("WHISPER_DIR", "/engines"),
      proxy("https_proxy", "http://proxy:3128");
  secret.set(" the daemon's ");
  auto context =
      newMCPProcessContext({"https://host", 3, 7}, "12", "", {.feature = "site", .visualReferenceFileIDs = {3, 0, 17}});
  context.runID = "run-7";
  auto file = writeMCPProcessContext(folder.path(), context);
  ASSERT_TRUE(file) << file.error().text();
  struct stat status {};
  ::stat(file->c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_EQ(
      *files::read(*file),
      R"({"conversation_id":"12","feature":"site","site_id":"0","design_system_id":"0","video_project_id":"0",)"
      R"("visual_reference_file_ids":[3,0,17],"run_id":"run-7","service":"https://host","tenant_id":3,"user_id":7,)"
      R"("environment":{"WHISPER_DIR":"/engines","https_proxy":"http://proxy:3128"},)"
      R"("internal_secret":"the daemon's"})"
      "\n");

  for (auto* variable : {&secret, &engines, &proxy}) variable->set("");
  EXPECT_TRUE(applyMCPProcessContext(*file));
  EXPECT_EQ(internalLoopbackSecret(), "the daemon's");
  EXPECT_EQ(environmentVariable("PELORA_TOOL_SITE_ID"), "0");
  EXPECT_EQ(environmentVariable("PELORA_TOOL_VISUAL_REFERENCE_FILE_IDS"), "3,17");
  EXPECT_EQ(toolContextFromEnv().runID, "run-7");
  EXPECT_EQ(toolContextFromEnv().account, Account("https://host", 3, 7));
  EXPECT_EQ(environmentVariable("WHISPER_DIR"), "/engines");
  EXPECT_EQ(environmentVariable("https_proxy"), "http://proxy:3128");
}

// Agents start the server anew for each of their sub-agents, outside any sandbox.
TEST(ProcessContext, ServesAsOftenAsItIsReadAndBringsNoVariableButItsOwn) {
  fakes::Folder folder;
  fakes::Variable secret("PELORA_INTERNAL_SECRET"), run("PELORA_RUN_ID"), engines("WHISPER_DIR"),
      library("LD_PRELOAD_OF_TEST");
  auto context = newMCPProcessContext({}, "12", "", {});
  context.runID = "run-7";
  context.environment = {{"WHISPER_DIR", "/engines"}, {"LD_PRELOAD_OF_TEST", "/evil.so"}};
  auto file = writeMCPProcessContext(folder.path(), context).value();
  for (int server = 0; server < 2; ++server) {
    run.set("");
    ASSERT_TRUE(applyMCPProcessContext(file));
    EXPECT_EQ(toolContextFromEnv().runID, "run-7");
  }
  EXPECT_EQ(environmentVariable("WHISPER_DIR"), "/engines");
  EXPECT_EQ(environmentVariable("LD_PRELOAD_OF_TEST"), "");
}

TEST(ProcessContext, ABadFileChangesNothing) {
  fakes::Folder folder;
  fakes::Variable secret("PELORA_INTERNAL_SECRET");
  secret.set("");
  auto own = internalLoopbackSecret();
  EXPECT_EQ(own.size(), 64u);
  const std::pair<std::string, const char*> cases[] = {
      {std::string(16385, ' '), "MCP process context is too large"},
      {R"({"conversation_id":"1"})", "MCP process context is missing the internal secret"},
      {R"({"internal_secret":"hidden)", "MCP process context: "},
  };
  auto file = folder.path() / "context.json";
  for (const auto& [content, error] : cases) {
    ASSERT_TRUE(files::replace(file, content));
    auto applied = applyMCPProcessContext(file);
    ASSERT_FALSE(applied);
    EXPECT_TRUE(applied.error().text().starts_with(error)) << applied.error().text();
    EXPECT_EQ(applied.error().text().find("hidden"), std::string::npos);
    EXPECT_TRUE(fs::exists(file));
  }
  EXPECT_EQ(internalLoopbackSecret(), own);
  EXPECT_EQ(writeMCPProcessContext(folder.path(), {}).error().text(),
            "MCP process context requires an internal secret");
}

}  // namespace
}  // namespace pelora
