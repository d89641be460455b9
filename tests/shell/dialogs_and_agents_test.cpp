#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "base/process.h"
#include "fakes/folder.h"
#include "fakes/variable.h"
#include "shell/bridge/agents.h"
#include "shell/pages/pdf.h"
#include "shell/running_shell.h"

namespace pelora::shell {
namespace {

using testing::HasSubstr;

TEST(Pickers, GiveWhatTheUserChose) {
  RunningShell running;
  running.desktop.dialogs.pick({{true, "/a"}, {false, "https://b"}, {true, "/c"}});
  EXPECT_EQ(running.invoke("desktop_pick_paths", R"({"kind":"files"})"), R"(["/a","/c"])");
  running.desktop.dialogs.pick({{true, "/model.gguf"}});
  EXPECT_EQ(running.invoke("desktop_pick_path", R"({"kind":"file","title":"","filterId":"gguf"})"), R"("/model.gguf")");
  running.desktop.dialogs.pick({});
  EXPECT_EQ(running.invoke("pick_workspace_folder_cmd"), "null");
  running.desktop.record.take();
  EXPECT_EQ(running.invoke("desktop_pick_path", R"({"kind":"file","filterId":"GGUF"})"), "error: unknown path filter");
  EXPECT_EQ(running.invoke("desktop_pick_paths", R"({"kind":"Folder"})"),
            "error: path kind must be file, files or folder");
  EXPECT_TRUE(running.desktop.record.take().empty());
}

TEST(PDFSaving, CleansTheSuggestedName) {
  auto repeated = [](std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
  };
  const std::pair<std::string, std::string> cases[] = {
      {"Quarterly report.PDF", "Quarterly report.pdf"},
      {"a/b\\c?.pdf", "c.pdf"},
      {"", "document.pdf"},
      {" ... ", "document.pdf"},
      {"reports/", "document.pdf"},
      {"a\u0085\n\"b", "ab.pdf"},
      {repeated("x", 200), repeated("x", 120) + ".pdf"},
      {"é.pdf.pdf", "é.pdf.pdf"},
      {repeated("文", 100), repeated("文", 83) + ".pdf"},  // 255 bytes are the most
  };
  for (const auto& [suggested, expected] : cases) EXPECT_EQ(pdfDefaultFileName(suggested), expected);
}

TEST(PDFSaving, ReplacesAFileOnlyByAWholeDocument) {
  fakes::Folder folder;
  auto file = folder.path() / "old.Pdf";
  ASSERT_TRUE(files::create(file, "old"));
  RunningShell running;
  auto save = [&](std::string_view bytes) {
    return running.invoke("save_document_pdf_cmd", fmt::format(R"({{"suggestedName":"x","bytes":{}}})", bytes));
  };
  constexpr auto document = "[37,80,68,70,45,49]";
  EXPECT_EQ(save("[37,80,68,70]"), "error: PDF payload is invalid");
  running.desktop.dialogs.pick({});
  EXPECT_EQ(save(document), "false");
  running.desktop.dialogs.pick({{false, "https://x/a.pdf"}});
  EXPECT_EQ(save(document), "error: Could not use the selected PDF path");
  running.desktop.dialogs.pick({{true, folder.path() / "x.txt"}});
  EXPECT_EQ(save(document), "error: The selected file must use the .pdf extension");
  running.desktop.dialogs.pick({{true, folder.path() / "missing" / "x.pdf"}});
  EXPECT_EQ(save(document), "error: Could not save the PDF");
  EXPECT_EQ(*files::read(file), "old");
  running.desktop.dialogs.pick({{true, file}});
  EXPECT_EQ(save(document), "true");
  EXPECT_EQ(*files::read(file), "%PDF-1");
}

TEST(PDFSaving, LeavesItToTheUserWhoMayRead) {
  fakes::Folder folder;
  auto secret = folder.path() / "secret.pdf", fresh = folder.path() / fmt::format("{:x>251}.pdf", "");
  ASSERT_TRUE(files::create(secret, "old", 0600));
  auto former = ::umask(027);
  RunningShell running;
  for (const auto& file : {secret, fresh}) {
    running.desktop.dialogs.pick({{true, file}});
    running.invoke("save_document_pdf_cmd", R"({"suggestedName":"x","bytes":[37,80,68,70,45]})");
  }
  ::umask(former);
  EXPECT_EQ(fs::status(secret).permissions(), fs::perms(0600));
  EXPECT_EQ(fs::status(fresh).permissions(), fs::perms(0640));
}

// An agent program that notes how it is called.
class Agents : public testing::Test {
 protected:
  Agents() {
    install("[ \"$1\" = --version ] && exit 0; [ \"$2\" = remove ] && exit 1; printf ' added '; echo server >&2");
  }

  void install(const std::string& script) {
    auto text = fmt::format("#!/bin/sh\necho \"$*\" >> \"{}/calls\"\n{}\n", folder.path().string(), script);
    ASSERT_TRUE(files::replace(folder.path() / "claude", text, 0700));
  }
  std::string calls() {
    auto text = files::read(folder.path() / "calls").value_or("");
    (void)files::remove(folder.path() / "calls");
    return text;
  }

  fakes::Folder folder;
  const fakes::Variable home{"HOME", folder.path()}, shell{"SHELL", "/bin/bash"},
      path{"PATH", folder.path().string() + ":/usr/bin:/bin"};
  RunningShell running;
};

TEST_F(Agents, AreLookedForOnceInAWhile) {
  const std::string found = R"({"claude_on_path":true,"wsl_available":false,"wsl_claude_on_path":false})";
  for (auto arguments : {"{}", R"({"forceRefresh":null})"})
    EXPECT_EQ(running.invoke("claude_detect", arguments), found);
  EXPECT_EQ(calls(), "--version\n");
  install("exit 1");
  EXPECT_THAT(running.invoke("claude_detect", R"({"forceRefresh":true})"), HasSubstr(R"("claude_on_path":false)"));
  EXPECT_THAT(running.invoke("codex_detect"), HasSubstr(R"("codex_on_path":false)"));
}

// A session's search path is as old as the session.
TEST_F(Agents, AreFoundWhereTheyWereInstalledSinceTheLogin) {
  const fakes::Variable menus("PATH", "/nowhere");
  ASSERT_TRUE(files::makeFolders(folder.path() / ".local/bin"));
  fs::rename(folder.path() / "claude", folder.path() / ".local/bin/claude");
  EXPECT_THAT(running.invoke("claude_detect"), HasSubstr(R"("claude_on_path":true)"));
}

TEST_F(Agents, AreStartedAsInATerminal) {
  install("[ $1 = --version ] || echo $CLAUDE_CONFIG_DIR");
  ASSERT_TRUE(files::makeFolders(folder.path() / "tools"));
  fs::rename(folder.path() / "claude", folder.path() / "tools/claude");
  ASSERT_TRUE(files::create(folder.path() / ".bash_profile", "export PATH=~/tools:$PATH CLAUDE_CONFIG_DIR=/settings"));
  EXPECT_EQ(running.invoke("claude_wire_up", R"({"target":"host","bridgePath":"/x"})"), R"("/settings")");
  EXPECT_EQ(environmentVariable("CLAUDE_CONFIG_DIR"), "") << "which the bridge would get, too";
}

TEST_F(Agents, GetTheNodeThatTheyWereInstalledWith) {
  const auto installed = folder.path() / ".nvm/versions/node/v22/bin";
  ASSERT_TRUE(files::makeFolders(installed));
  ASSERT_TRUE(files::create(installed / "codex", "#!/usr/bin/env node\n", 0700));
  ASSERT_TRUE(files::create(installed / "node", "#!/bin/sh\n", 0700));
  ASSERT_TRUE(files::create(folder.path() / "node", "#!/bin/sh\nexit 1\n", 0700));
  ASSERT_TRUE(files::create(folder.path() / ".bash_profile", "PATH=~:$PATH"));
  EXPECT_THAT(running.invoke("codex_detect"), HasSubstr(R"("codex_on_path":true)"));
}

TEST_F(Agents, AreFoundAgainWhileAnEarlierLookHangs) {
  auto go = (folder.path() / "go").string();
  install(fmt::format("until [ -e \"{}\" ]; do sleep 0.01; done; exit 1", go));
  auto detect = [&](const char* arguments) {
    return std::async(std::launch::async, [=, this] { return running.invoke("claude_detect", arguments); });
  };
  auto hanging = detect("{}");
  while (!fs::exists(folder.path() / "calls")) std::this_thread::yield();
  install("exit 0");
  auto again = detect(R"({"forceRefresh":true})");
  EXPECT_EQ(again.wait_for(10s), std::future_status::ready);
  ASSERT_TRUE(files::create(go, ""));
  EXPECT_THAT(again.get(), HasSubstr(R"("claude_on_path":true)"));
}

TEST_F(Agents, LearnOfTheBridge) {
  EXPECT_EQ(running.invoke("claude_wire_up", R"({"target":"host","bridgePath":"/opt/a b/pelora-bridge"})"),
            R"("added server")");
  EXPECT_EQ(calls(),
            "--version\nmcp remove --scope local pelora\nmcp remove --scope user pelora\n"
            "mcp add --scope user pelora -- /opt/a b/pelora-bridge --mode stdio\n");
  install("[ \"$2\" != add ] || exit 3");
  const std::pair<const char*, const char*> failures[] = {
      {R"({"target":"host","bridgePath":"/x"})", "error: claude mcp add failed (exit code Some(3))"},
      {R"({"target":"Host","bridgePath":"/x"})", "error: unknown target: Host"},
      {R"({"target":"Host","bridgePath":" "})", "error: bridge_path is empty"},
  };
  for (auto [arguments, error] : failures) {
    EXPECT_THAT(running.invoke("claude_wire_up", arguments), testing::StartsWith(error));
  }
  EXPECT_THAT(running.invoke("codex_wire_up", R"({"target":"host","bridgePath":"/x"})"),
              HasSubstr("standalone Codex CLI"));
}

}  // namespace
}  // namespace pelora::shell
