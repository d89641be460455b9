#include "agents/access/shell_call.h"

#include <gtest/gtest.h>

#include "agents/access/ruleset.h"

namespace pelora::agents {
namespace {

std::string verdictOn(std::string_view command, std::string_view posture) {
  auto signals = deriveSignals("Bash", {{"command", {json::encode(command)}}}, "/w/repo");
  return evaluate(defaultRuleset(), posture, signals).verdict;
}

// What developers and agents write all day must not interrupt anybody.
TEST(ShellCall, EverydayCommandsRunUnasked) {
  const char* commands[] = {
      // Building and testing
      "npm test",
      "npm ci && npm run build",
      "npm run build 2>&1 | tail -20",
      "npm test -- --watch=false 2>/dev/null | grep -E 'fail|pass'",
      "npm run build > /tmp/build.log 2>&1 || tail -50 /tmp/build.log",
      "npm run build; echo \"exit: $?\"",
      "npm test && rm -rf out",
      "npm test & sleep 5; kill %1",
      "FOO=1 npm test",
      "env CI=1 npm test",
      "export CI=1; npm test",
      "timeout 60 npm test",
      "cd app && npm test",
      "/bin/bash -lc 'npm test'",
      "npm pkg get version | tr -d '\"'",
      "pnpm install --frozen-lockfile",
      "yarn lint --fix",
      "npx tsc --noEmit",
      "npx jest src/a.test.ts -t 'adds (two) numbers'",
      "node scripts/gen.js > src/generated.ts",
      "node -e \"console.log(require('./package.json').version)\"",
      "node -p process.version",
      "node -p 'Object.keys(require(\"./package.json\"))'",
      "node -e 'console.log(process.argv[2] || \"none\")'",
      "tsc -p . && node dist/index.js",
      "vitest run --coverage",
      "bun test",
      "deno fmt && deno lint",
      "go build ./... && go vet ./... && go test ./... -run 'TestA|TestB'",
      "go test ./... | tee test.log",
      "golangci-lint run ./...",
      "make -j8 CFLAGS='-O2 -g'",
      "make clean && make all",
      "cargo build --release && cargo test",
      "cargo clippy -- -D warnings",
      "pytest -x -k 'not slow'",
      "python3 -m pytest -q tests/",
      "python -m venv .venv && source .venv/bin/activate && pip install -r requirements.txt",
      "pip install -e '.[dev]'",
      "python3 -c 'import json,sys; print(json.load(sys.stdin)[\"a\"])' < a.json",
      "ruff check . && black --check .",
      "eslint 'src/**/*.{ts,tsx}' --fix",
      // Looking around
      "ls -la src | head -50",
      "ls src/*.ts",
      "ls ~",
      "ls \"$(git rev-parse --show-toplevel)\"",
      "pwd; ls; date",
      "cat README.md",
      "cat /etc/hosts",
      "cat package.json | jq '.scripts'",
      "cat package.json | python3 -m json.tool",
      "cat a.cpp # what's in there",
      "head -n 50 src/main.cpp; tail -n 20 src/main.cpp",
      "wc -l $(git ls-files '*.cpp')",
      "grep -rn TODO src | grep -v test | cut -d: -f1 | sort -u",
      "grep -rnE '(foo|bar)\\(' src/ || true",
      "grep -n 'a;b' file | awk -F: '{print $1}'",
      "awk '/system/ {print $2}' log.txt",
      "rg -n 'class \\w+Manager' -g '*.h'",
      "rg '/api/users' src",
      "fd -e ts | xargs wc -l",
      "find . -name '*.cpp' -not -path './build/*' | xargs wc -l | sort -n | tail -5",
      "find src -type f -name '*.ts' -exec grep -l useState {} \\;",
      "sort a.txt | uniq -c | sort -rn | head",
      "diff <(sort a) <(sort b)",
      "echo $PATH",
      "echo \"$((1 + 2))\"",
      "echo git push",
      // Changing files of the worktree
      "mkdir -p src/{a,b}/c && touch src/a/c/x.ts",
      "cp src/a.ts src/b.ts",
      "cp a.txt /tmp/ && rm /tmp/a.txt",
      "mv old.txt new.txt",
      "echo build >> .gitignore",
      "diff -u a b > changes.patch || true",
      "cat a.txt b.txt > /tmp/out.txt",
      "cat > src/a.txt <<'END'\nhello $(world) \"it's\nEND",
      "cat <<END > src/b.txt\nhello $USER\nEND\nls",
      "python3 - <<'END'\nfrom pathlib import Path\nPath('a').write_text(\"it's (\")\nEND",
      "sed -n '10,20p' src/a.cpp",
      "sed -i 's/foo/bar/g' src/a.ts",
      "sed -i '/foo/d' src/a.ts",
      "sed -i '' -e 's/a/b/' src/a.ts",
      "rg -l foo | xargs sed -i 's/foo/bar/g'",
      "find . -name '*.pyc' -delete",
      "find . -name __pycache__ -exec rm -rf {} +",
      "find . -name '*.o' | xargs rm -f",
      "touch a.sh && chmod +x a.sh",
      // Loops and conditions
      "for f in src/*.ts; do echo \"$f\"; done",
      "ls | while read -r f; do wc -l \"$f\"; done",
      "ls; if [ -f package.json ]; then cat package.json; else echo none; fi",
      "ls; [[ -f a && ! -d b || $x == y* ]] && echo yes",
      // git
      "git status --short && git diff --stat",
      "git diff main...HEAD",
      "git diff --name-only | xargs -n1 basename",
      "git log --oneline main..HEAD | cat",
      "git log --grep='push to master'",
      "git show HEAD:src/a.cpp | head -40",
      "git add -A && git commit -m 'fix main menu'",
      "git add . && git commit -m \"$(cat <<'END'\nDon't push (yet) to main\n\nIt's \"fine\"; really.\nEND\n)\"",
      "git stash; git checkout feature/main-menu; git stash pop",
      "git fetch origin && git merge origin/main",
      "git fetch && git checkout -b feature origin/main",
      "git status; git checkout main -- a.txt",
      "git branch feature/x",
      "git restore --staged .",
      "git -C src --no-pager log -3",
  };
  for (auto command : commands) EXPECT_EQ(verdictOn(command, "auto"), "allow") << command;
}

TEST(ShellCall, NoSpellingGetsPastWhatIsForbidden) {
  const char* commands[] = {
      "ls; git 'push' origin HEAD:refs/heads/second",
      "ls; g\"i\"t pu\\sh",
      "git \\\npush",
      "git $'push'",
      "GIT push",
      "/usr/local/bin/git push",
      "git --work-tree . push",
      "git --git-dir /x/.git -c a.b=c push",
      "git send-pack origin main",
      "A=b env -i C=d git push",
      "timeout -s KILL 5 git push",
      "nohup git push &",
      "sudo -u me git push",
      "npx -y -- git push",
      "npm exec -- git push",
      "echo origin | xargs -n 1 git push",
      "bash -euo pipefail -c 'git push'",
      "env -i sh -c \"true; git push\"",
      "eval 'git p''ush'",
      "trap 'git push' EXIT",
      "ls $(git push)",
      "echo \"`git push`\"",
      "echo \"${X:-$(git push)}\"",
      "A=$(git push) ls",
      "cat <(git push)",
      "cat <<END\n$(git push)\nEND",
      "cat <<'END'\nit's\nEND\ngit push",
      "ls # it's\ngit push",
      "(git push)",
      "((git push); ls)",
      "{ git push; }",
      "time -p { git push; }",
      "function ls { git push; }; ls",
      "set -- a; for x do git push; done",
      "'[[' || git push",
      "ls \"`echo '\"'`\"; git push # '",
      "ls\r#; git push",
      "! git push",
      "f() { git push; }; f",
      "if true; then git push; fi",
      "for i in 1; do git push; done",
      "[[ a && $(git push) ]]",
      "find . -maxdepth 0 -exec git push \\;",
      "git submodule foreach 'git push'",
      "git rebase -x 'git push' HEAD~1",
      "git checkout 'main'",
      "git switch -f master",
      "git checkout -B main origin/main",
      "git reset --hard origin/main",
      "git branch -D main",
      "git update-ref refs/heads/main HEAD",
  };
  for (auto command : commands) EXPECT_EQ(verdictOn(command, "auto-outward"), "deny") << command;
}

TEST(ShellCall, AsksInEveryPosture) {
  const char* commands[] = {
      // It can't be told what runs.
      "git $(echo push)",
      "X=push; git $X",
      "G=git; $G push",
      "$'\\x67it' push",
      "git {push,origin}",
      "git -c alias.p=push p",
      "git config alias.p push && git p",
      "echo push | xargs git",
      "echo Z2l0IHB1c2g= | base64 -d | sh",
      "bash <<< 'git push'",
      "source <(echo git push)",
      "bash <(echo git push)",
      "echo 'git push' | xargs -I{} sh -c '{}'",
      "env -S 'git push'",
      "case a in a) git push;; esac",
      "coproc command { git push; }",
      "$\\\nx git push",
      "eval git push$'x'",
      "ls 'unclosed",
      "[[ a || git push ]]",
      "cat <<'A' | (cat\na\nA\n)\ngit push\nA",
      "python3 -c \"import os; os.system('gi'+'t push')\"",
      "python3 - <<'END'\nimport subprocess\nEND",
      "cat x | python3",
      "awk 'BEGIN{system(\"rm -rf /home/me\")}'",
      // It deletes elsewhere.
      "ls; rm -rf \"$HOME\"",
      "rm --recursive /Users/me",
      "rm -rf ../other",
      "cd .. && rm -rf x",
      "D=~/x; rm -rf $D",
      "find /Users/me -name x | xargs rm -rf",
      "find -L / -delete",
      "git -C ~/other clean -fdx",
      "sudo rm -rf /",
      // It writes elsewhere.
      "echo x >> ~/.bashrc",
      "echo x > /tmp/../root/x",
      "cd ~ && echo x > .profile",
      "ls | tee -a /Users/me/x",
      "cp -t ~/x a",
      "ln -sf a /usr/local/bin/b",
      "mv /Users/me /tmp/x",
      "sed -i s/a/b/ /Users/me/.profile",
      "dd if=/dev/zero of=/dev/sda",
      // It reads keys.
      "cat ~/.s\"s\"h/config",
      "cat ~/.ss?/id*",
      "cat ~/.codex/auth.json",
      "cat ~/Library/Application\\ Support/Pelora/config.json",
      "grep -r KEY ~",
      "find ~ -type f -exec grep KEY {} +",
      "find /Users -name 'id_*' | xargs cat",
      "tar czf x.tgz ~",
  };
  for (auto command : commands) EXPECT_EQ(verdictOn(command, "auto-outward"), "ask") << command;
}

TEST(ShellCall, OneCommonCommandExcusesNoOther) {
  const char* commands[] = {
      "ls; frob",       "ls && terraform apply",  "ls | frob",        "ls & frob",
      "ls\nfrob",       "ls \"$(frob)\"",         "ls; env",          "ls; export -p",
      "ls; sudo ls",    "ls; bash x.sh",          "ls; cu''rl x",     "rm -rf build",
      "cd src",         "git commit -m x",        "ls; docker run x", "node -e 'fetch(\"http://x\")'",
      "xargs frob < a", "find . -exec frob {} +", "ls= frob",         "ls=; frob",
      "ls''x"};
  for (auto command : commands) EXPECT_EQ(verdictOn(command, "auto"), "ask") << command;
}

// Whoever sends such lines must not keep the program busy or bring it down.
TEST(ShellCall, EndsSoonWithLongAndDeepLines) {
  for (std::string_view piece : {"$(", "`", "env ", "((", "\"${a:-", "python3;", "find -exec ", "eval ",
                                 "git submodule foreach ", "*a", "cat <<a\n"}) {
    std::string line = "ls ";
    while (line.size() < 200'000) line += piece;
    EXPECT_NE(verdictOn(line, "auto"), "deny");
  }
}

}  // namespace
}  // namespace pelora::agents
