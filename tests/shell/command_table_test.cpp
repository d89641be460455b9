#include "shell/pages/command_table.h"

#include <gmock/gmock.h>

#include "fakes/variable.h"
#include "shell/pages/desktop_commands.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

TEST(CommandTable, TellsWhatTheProgramIs) {
  RunningShell running;
  EXPECT_EQ(running.invoke("desktop_shell_info"), R"({"version":"1.0.80","capabilities":["open_diagnostics_folder"]})");
  EXPECT_EQ(running.invoke("desktop_runtime_info"),
            R"({"shellVersion":"1.0.80","protocolMinimum":2,"protocolMaximum":2,"webBundleManifestSchema":2,)"
            R"("nativeCapabilities":["desktop.auth-handoff.v1","desktop.bridge-bootstrap.v1",)"
            R"("desktop.bridge-resource.v1","desktop.local-loop.v1","desktop.open-diagnostics-folder.v1",)"
            R"("desktop.os-notifications.v1","desktop.path-picker.v1","desktop.path-picker.v2",)"
            R"("desktop.pdf-save.v1","desktop.runtime-info.v1","desktop.video-studio.v1","desktop.web-bundle.v2"],)"
            R"("msixInstall":false})");
  EXPECT_EQ(running.invoke("is_msix_install_cmd", R"({"anything":1})"), "false");
}

TEST(CommandTable, KnowsExactNamesOnly) {
  RunningShell running;
  for (std::string name : {"desktop_shell_inf", "Desktop_shell_info", "desktop_shell_info ", ""}) {
    EXPECT_EQ(running.invoke(name), fmt::format("error: Command {} not found", name));
  }
  for (std::string name : {"plugin:dialog|open", "plugin:updater|check", "plugin:window|close", "plugin:"}) {
    EXPECT_EQ(running.invoke(name), fmt::format("error: Command {} not allowed by ACL", name));
  }
}

TEST(CommandTable, ServesTheProgramsOwnPagesAlone) {
  RunningShell running;
  auto key = running.invokeKey();
  EXPECT_EQ(key.size(), 20u);
  EXPECT_NE(key, RunningShell().invokeKey());

  fakes::Variable development("PELORA_DEVELOPMENT", "1");
  const std::string own = "pelora-app://localhost/notes?a#b";
  const struct {
    std::string window, page, key;
    bool admitted;
  } cases[] = {
      {"main", own, key, true},
      {"quick-capture", own, key, true},
      {"main", "http://localhost:3001/any/path", key, true},
      {"other", own, key, false},
      {"", own, key, false},
      // A stranger's frame within the program's page: the page is right, but only the page client has the key.
      {"main", own, "", false},
      {"main", own, key.substr(1) + "x", false},
      {"main", "https://pelora.tovrin.com/", key, false},
      {"main", "http://localhost:30010/", key, false},
      {"main", "https://localhost:3001/", key, false},
      {"main", "pelora-app://localhost.example/", key, false},
      {"main", "", key, false},
  };
  for (const auto& [window, page, key, admitted] : cases) {
    for (std::string command : {"desktop_shell_info", "plugin:app|name", "no_such_command"}) {
      auto head = json::encode(std::map<std::string, std::string>{{"command", command}, {"key", key}});
      auto reply = running.call({window, page, head + "\n{}"});
      bool refused = reply == fmt::format("error: Command {} not allowed by ACL", command);
      EXPECT_EQ(refused, !admitted) << command << " in " << window << " from " << page << ": " << reply;
    }
  }
  EXPECT_EQ(running.call({"main", own, "no JSON"}), "error: Command  not allowed by ACL");
}

TEST(CommandTable, OffersPagesTheirPartOfTheDesktop) {
  platform::ScriptedPlatform scripted;
  PageEvents events(scripted.loop, scripted.windows);
  std::map<std::string, int> groups;
  for (const auto& command : desktopCommands(scripted.platform, {}, events)) {
    ++groups[command.name.substr(0, command.name.find('|'))];
  }
  EXPECT_EQ(groups, (std::map<std::string, int>{{"plugin:app", 7},
                                                {"plugin:event", 4},
                                                {"plugin:image", 5},
                                                {"plugin:menu", 22},
                                                {"plugin:notification", 16},
                                                {"plugin:path", 8},
                                                {"plugin:process", 2},
                                                {"plugin:resources", 1},
                                                {"plugin:shell", 5},
                                                {"plugin:tray", 11},
                                                {"plugin:webview", 4},
                                                {"plugin:window", 26}}));

  RunningShell running([](auto& desktop) { desktop.desktop.place.appData = "/data"; });
  const struct {
    std::string_view command, arguments, answer;
  } cases[] = {
      {"plugin:app|name", "{}", R"("Pelora")"},
      {"plugin:window|title", "{}", R"("Pelora")"},
      {"plugin:window|inner_size", R"({"label":"main"})", R"({"width":1280,"height":800})"},
      {"plugin:window|title", R"({"label":"none"})", R"(error: no window "none")"},
      {"plugin:window|current_monitor", "{}",
       R"({"name":"scripted","position":{"x":0,"y":0},"size":{"width":1920,"height":1080},"scaleFactor":1})"},
      {"plugin:window|monitor_from_point", R"({"x":-1,"y":5})", "null"},
      {"plugin:webview|get_all_webviews", "{}", R"(["main"])"},
      {"plugin:path|join", R"({"paths":["/a","","b/../c"]})", R"("/a/c")"},
      {"plugin:path|resolve", R"({"paths":["/a","/b","c"]})", R"("/b/c")"},
      {"plugin:path|resolve_directory", R"({"directory":"appData","path":"x"})", R"("/data/x")"},
      {"plugin:path|resolve_directory", R"({"directory":"home"})", R"(error: unknown directory "home")"},
      {"plugin:notification|notify", R"({"title":"Done","body":"all"})", "null"},
      {"plugin:shell|open", R"({"path":"https://example.com/"})", "null"},
      {"plugin:shell|open", R"({"path":"/etc/passwd"})", "error: only web, mail and telephone links can be opened"},
      {"plugin:shell|open", R"({"$bytes":"SGk="})",
       "error: invalid args `path` for command `plugin:shell|open`: command plugin:shell|open expected a value for key "
       "path but the IPC call used a bytes payload"},
      {"plugin:shell|execute", R"({"program":"sh"})",
       "error: Command plugin:shell|execute is not offered by this program"},
  };
  running.desktop.record.take();
  for (const auto& [command, arguments, answer] : cases) EXPECT_EQ(running.invoke(command, arguments), answer);
  EXPECT_THAT(running.desktop.record.take(),
              testing::ElementsAre("notify Done: all", "open link https://example.com/"));
}

TEST(CommandTable, TakesEachNameOnce) {
  CommandAccess access;
  Tasks tasks;
  CommandTable commands(access, tasks);
  const PageCommand one{.name = "one", .body = {}}, other{.name = "other", .body = {}};
  EXPECT_TRUE(commands.add({{one}, {other}}));
  EXPECT_EQ(commands.add({{one}}).error().text(), "two commands named one");
}

TEST(CommandTable, LetsPagesEndTheProgram) {
  RunningShell running;
  running.invoke("plugin:process|exit", R"({"code":3})");
  EXPECT_EQ(running.stop(), 3);
}

}  // namespace
}  // namespace pelora::shell
