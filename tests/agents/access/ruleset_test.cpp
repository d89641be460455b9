#include "agents/access/ruleset.h"

#include <gtest/gtest.h>
#include <re2/re2.h>

#include "fakes/folder.h"

namespace pelora::agents {
namespace {

TEST(Ruleset, TakesWhatTheServiceMayWrite) {
  auto ruleset = parseRuleset(R"({"SafetyFloor": [{"tools": [" Bash"], "command": " \\bgit push", "verdict": "Deny "}],
      "postures": {" Auto": [{"network": false, "pathScope": " secrets ", "sizeOver": 1000, "verdict": "ask"}]}})");
  ASSERT_TRUE(ruleset) << ruleset.error().text();
  const auto& floor = ruleset->safetyFloor.at(0);
  EXPECT_EQ(floor.verdict, PermissionVerdict::deny);
  EXPECT_EQ(floor.match.tools.at(0), " Bash");
  EXPECT_TRUE(re2::RE2::PartialMatch("cd x; git push", *floor.match.command));
  EXPECT_EQ(floor.match.network, std::nullopt);
  const auto& rule = ruleset->postures.at(PermissionPosture::automatic).at(0);
  EXPECT_EQ(rule.match.network, false);
  EXPECT_EQ(rule.match.pathScope, PathScope::secrets);
  EXPECT_EQ(rule.match.command, nullptr);
}

ToolInput argument(const char* name, std::string_view text) { return {{name, {json::encode(text)}}}; }

PermissionSignals run(std::string_view command) {
  return deriveSignals("Bash", argument("command", command), "/w/repo");
}

TEST(Ruleset, JudgesCommands) {
  struct Case {
    std::string posture, command, verdict, reason;
  };
  const Case cases[] = {
      {"auto", "npm test", "allow", "Common build"},
      {"yolo", "FOO=1 npm test && rm -rf out", "allow", "Common build"},
      {"auto", "terraform import x y", "ask", "Unrecognised"},
      {"auto", "terraform apply", "ask", "Network"},
      {"auto", "git commit -m x", "allow", "Common build"},
      {"auto", "which node; rm -r dist", "allow", "Common build"},
      {"auto", "arm-none-eabi-objcopy -O ihex a.elf a.hex; iconv -f latin1 a.c | head", "allow", "Common build"},
      {"auto", "arm-none-eabi-objcopy -O binary a.elf /dev/sdb", "ask", "outside"},
      {"auto", "iconv -f latin1 a.c -o ../a.c", "ask", "outside"},
      {"auto", "uniq -f 1 a ../b", "ask", "outside"},
      {"auto", "npm test && curl x", "ask", "Network"},
      {"auto-outward", "terraform import x y", "allow", "Auto-approved"},
      {"auto-accept-edits", "npm test", "ask", "Only edits"},
      // As some agents wrap them.
      {"auto", "/bin/bash -lc 'npm test'", "allow", "Common build"},
      {"auto", R"(/bin/zsh -lc "git push \"origin\"")", "deny", "never pushes"},
      // The floor holds in every posture.
      {"auto-outward", "git push origin main", "deny", "never pushes"},
      {"auto-outward", "cd x; git -C ../y --no-pager push", "deny", "never pushes"},
      {"auto-outward", "git stash push", "allow", "Auto-approved"},
      {"auto", "git rebase develop", "deny", "protected branch"},
      {"auto-outward", "git commit -m 'Teach git push to main'", "allow", "Auto-approved"},
      {"auto-outward", "cat .env", "ask", "credentials"},
      {"auto-outward", "rm -fr ~/cache", "ask", "Destructive"},
      {"auto", "npm test && rm -v -Rf \"/Users/me/Documents\"", "ask", "Destructive"},
      {"auto-outward", "rm -rf build", "allow", "Auto-approved"},
      {"auto-outward", "docker run --rm -f x /y", "allow", "Auto-approved"},
      // What isn't wholly known.
      {"auto-outward", " ", "ask", "Not all"},
  };
  for (const auto& [posture, command, verdict, reason] : cases) {
    auto ruling = evaluate(defaultRuleset(), normalizePosture(posture), run(command));
    EXPECT_EQ(nameOf(ruling.verdict), verdict) << command;
    EXPECT_NE(ruling.reason.find(reason), std::string::npos) << command << ": " << ruling.reason;
  }
}

TEST(Ruleset, JudgesOtherTools) {
  const std::tuple<const char*, const char*, ToolInput, const char*> cases[] = {
      {"ask", "Read", argument("file_path", "src/a.cpp"), "allow"},
      {"ask", "Read", argument("file_path", "/etc/hosts"), "ask"},
      {"ask", "Read", {{"paths", {R"(["a", "/etc/hosts"])"}}}, "ask"},
      {"ask", "Grep", {}, "ask"},
      {"auto", "Read", argument("file_path", "/etc/hosts"), "allow"},
      {"auto-outward", "Read", argument("file_path", "config/secret.yaml"), "ask"},
      {"auto", "edit", argument("filePath", "/w/repo/a.cpp"), "allow"},
      {"auto-outward", "Edit", argument("path", "../other/a.cpp"), "ask"},
      {"auto", "Write", {{"file_path", {"7"}}}, "ask"},
      {"auto-accept-edits", "Edit", argument("file_path", ".git/config"), "ask"},
      {"auto-outward", "Write", {{"paths", {"[]"}}}, "ask"},  // nobody knows which
      {"auto", "WebFetch", argument("url", "https://x"), "ask"},
      {"auto-outward", "WebFetch", argument("url", "https://x"), "allow"},
      {"auto", "mcp__pelora__video_transcribe", {}, "allow"},
      {"auto-outward", "", {}, "ask"},
      // A search reads what lies below its folder.
      {"auto", "Grep", {{"path", {R"("~")"}}, {"glob", {R"("**/id_*")"}}}, "ask"},
      {"auto", "Grep", argument("path", "/"), "ask"},
      {"auto", "Grep", {{"path", {R"("~")"}}, {"glob", {R"("*.cpp")"}}}, "allow"},
      {"auto", "Grep", argument("glob", "*.{cpp,h}"), "allow"},
      {"auto", "Grep", argument("glob", "!**/.env"), "allow"},
      {"auto", "Glob", argument("pattern", "~/.s*/*"), "ask"},
      {"auto", "Glob", argument("pattern", "src/**/*.ts"), "allow"},
      {"ask", "Glob", {{"path", {R"("src")"}}, {"pattern", {R"("../../*")"}}}, "ask"},
      {"auto", "Read", argument("file_path", "/home/me/.codex/auth.json"), "ask"},
      {"auto", "Read", argument("file_path", "/Users/me/Library/Application Support/Pelora/config.json"), "ask"},
  };
  for (const auto& [posture, tool, input, verdict] : cases) {
    auto ruling = evaluate(defaultRuleset(), normalizePosture(posture), deriveSignals(tool, input, "/w/repo"));
    EXPECT_EQ(nameOf(ruling.verdict), verdict) << posture << " " << tool << ": " << ruling.reason;
  }
}

TEST(Ruleset, TellsWhereAPathLeads) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"/w/repo", "/w/repo/", "inside-worktree"},
      {"src//../a", "/w/repo/", "inside-worktree"},
      {"/w/repo2/a", "/w/repo", "outside-worktree"},
      {"/w/repo/../x", "/w/repo", "outside-worktree"},
      {"a", "", "outside-worktree"},
      {"~/a", "/w/repo", "outside-worktree"},
      {R"(C:\Repo\Src\a)", "c:/repo", "inside-worktree"},
      {R"(..\a)", "/w/repo", "outside-worktree"},
      {"/Users/me/Repo/a", "/Users/me/repo", "outside-worktree"},
      {"a/.SSH/config", "/w/repo", "secrets"},
      {"/run/secrets/db_password", "/w/repo", "secrets"},
      {"secrets.prod.yaml", "/w/repo", "secrets"},
      {"envs/prod/terraform.tfstate", "/w/repo", "secrets"},
      {"src/secrets/index.ts", "/w/repo", "inside-worktree"},
      {"tests/test_credentials.py", "/w/repo", "inside-worktree"},
  };
  for (auto [path, worktree, scope] : cases) EXPECT_EQ(nameOf(classifyPath(path, worktree)), scope) << path;
}

TEST(Ruleset, KnowsWhatEditorsWouldDamage) {
  fakes::Folder folder;
  ASSERT_TRUE(files::create(folder.path() / "old.pl", "# M\xFCller\n"));
  ASSERT_TRUE(files::create(folder.path() / "new.pl", "# Müller\n"));
  const std::tuple<const char*, const char*, bool> cases[] = {{"Edit", "old.pl", true},  {"write", "old.pl", true},
                                                              {"Read", "old.pl", false}, {"Delete", "old.pl", false},
                                                              {"Edit", "new.pl", false}, {"Write", "none.pl", false}};
  for (auto [tool, file, damages] : cases) {
    auto signals = deriveSignals(tool, argument("file_path", file), folder.path().string());
    EXPECT_EQ(signals.losesLetters, damages) << tool << " " << file;
  }
}

// An agent's worktree may itself be known by another name.
TEST(Ruleset, ChangesGoWhereLinksLead) {
  fakes::Folder folder;
  const auto &worktree = folder.path() / "work", packages = folder.path() / "packages";
  for (const auto& made : {worktree / "node_modules", packages / "lib"}) fs::create_directories(made);
  fs::create_directory_symlink(packages / "lib", worktree / "node_modules/lib");
  fs::create_directory_symlink(worktree, folder.path() / "name");
  fs::create_symlink("../packages/made.js", worktree / "gone");
  const std::tuple<std::string, PathUse, bool> cases[] = {
      {"node_modules/lib/a.js", PathUse::read, true},
      {"node_modules/lib/a.js", PathUse::write, false},
      {"new/a.js", PathUse::write, true},
      {"gone", PathUse::write, false},
      {".git/config", PathUse::write, false},
      {"lib/.git", PathUse::write, false},
      {".github/a.yml", PathUse::write, true},
  };
  for (const auto& [path, use, isInside] : cases) {
    for (const auto& name : {worktree, folder.path() / "name"}) {
      EXPECT_EQ(liesInside(path, name.string(), use), isInside) << path;
      EXPECT_EQ(liesInside((worktree / path).string(), name.string(), use), isInside) << path;
    }
  }
  auto call =
      deriveSignals("Edit", {{"filePath", {R"("node_modules/lib/a.js")"}}, {"path", {R"("./node_modules/lib/a.js")"}}},
                    worktree.string());
  EXPECT_EQ(call.subject, (packages / "lib/a.js").string()) << "people must see which file they are asked for";

  fs::create_directory_symlink("/usr", worktree / "usr");
  const std::pair<const char*, OutsideChange> commands[] = {
      {"cd usr && rm -rf *", OutsideChange::remove},
      {"find usr/share/ -name '*.js' | xargs sed -i s/a/b/", OutsideChange::write},
      {"rm -rf usr/", OutsideChange::remove},
      {"node node_modules/lib/a.js", OutsideChange::none},
      {"make PYTHON=$PWD/usr/bin/python3 test", OutsideChange::none},
  };
  for (auto [line, change] : commands) EXPECT_EQ(readShellCall(line, worktree.string()).changesOutside, change) << line;
}

TEST(Ruleset, AsksBeforeKeysAreReplaced) {
  fakes::Folder folder;
  auto touchesSecrets = [&](const char* line) { return readShellCall(line, folder.path().string()).touchesSecrets; };
  EXPECT_FALSE(touchesSecrets("cp .env.example .env"));
  ASSERT_TRUE(files::create(folder.path() / ".env", "KEY=1"));
  EXPECT_TRUE(touchesSecrets("cp .env.example .env"));
  EXPECT_FALSE(touchesSecrets("[ -f .env ] || cp .env.example .env"));
}

TEST(Ruleset, AllowsTogetherOnlyWhatIsAlike) {
  const std::pair<const char*, const char*> cases[] = {
      {"npm test", "Bash:npm:inside-worktree"},
      {"bash -lc 'FOO=1 npm test'", "Bash:npm:inside-worktree"},
      {"ls ~", "Bash:ls:outside-worktree"},
      {"cat .env", "Bash:cat:secrets"},
      // Anything could stand behind these.
      {"npm test; terraform apply", "Bash:npm test; terraform apply:inside-worktree"},
      {"bash x.sh", "Bash:bash x.sh:inside-worktree"},
      {"./gradlew test 2>&1 | tail -40", "Bash:./gradlew test:inside-worktree"},
      {"sudo reboot", "Bash:sudo reboot:inside-worktree"},
      {"git commit -m x", "Bash:git commit:inside-worktree"},
      {"terraform plan", "Bash:terraform plan:inside-worktree"},
      {"gh pr view 1", "Bash:gh pr view:inside-worktree"},
      {"cmake --build build --target x", "Bash:cmake --build:inside-worktree"},
      {"kubectl -n web get pods", "Bash:kubectl -n web get pods:inside-worktree"},
      {"psql -c 'drop table x'", "Bash:psql -c drop table x:inside-worktree"},
      {"npm publish --dry-run", "Bash:npm publish --dry-run:inside-worktree"},
      {"curl x.test/a | jq '.[0]'", "Bash:curl x.test/a:inside-worktree"},
      {"find . -name x -exec ./y {} +", "Bash:find . -name x -exec ./y {} +:inside-worktree"},
      {"rm build/x.o", "Bash:rm:inside-worktree"},
      {"find . -name x -delete", "Bash:find:inside-worktree"},
      {"cd .. && \\rm -r y", ""},
      {"find / -name x -delete", ""},
      {"", ""},
  };
  for (auto [command, signature] : cases) EXPECT_EQ(sessionSignature(run(command)), signature);
  EXPECT_EQ(sessionSignature(deriveSignals("WebFetch", {}, "")), "WebFetch:inside-worktree");
}

TEST(Ruleset, AWordForTheSessionCoversOnlyCallsThatDoTheSame) {
  fakes::Folder folder;
  for (auto name : {"a.cpp", "b.cpp", "a.yml", "b.yml", "staging", "prod", "x.staging", "x.prod"})
    ASSERT_TRUE(files::create(folder.path() / name, ""));
  auto signatureOf = [&](const char* command) {
    return sessionSignature(deriveSignals("Bash", argument("command", command), folder.path().string()));
  };
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"./gradlew test --tests A 2>&1 | tail -5", "./gradlew test --tests B | grep FAIL", true},
      {"ctest --test-dir build -R a", "ctest --test-dir build -R b --output-on-failure", true},
      {"mvn -q test -Dtest=A", "mvn -q test -Dtest=B", true},
      {"./gradlew test", "./gradlew installDebug", false},
      {"cmake --build build", "cmake -E rm build", false},
      {"clang-format -i a.cpp", "clang-format -i b.cpp a.cpp", true},
      {"gh pr view 1", "gh pr view 2", true},
      {"ffmpeg -i a.mp4 b.mp4", "ffmpeg -ss 5 -i c.mp4 -an d.mp4", true},
      {"docker logs --tail=5 web", "docker logs --tail=50 web", true},
      {"cd \"$PWD\" && docker start a", "docker start a; echo $?", true},
      // The same program, but for others.
      {"kubectl apply -f a.yml", "kubectl apply -f b.yml", false},
      {"kubectl -n test get pods", "kubectl -n test delete pods", false},
      {"ansible-playbook -i staging a.yml", "ansible-playbook -i prod a.yml", false},
      {"ansible-playbook -i x.staging a.yml", "ansible-playbook -i x.prod a.yml", false},
      {"psql postgres://a/x", "psql postgres://b/x", false},
      {"kill -9 12", "kill -9 13", false},
      {"cd a && docker compose up", "cd b && docker compose up", false},
      {"AWS_PROFILE=dev terraform destroy", "export AWS_PROFILE=prod; terraform destroy", false},
      {"source dev.sh && ./start", "source prod.sh && ./start", false},
      {"bash -e dev.sh", "bash -e prod.sh", false},
      {"cd a && ./start", "cd b && ./start", false},
      {". .venv/bin/activate && pip install a", ". .venv/bin/activate && pip install b", true},
      // It is told to do something else.
      {"mongosh --eval 'db.stats()'", "mongosh --eval 'db.dropDatabase()'", false},
      {"psql app < a.sql", "psql app < b.sql", false},
      {"psql app <<END\nselect 1\nEND", "psql app <<END\ndrop table a\nEND", false},
      {"echo GET a | redis-cli", "echo FLUSHALL | redis-cli", false},
      {"grep old a | xargs kubectl delete pod", "cat a | xargs kubectl delete pod", false},
      {"grep old a | while read p; do kubectl delete $p; done", "cat a | while read p; do kubectl delete $p; done",
       false},
      // Where each change is to be asked for.
      {"ls -la", "ls src | head", true},
      {"ls", "ls > a.txt", false},
      {"ls", "ls; . ./x.sh", false},
      {"git add a && git commit -m x", "git add b && git commit -m y", true},
      {"git add a", "git add a && git reset --hard", false},
  };
  for (auto [allowed, next, isCovered] : cases) {
    EXPECT_EQ(signatureOf(allowed) == signatureOf(next), isCovered) << allowed << " => " << next;
  }

  auto runIn = [](const char* folder) {
    return deriveSignals("Bash", {{"command", {R"("npm ci")"}}, {"cwd", {json::encode(folder)}}}, "/w/repo");
  };
  EXPECT_EQ(sessionSignature(runIn("/w/repo")), sessionSignature(run("npm ci")));
  EXPECT_NE(sessionSignature(runIn("/a"), true), sessionSignature(runIn("/b"), true));

  // Outside its sandbox an agent may run what it has just written.
  auto signatureOutside = [](const char* command) {
    auto signals = run(command);
    signals.leavesSandbox = true;
    return sessionSignature(signals);
  };
  EXPECT_NE(signatureOutside("python3 a.py"), signatureOutside("python3 b.py"));
  EXPECT_EQ(signatureOutside("git commit -m a"), signatureOutside("git commit -m b"));
}

// The service's rules are written for whole lines, and forbid what they have always forbidden.
TEST(Ruleset, TheServicesPatternsSeeTheLineAndEachCommand) {
  auto ruleset = parseRuleset(R"({"safetyFloor": [{"command": "terraform\\s+destroy", "verdict": "deny"},
                                                  {"command": "x; y", "verdict": "deny"}],
                                  "postures": {"auto": [{"command": "^\\s*(?:\\w+=\\S*\\s+)*(?:terraform|make)\\b",
                                                         "verdict": "allow"},
                                                        {"command": "^psql -c \"select", "verdict": "allow"}]}})");
  ASSERT_TRUE(ruleset) << ruleset.error().text();
  const std::pair<const char*, const char*> cases[] = {
      {"echo terraform destroy", "deny"}, {"cd a; terraform 'destroy'", "deny"},         {"x; y", "deny"},
      {"A=1 terraform plan", "allow"},    {"make && terraform plan | tee log", "allow"}, {"make && frob", "ask"},
      {R"(psql -c "select 1")", "allow"},
  };
  for (auto [command, verdict] : cases)
    EXPECT_EQ(nameOf(evaluate(*ruleset, PermissionPosture::automatic, run(command)).verdict), verdict) << command;
}

// Else the user could allow it.
TEST(Ruleset, WhatTheServiceForbidsIsNeverAskedFor) {
  auto ruleset = parseRuleset(R"({
      "safetyFloor": [{"command": "terraform\\s+destroy", "verdict": "deny", "reason": "no"},
                      {"command": "git push", "verdict": "deny", "reason": "no"},
                      {"pathScope": "secrets", "verdict": "allow"}, {"pathScope": "Moon", "verdict": "deny"}],
      "postures": {"auto": [{"command": "drop table|rm -rf /srv", "verdict": "deny"}, {"verdict": "allow"}]}})");
  ASSERT_TRUE(ruleset) << ruleset.error().text();
  const std::pair<const char*, const char*> cases[] = {
      {"terraform destroy", "deny no"},
      {"psql -c 'drop table users'", "deny "},
      {"rm -rf /srv/data", "deny "},
      {"git push", "deny The agent never pushes; promote via a reviewed pull request instead."},
      // What the service allows is still asked about where this program always asks.
      {"cat .env", "ask Touching credentials (.env, ~/.ssh, ~/.aws, tokens) always asks."},
      {"terraform apply", "allow "},
      {"cd ~/app && npm ci", "ask Writing outside the isolated worktree needs your confirmation."},
  };
  for (auto [command, expected] : cases) {
    auto ruling = evaluate(*ruleset, PermissionPosture::automatic, run(command));
    EXPECT_EQ(fmt::format("{} {}", nameOf(ruling.verdict), ruling.reason), expected) << command;
  }
}

TEST(Ruleset, OneFaultRefusesAll) {
  const std::pair<const char*, const char*> cases[] = {
      {"[]", "ruleset JSON: an object expected at position 0"},
      {"null", "ruleset has no postures"},
      {R"({"postures": {"yolo": []}})", "ruleset names unsupported posture \"yolo\""},
      {R"({"postures": {"ask": [], " ASK ": []}})", "ruleset defines posture \"ask\" twice"},
      {R"({"safetyFloor": [{"verdict": "ask"}, {"verdict": "ask"}, {"verdict": "maybe"}]})",
       "safetyFloor: rule 2: invalid verdict \"maybe\""},
      {R"({"postures": {"ask": [{"verdict": "ask", "command": "("}]}})",
       "posture \"ask\": rule 0: bad command regex: missing ): ("},
  };
  for (auto [text, error] : cases) {
    auto ruleset = parseRuleset(text);
    EXPECT_EQ(ruleset ? "" : ruleset.error().text(), error);
  }
}

}  // namespace
}  // namespace pelora::agents
