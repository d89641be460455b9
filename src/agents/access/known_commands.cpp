#include "agents/access/known_commands.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// What "find" runs with the names that it finds.
Words runByFind(Words words) {
  static const RE2 before("-exec.*|-ok.*");
  return from(words, before);
}

bool deletes(std::string_view program) {
  constexpr std::string_view deleters[] = {"rm", "rmdir", "unlink", "shred"};
  return text::isOneOf(program, deleters);
}

// For what its first word says.
bool searchesFor(std::string_view program) {
  constexpr std::string_view searches[] = {"grep", "egrep", "fgrep", "rg", "ag", "fd", "sed", "awk", "jq"};
  return text::isOneOf(program, searches);
}

std::vector<ShellWord> mayBePlaces(std::string_view program, Words words) {
  static const RE2 beforeText(R"(-[a-zA-Z]{0,2}[mecp]|--(?:regexp|expression|eval)(=.*)?|eval)"),
      beforeTextOfGit(R"(-[a-zA-Z]{0,2}[mSG]|--(?:message|grep)(=.*)?)"), condition(R"(-\w\w+|[!(])"),
      beforeInput("-(?:i|vf|af|lavfi|filter.*)()"), setting("(?s)(?:--exclude|-D).*");  // all else "ffmpeg" writes
  std::vector<ShellWord> places;
  bool isText = searchesFor(program);  // the first word is what is searched for
  bool hasText = isText || isInterpreter(program);
  const auto* before = program == "git"      ? &beforeTextOfGit
                       : program == "ffmpeg" ? &beforeInput
                       : hasText             ? &beforeText
                                             : nullptr;
  for (const auto& word : words.subspan(1)) {
    if (program == "find" && RE2::FullMatch(word.text, condition)) break;
    std::string value;
    auto end = word.text.find_first_of("=/~$`");
    auto start = end != std::string::npos && word.text[end] == '=' ? end + 1 : 0;  // "--output=file", "of=file"
    if (isText && !isOption(word)) {
      isText = false;
    } else if (before && RE2::FullMatch(word.text, *before, &value)) {
      isText = value.empty();
    } else if (!isOption(word) || (start > 0 && !RE2::FullMatch(word.text, setting))) {
      places.push_back({word.text.substr(start), word.isFixed});
    }
  }
  return places;
}

// Verbs in the names of tasks that others notice, or that take away what they need.
constexpr std::string_view sending = "(?:un)?publish|push|upload|deploy|release|flash|apply|provision|tunnel";
constexpr std::string_view takingAway = "reset|erase|drop|flush|kill|destroy|wipe|fresh|rollback|downgrade";

// Names of tasks: "deploy", "db:reset", "hex.publish" or "uploadArchives", but not "upload.ts".
std::string task(std::string_view verbs) {
  return fmt::format(R"((?:[^-/\s][^/\s]*[:.-])?(?:{})(?:[A-Z:_-][^.\s]*)?)", verbs);
}

// Whether a command is told to do such a task. Packages, tests and kinds of builds may have any name: "npm test deploy"
// and "cargo build --profile release", but not "make test deploy".
bool says(const std::string& command, Words arguments, const RE2& task) {
  static const RE2 takesTasks(R"((?s)(?:\S*/)?(?:make|ninja|just|rake|sbt|turbo|mvnw?|gradlew?) .*)");
  static const RE2 beforeNames(R"((?:\w*t|j)est(?:[:.]\S*)?|\w*(?:spec|unit)|i|\w*install|add|require|view)");
  static const RE2 beforeName(
      "-(?:[cpwFP]|pl)|--(?:bin|config.*|filter|mode|package|preset|profile|project|workspace)");
  bool takesNames = !RE2::FullMatch(command, takesTasks);
  std::string before = command.substr(0, command.find(' '));
  if (before == "git" || (takesNames && RE2::FullMatch(before, beforeNames))) return false;
  for (const auto& [word, isFixed] : arguments) {
    if (takesNames && RE2::FullMatch(word, beforeNames)) return false;
    // ":web:publish" of Gradle, "//web:push" of Bazel
    auto name = word.find_first_of(":/") == 0 ? word.substr(word.rfind(':') + 1) : word;
    if (RE2::FullMatch(name, task) && !RE2::FullMatch(before, beforeName)) return true;
    before = word;
  }
  return false;
}

// Programs for films take addresses in the place of files.
bool streams(const std::string& command) {
  static const RE2 address(R"((?s)ff(?:mpeg|probe) (?:.* )?\w+://.*)");
  return RE2::FullMatch(command, address);
}

}  // namespace

std::string textOf(Words words) {
  std::vector<std::string> texts;
  for (const auto& word : words) texts.push_back(word.text);
  return text::join(texts, " ");
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

Words from(Words words, const RE2& pattern) {
  auto fits = [&](const ShellWord& word) { return RE2::FullMatch(word.text, pattern); };
  return {std::find_if(words.begin(), words.end(), fits), words.end()};
}

bool has(Words words, const RE2& pattern) { return !from(words, pattern).empty(); }

std::string programOf(std::string_view word) {
  auto start = word.rfind('/') + 1;
  auto name = text::lower(word.substr(start));
  bool isForFilms = name == "ffmpeg" || name == "ffprobe";  // which agents start in the folder of this program's tools
  if (isDelicate(name) || isForFilms) return name;
  return std::string(word.substr(0, start).ends_with("bin/") ? word.substr(start) : word);
}

bool deletesMuch(std::string_view program, Words words) {
  static const RE2 all(R"((?s)-\w*[rRf]\w*|--recursive|--force|-delete|.*\{\}.*)");
  return (program == "find" || deletes(program)) && has(words, all);
}

bool changesArguments(Words words) {
  static const RE2 options(R"(--(?:write|fix|in-place|prefix|directory|work-tree)(?:=.*)?|-[iC])");
  return has(words, options);
}

Reading readOf(std::string_view program, Words words) {
  constexpr std::string_view readNames[] = {"ls", "find", "cd", "pushd", "test", "[", "[[", "echo", "printf"};
  if (program == "cp" || searchesFor(program) || !runByFind(words).empty()) return Reading::allBelow;
  return text::isOneOf(program, readNames) ? Reading::names : Reading::files;
}

std::vector<ShellWord> soughtByFind(Words words) { return {words.begin(), runByFind(words).begin()}; }

bool isDelicate(std::string_view program) { return program == "git" || isShell(program) || deletes(program); }

bool isInterpreter(std::string_view program) {
  static const RE2 interpreter(R"(python[\d.]*|node|deno|bun|ruby|perl|php|Rscript|R|julia|octave|gnuplot|\w*awk)");
  return RE2::FullMatch(program, interpreter);
}

BuildTool buildToolOf(std::string_view program) {
  static const RE2 common(
      "npm|pnpm|yarn|npx|node|deno|bunx?|go|make|cargo|rustc|python[0-9.]*|pip[0-9.]*|pytest|jest|vitest|"
      "prettier|tsc|ruff|black|gofmt|[a-z-]*lint|shellcheck");
  static const RE2 others(
      R"(mvn|gradle|sbt|javac?|kotlinc?|cmake|ctest|ninja|meson|bazel(?:isk)?|west|idf\.py|pio|qemu-\S+|)"
      R"((?:\w+-)*(?:cc|c\+\+|gcc|g\+\+|\w*fort(?:ran)?|ar|nm|objcopy|objdump|ranlib|readelf|size|strip)(?:-[\d.]+)?|)"
      R"(clang\S*|uvx?|poetry|pdm|hatch|pipenv|tox|nox|pre-commit|coverage|mypy|pyright|flake8|isort|dotnet|)"
      R"(bundle|ruby|rake|rails|rspec|rubocop|composer|php|phpunit|phpstan|mix|elixir|swift\w*|xcodebuild|zig|dart|)"
      R"(flutter|just|turbo|nx|mpi(?:cc|cxx)|module|ml|\w*tex(?:mk|count)?|biber|gnuplot|Rscript|R|julia|octave|fpm|)"
      R"(prove|cobc|fpc|ant)");
  if (RE2::FullMatch(program, common)) return BuildTool::common;
  return RE2::FullMatch(program, others) ? BuildTool::other : BuildTool::none;
}

bool soundsDelicate(std::string_view file) {
  static const RE2 delicate(
      fmt::format(R"((?i)(?:.*[^a-z])?(?:deploy[^/]*/.*|(?:{}|{}|install)(?:[^a-z/][^/]*)?))", sending, takingAway));
  return RE2::FullMatch(file, delicate);
}

bool hasCode(Words words) {
  static const RE2 beforeCode("-[cepr]|(?:--)?eval");
  return has(words, beforeCode);
}

Places placesOf(std::string_view program, Words words) {
  static const RE2 beforeTarget("-t|--target-directory.*");
  auto places = mayBePlaces(program, words);
  if (program == "ffmpeg") return {mayBePlaces("ffprobe", words), std::move(places)};  // which reads all that it names
  bool isTargetLast = (program == "cp" || program == "ln") && !places.empty() && !has(words, beforeTarget);
  if (!isTargetLast) return {places, places};
  auto target = std::move(places.back());
  places.pop_back();
  return {std::move(places), {std::move(target)}};
}

Effect effectOf(const std::string& command) {
  static const auto readers = text::split(
      "cd pushd popd : true false unset local test [ [[ printf read sleep exit return wait break continue shift "
      "exec xargs source . ps pgrep lsof ss netstat date which type uname whoami hostname id nproc dirname basename "
      "realpath readlink mktemp tr cut paste comm join column nl tac rev less more seq yes stat file du df tree "
      "jq xxd od hexdump iconv strings base64 zcat cmp clear grep egrep fgrep rg ag fd find ls cat head tail wc "
      "pwd echo sort uniq diff sed awk bc ffprobe fold antiword catdoc xls2csv ncdump h5ls squeue sinfo sacct quota",
      " ");
  static const auto readersOfGit = text::split(
      "status diff log show blame grep describe cat-file rev-list rev-parse shortlog reflog merge-base for-each-ref "
      "ls-files ls-tree ls-remote --version branch tag remote config",
      " ");
  static const auto changers = text::split(
      "rm rmdir unlink shred mv cp ln mkdir touch truncate tee chmod chown tar zip unzip gzip gunzip patch yq ffmpeg "
      "unix2dos dos2unix",
      " ");
  static const RE2 reads(
      R"((?s)(?:export|set) (?:[^-]|-[^p]).*|(?:command -[vV]|\w+sum|shellcheck|)"
      R"((?:svn|hg|docker|podman)(?: compose)? (?:annotate|blame|cat|diff|images|info|logs?|ps|status))(?: .*)?)");
  static const RE2 changes(R"((?s)kill (?:-\w+ )?[%$].*|find .* -delete(?: .*)?|)"
                           R"((?:sed|awk) (?:.* )?(?:-[a-zA-Z]*i|--in-place).*|(?:iconv|sort) (?:.* )?(?:-\w*o|--o).*|)"
                           R"((?:uniq|xxd) (?:-\S+ (?:\d+ )?)*[^\s\d-]\S* .*|)"
                           "dotnet publish.*");
  auto words = text::split(command, " ");
  if (streams(command)) return Effect::unknown;
  if (text::isOneOf(words[0], changers) || RE2::FullMatch(command, changes)) return Effect::changes;
  bool isGit = words[0] == "git" && words.size() > 1;
  bool isReader = isGit ? text::isOneOf(words[1], readersOfGit) : text::isOneOf(words[0], readers);
  return isReader || RE2::FullMatch(command, reads) ? Effect::reads : Effect::unknown;
}

bool listsFiles(const std::string& command) {
  static const RE2 lists(R"((?s)(?:find|fd|ls|[ef]?grep|rg|ag|echo|printf|date|seq|npx)(?: .*)?|)"
                         R"(git (?:diff\S*|grep|log|ls-\S+|show|status)(?: .*)?)");
  return RE2::FullMatch(command, lists);
}

// New branches and tags are in nobody's way.
bool changesForAll(const std::string& command, Words arguments) {
  static const RE2 looks(R"((?s)git config (?:--local )?(?:(?:--get\S*|--list|-l|get|list)(?: .*)?|[^-]\S*))");
  static const RE2 git(
      R"((?s)git (?:branch (?:.* )?(?:-\w*[dDmMcCf]\w*|--(?:delete|move|copy|force))|(?:checkout|switch) (?:.* )?-[BC]|)"
      R"(config|gc|prune|maintenance|clean (?:.* )?-\w*[xX]\w*|filter-\w+|update-ref|stash (?:clear|drop)|)"
      R"(tag (?:.* )?(?:-[df]|--delete|--force)|(?:fetch|pull) (?:.* )?\+?[\w./*-]+:\w\S*|)"
      R"(remote (?:add|remove|rm|rename|set-\S+)|)"
      R"((?:lfs|reflog) (?:delete|expire|install|migrate|prune|(?:un)?lock)|)"
      R"(worktree (?:move|remove) (?:.* )?[\w.-]+)(?: .*)?)");
  static const RE2 others(
      R"((?s)\S+ (?:(?:.* )?(?:--(?:location=)?global|(?:i|\w*install|add) (?:.* )?-g)|global|config set [^-]\S*|)"
      R"(env -w|link)(?: .*)?|(?:cmake|meson|ninja|pre-commit|uv tool) (?:.* )?(?:--)?install(?: .*)?)");
  static const RE2 takesAway(task(fmt::format(R"({}|flyway:clean|[a-z]\w*(?:Clean|Drop))", takingAway)));
  if (command.starts_with("git ")) return RE2::FullMatch(command, git) && !RE2::FullMatch(command, looks);
  return RE2::FullMatch(command, others) || says(command, arguments, takesAway);
}

bool reachesOut(const std::string& command, Words arguments) {
  static const RE2 calls(
      R"((?s)(?:curl|wget|nc|ncat|telnet|ssh|scp|sftp|rsync|ftp|git (?:send-email|svn (?:dcommit|branch|tag|set-tree))|)"
      R"((?:python[\d.]*|node|bun|ruby|php) (?:-\S+ )*(?:\S*/)?deploy[\w-]*(?:/\S+|\.\w+)|)"
      // Without more words, these publish the project or let others in.
      R"((?:npx|bunx|\w+ (?:dlx|exec|x)) (?:-\S+ )*(?:vercel|netlify|gh-pages|surge|ngrok|localtunnel)(?:@\S*)?)"
      ")(?: .*)?");
  static const RE2 publishes(task(fmt::format("{}|[a-z]\\w*(?:Publish|Push|Upload|Deploy)", sending)));
  return RE2::FullMatch(command, calls) || streams(command) || says(command, arguments, publishes);
}

bool staysHere(const std::string& command) {
  static const RE2 asks(R"((?s)(?:curl|wget|nc|ffmpeg|ffprobe) .*)");
  return RE2::FullMatch(command, asks) && namesOnlyThisComputer(command);
}

bool namesOnlyThisComputer(std::string text) {
  static const RE2 elsewhere(R"(://| -x|--proxy|--connect-to|--resolve)"),
      local(R"((?:http://|\b)(?:localhost|127\.0\.0\.1|0\.0\.0\.0)\b)");
  return RE2::GlobalReplace(&text, local, "") > 0 && !RE2::PartialMatch(text, elsewhere);
}

}  // namespace pelora::agents
