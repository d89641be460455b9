/*
 * Checks how a project's test and build commands are found, chosen, run and told.
 * detectBuildTestCommands goes by the files of a workspace, pinVerificationCommands fills in what
 * a build record leaves open, and runShellCommand runs a line and returns its success and output.
 * legible, tailLines and summaryOf then make that output fit to be read. The commands run in real
 * shells in temporary folders.
 */
#include "agents/worktrees/project_commands.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"
#include "fakes/variable.h"

namespace pelora::agents {
namespace {

TEST(GateCommands, AreFoundByTheFilesOfTheWorkspace) {
  struct Case {
    std::map<std::string, std::string> files;
    std::string test, build;
  };
  const std::string both = R"({"scripts":{"test":"x","test:go":"x"}})", build = R"({"scripts":{"build":"x"}})";
  // The lock file picks the package manager, but not if it is a folder, as "yarn.lock/x" makes it.
  // A package.json with a script for either command settles both, so go.mod adds no test to it;
  // one that is broken or has no scripts lets the next kind of project have its turn. In a
  // Makefile neither the indented " test:" nor "test.unit:" is a target called test. A virtual
  // environment needs pytest of its own or access to the system's packages.
  const Case cases[] = {
      {{{"package.json", both}, {"yarn.lock", ""}}, "yarn test", ""},
      {{{"package.json", R"({"scripts":{"test:go":"x"}})"}}, "npm run test:go", ""},
      {{{"package.json", R"({"scripts":{"test:go":"x"}})"}, {"pnpm-lock.yaml", ""}}, "pnpm test:go", ""},
      {{{"package.json", build}, {"go.mod", ""}}, "", "npm run build"},
      {{{"package.json", build}, {"yarn.lock/x", ""}}, "", "npm run build"},
      {{{"package.json", "{"}, {"go.mod", ""}}, "go test -p 1 ./...", "go build -p 2 ./..."},
      {{{"package.json", "{}"}, {"Cargo.toml", ""}}, "cargo test", "cargo build"},
      {{{"Makefile", "build: x\n test:\ntest.unit:\n"}, {"setup.py", ""}}, "", "make build"},
      {{{"Makefile", "all:\n"}, {"setup.py", ""}}, "pytest", ""},
      {{{"setup.py", ""}, {".venv/pyvenv.cfg", "include-system-site-packages = true\n"}}, "python3 -m pytest", ""},
      {{{"setup.py", ""}, {".venv/pyvenv.cfg", "include-system-site-packages = false\n"}}, "", ""},
      {{{"setup.py", ""}, {".venv/pyvenv.cfg", ""}, {".venv/bin/pytest", ""}}, "python3 -m pytest", ""},
      {{{"CMakeLists.txt", ""}, {"Makefile", "all:\n"}},
       "ctest --test-dir build/checked --output-on-failure",
       "cmake -S . -B build/checked && cmake --build build/checked -j 2"},
      {{{"pom.xml", ""}, {"mvnw", ""}}, "./mvnw -B test", ""},
      {{{"Shop.sln", ""}}, "dotnet test", "dotnet build"},
      {{{"build.gradle", ""}}, "", ""},  // which isn't installed
      {{}, "", ""}};
  fakes::Folder programs;
  for (const auto* name : {"ctest", "dotnet", "pytest", "python3"})
    fakes::need(files::create(programs.path() / name, "", 0755));
  // Replaces the whole path, so that the result doesn't depend on what the machine has installed.
  fakes::Variable path("PATH", programs.path());
  for (const auto& [contents, test, build] : cases) {
    fakes::Folder folder;
    for (const auto& [name, content] : contents) {
      fakes::need(files::makeFolders((folder.path() / name).parent_path()));
      // Executable, since mvnw and the pytest of the virtual environment are programs.
      fakes::need(files::create(folder.path() / name, content, 0755));
    }
    auto detected = detectBuildTestCommands(folder.path());
    EXPECT_EQ(detected.testCmd, test);
    EXPECT_EQ(detected.buildCmd, build);
  }
}

TEST(GateCommands, ConfigureAsTheProjectOffersIt) {
  fakes::Folder folder;
  // Configuring fails without DATABASE, which only the presets set, so a build that succeeds has
  // used the right one. "windows" doesn't apply here and "base" is hidden, which leaves "for
  // developers", whose name has to be quoted.
  fakes::need(files::create(folder.path() / "CMakeLists.txt",
                            "cmake_minimum_required(VERSION 3.21)\nproject(shop NONE)\nenable_testing()\n"
                            "if(NOT DATABASE)\nmessage(FATAL_ERROR \"Which database?\")\nendif()\n"
                            "add_test(NAME sale COMMAND cmake -E echo sold)\n"));
  fakes::need(files::create(folder.path() / "CMakePresets.json",
                            R"({"version": 3, "configurePresets": [
      {"name": "windows", "condition": {"type": "equals", "lhs": "${hostSystemName}", "rhs": "Windows"}},
      {"name": "base", "hidden": true, "cacheVariables": {"DATABASE": "sqlite"}},
      {"name": "for developers", "inherits": "base", "generator": "Unix Makefiles", "binaryDir": "out"}]})"));
  const auto detected = detectBuildTestCommands(folder.path());
  // The build goes first, since ctest needs the folder that it fills.
  for (const auto& line : {detected.buildCmd, detected.testCmd}) {
    const auto done = runShellCommand(fakes::patience(), folder.path(), line);
    EXPECT_TRUE(done.ok) << line << "\n" << done.output;
  }
  // The preset's own folder isn't touched: the build keeps to the one that the test command names.
  EXPECT_FALSE(fs::exists(folder.path() / "out"));
}

TEST(GateCommands, PreferWhatWasAskedFor) {
  // A blank command counts as none and gives way to the one that was found, while " make check "
  // is kept and trimmed.
  BuildRecord build{.buildCmd = " ", .testCmd = " make check "};
  pinVerificationCommands(build, {"npm test", "npm run build"});
  EXPECT_EQ(build.testCmd, "make check");
  EXPECT_EQ(build.buildCmd, "npm run build");

  build = {.buildCmd = "cmake --workflow --preset all"};
  // The ctest that was found looks into a folder that only the build found with it would fill. As
  // the record has another build, no test is taken over. pytest comes without a build and can be.
  pinVerificationCommands(build, {"ctest --test-dir build/checked", "cmake -B build/checked", true});
  EXPECT_EQ(build.testCmd, "") << "there would be nothing in that folder";
  pinVerificationCommands(build, {"pytest", "", true});
  EXPECT_EQ(build.testCmd, "pytest");
}

TEST(GateCommands, RunInAShellWithWhatTheyNeed) {
  fakes::Folder folder;
  auto patience = fakes::patience();
  auto shell = [&](std::string_view line) { return runShellCommand(patience, folder.path(), line); };
  // Both streams end up in one output in the order they were written, and the exit code 2 makes
  // the run a failure.
  auto failed = shell(" echo a; echo b >&2; pwd; exit 2 ");
  EXPECT_EQ(failed.output, "a\nb\n" + folder.path().string() + "\n");
  EXPECT_FALSE(failed.ok);
  EXPECT_TRUE(shell(" ").ok);
  // A plain POSIX shell needn't know "source", so lines may count on more than that.
  EXPECT_TRUE(shell("source /dev/null").ok);

  fakes::Variable none("CI", "");
  auto told = [&](std::string_view line, bool isTest) {
    return runShellCommand(patience, folder.path(), line, isTest).output;
  };
  // CI is set for tests alone, and a base URL with a port comes only if the line mentions
  // Playwright, in whatever case. The colon is a command that does nothing and just carries the
  // word.
  EXPECT_EQ(told("echo $CI $TEST_BASE_URL", false), "\n");
  EXPECT_EQ(told("echo $CI $TEST_BASE_URL", true), "1\n");
  EXPECT_THAT(told(": PlayWright; echo $CI $TEST_BASE_URL", true),
              testing::MatchesRegex("1 http://localhost:[0-9]+\n"));

  // What a terminal would have overwritten or taken as a colour is gone: "1%" and "50%" each end
  // in a bare carriage return. One before a line feed stays.
  EXPECT_EQ(shell(R"(printf '1%%\r50%%\r\033[32mgr\303\274n\033(B\033[m\r\nend')").output, "grün\r\nend");

  Context stopped;
  stopped.cancel();
  EXPECT_FALSE(runShellCommand(stopped, folder.path(), "sleep 600 & sleep 600").ok);
  // Stopped by its silence of 1 s, long before the sleep is over. What it had printed is kept,
  // with the reason after it.
  auto watching = runShellCommand(patience, folder.path(), "echo Watching; sleep 600", true, 1s);
  EXPECT_FALSE(watching.ok);
  EXPECT_EQ(watching.output, "Watching\n\nEnded, as it had printed nothing for 1s\n");
}

TEST(GateCommands, MayBeSilentForAPartOfTheTimeThatIsLeft) {
  // Half of the time left, but at most 1 h and at least 10 min: 50 min give 25, while 3 min would
  // give 90 s and are raised. A line with srun isn't held to the hour, so 24 h give 12.
  EXPECT_EQ(longestSilenceOf("npm test", 24h), 1h);
  EXPECT_EQ(longestSilenceOf("npm test", 50min), 25min);
  EXPECT_EQ(longestSilenceOf("npm test", 3min), 10min) << "it hasn't failed: the time is up first";
  EXPECT_EQ(longestSilenceOf("srun make check", 24h), 12h);
}

TEST(GateCommands, LeaveNoServersBehind) {
  fakes::Folder folder;
  auto patience = fakes::patience();
  // The server leaves the shell's session, so it has to be found in another way to be ended. Its
  // ID is written to "new" and then renamed, so the waiting loop can't see the file half written.
  auto done = runShellCommand(patience, folder.path(), R"(setsid sh -c 'echo $$ > new; mv new server; exec sleep 600' &
until [ -e server ]; do sleep 0.01; done)");
  EXPECT_TRUE(done.ok);
  // The command line reads as empty once the process has ended, and the file is missing once it
  // has been collected. Either ends the wait.
  auto server = fmt::format("/proc/{}/cmdline", text::trim(fakes::need(files::read(folder.path() / "server"))));
  while (files::read(server).value_or("") != "") ASSERT_TRUE(patience.sleep(1ms));
}

TEST(GateCommands, AreToldByTheirLastLines) {
  // Empty lines at the end don't use up the number asked for.
  EXPECT_EQ(tailLines("a\nb\nc\n\n", 2), "b\nc");
  EXPECT_EQ(tailLines("a\nb\nc\n\n", 5), "a\nb\nc");
  EXPECT_EQ(tailLines("\n\n", 2), "");
  // A line is cut after 1000 characters: the degree sign, the replacement and 998 of the 5000 x.
  // The lines after it stay whole.
  EXPECT_EQ(legible("\xb0\x80" + std::string(5000, 'x') + "\n\nend\n"),
            "°\uFFFD" + std::string(998, 'x') + " [...]\n\nend\n");
  // Each line is decoded by itself, so one text may mix encodings. The last is UTF-8 with a
  // character cut off, whose two bytes become two replacements. The literals are split after \xdf
  // because the "e" would otherwise count as a hex digit.
  EXPECT_EQ(legible("Stra\xdf"
                    "e, \xe9l\xe8ve, gr\xfc\xdf"
                    "e\n"                                 // Latin-1
                    "\xa4\xea\xa4\xf3\xa4\xb4\xa4\xce\n"  // EUC-JP
                    "x \x95\x5c\x8e\xa6\r\n"              // Shift-JIS
                    "関数\xe9\x96"),                      // as git cuts the heads of hunks
            "Straße, élève, grüße\nりんごの\nx 表示\r\n関数\uFFFD\uFFFD");
}

TEST(GateCommands, AreToldByTheirFirstFailureToo) {
  // Thirty lines on either side keep the failure out of the end of the output, so it must be
  // looked for. "Request failed: error 500" comes earlier but is no failure of a test or compiler,
  // and mustn't be picked.
  const std::string passed = text::join(std::vector<std::string>(30, "ok"), "\n");
  for (const std::string failure :
       {"not ok 5 - t4", "    --- FAIL: TestSum (0.00s)", " 3/40 Test #3: sum ...***Failed  0.1 sec",
        "[  FAILED  ] Sum.Adds (0 ms)", "======= FAILURES =======", "   × adds 15ms", "FAILED: sum.o",
        "sum.c:1:10: fatal error: missing.h: No such file or directory", "error[E0308]: mismatched types",
        "a.ts(1,7): error TS2322: Type 'string' is not assignable to type 'number'."}) {
    const auto above = "Request failed: error 500\n" + passed + "\n4 == 5\n" + failure + "\n  4 == 5\n" + passed;
    EXPECT_THAT(summaryOf({above, false}),
                testing::HasSubstr("ok\n\nThe first failure:\nok\nok\nok\n4 == 5\n" + failure + "\n  4 == 5\nok"));
    // A run that succeeded is told whole, and a failure that the last lines show anyway isn't told
    // twice.
    EXPECT_EQ(summaryOf({above, true}), above);
    const auto atEnd = passed + "\n" + failure + "\n  4 == 5";
    EXPECT_EQ(summaryOf({atEnd, false}), atEnd);
  }
  // The line with "error:" comes first, but the later "not ok" is the surer sign of a failed test
  // and wins.
  const auto logged = "error: no answer, trying again\n" + passed + "\nnot ok 5 - t4\n" + passed;
  EXPECT_THAT(summaryOf({logged, false}), testing::HasSubstr("The first failure:\nok\nok\nok\nok\nnot ok 5 - t4\n"));
}

}  // namespace
}  // namespace pelora::agents
