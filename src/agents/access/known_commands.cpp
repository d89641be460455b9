#include "agents/access/known_commands.h"

#include <fmt/format.h>
#include <fnmatch.h>
#include <re2/re2.h>

#include <algorithm>
#include <ranges>

#include "base/text.h"

namespace pelora::agents {

namespace {

using re2::RE2;

// Behind these stands a place, whatever the program, and not any word: "make -C $DIR".
constexpr auto beforePlace = "-C|--prefix|--directory|--git-dir|--work-tree|--write";

// The first line that fits a command counts, so exceptions come first. "npm|yarn ... add|install -g" stands for one of
// these programs, any words, one of these, and the option anywhere; `isOneOf` compares them.
constexpr KnownCommand knownCommands[] = {
    // Looking around
    {"find -delete", looks | deletes, {.text = "-??*"}},  // "-name '*.o'", but "-L folder"
    {"find -exec*|-ok*", looks | readsAll},
    {"find", looks},
    {"ls|cd|pushd|popd|echo|printf|date|seq|test|[|[[|((|stat|du|df|tree", looks},
    {"grep|egrep|fgrep|rg|ag|fd", looks | readsAll | searches, {.text = "-e|-m|-g|-t|-A|-B|-C|--regexp|--glob"}},
    {"cat|head|tail|less|more|wc|nl|tac|rev|cut|paste|tr|join|comm|column|fold|diff|cmp|file|*sum|od|hexdump", reads},
    {"strings|base64|zcat|bc|yes|antiword|catdoc|xls2csv|ncdump|h5ls|shellcheck", reads},
    {"pwd|dirname|basename|realpath|readlink|mktemp|which|type|uname|whoami|hostname|id|nproc|clear", reads},
    {"ps|pgrep|lsof|ss|netstat|squeue|sinfo|sacct|quota", reads},
    {"svn|hg|docker|podman annotate|blame|cat|diff|images|info|log|logs|ps|status", reads},
    {"docker|podman compose images|logs|ps", reads},

    // The shell's own, and what runs others
    {"true|false|:|read|local|unset|shift|break|continue|return|exit|wait|sleep", reads},
    {"source|.", reads | runsScript},
    {"sh|bash|zsh|dash|ksh|fish", anything | runsScript, {.input = "-o|-O"}},
    {"export|declare -p", anything},  // shows what the variables hold, as they do alone
    {"export|set|declare ... *", reads},
    {"command -v|-V", reads},
    {"kill %*|$*", changes},  // what the line has started
    {"exec|xargs", reads | runsCommand},
    {"valgrind", reads | runsCommand, {.output = "--*-file"}},
    {"env|timeout|nice|nohup|stdbuf|setsid|mpirun|xvfb-run", anything | runsCommand},

    // Changing files
    {"rm|rmdir|unlink|shred", deletes},
    {"mv|mkdir|touch|truncate|tee|chmod|chown|zip|gzip|gunzip|yq|unix2dos|dos2unix", changes},
    {"cp|ln", readsAll | changesLast, {.output = "-t|--target-directory"}},
    {"unzip", reads | changesHere, {.output = "-d"}},
    {"tar|patch", changes | changesHere, {.input = "-i|--input", .output = "-C|--directory|-d"}},
    {"sed|*awk -i|--in-place*", changes | searches, {.text = "-e|--expression"}},
    {"perl -p|-0*p* -e|-0*e", changes | searches | runsCode, {.text = "-e"}},
    {"sed|jq", reads | searches, {.text = "-e|--expression"}},
    {"*awk", reads | searches | runsCode, {.text = "-F|-v"}},
    {"sort|iconv", reads, {.output = "-o|--output"}},
    {"uniq|xxd * *", reads | changesLast},
    {"uniq|xxd", reads},

    // Documents, films and databases
    {"ffmpeg|ffprobe ... *://*", changes | asksServer, {.input = "-i|-vf|-af|-lavfi|-filter*"}},
    {"ffmpeg", changes, {.input = "-i|-vf|-af|-lavfi|-filter*"}},
    {"pandoc|convert|magick|identify|mediainfo|exiftool ... http*://*", changes | asksServer},
    {"pandoc", reads, {.output = "-o|--output|--extract-media|--log"}},
    {"soffice|libreoffice --convert-to", reads | changesHere, {.text = "--convert-to", .output = "--outdir"}},
    {"pdftotext", reads | changesLast},
    {"mediainfo", reads, {.output = "--LogFile"}},
    {"exiftool -*=*|-*<*|-TagsFromFile|-tagsFromFile|-*_original|-w*|-[o]", changes},
    {"exiftool|ffprobe|identify|soxi", reads},
    {"magick mogrify", changes},
    {"convert|magick", reads | changesLast, {.output = "-write"}},
    {"mogrify|sox", changes},
    {"sqlite3", changes | runsCode},

    // git, but for what the rules forbid
    {"git branch -d|-D|-m|-M|-c|-C|-f|--delete|--move|--copy|--force", changesForAll},
    {"git checkout|switch -B|-C", changesForAll},
    {"git clean -x|-X", changesForAll},
    {"git config --get*|--list|-l", reads},
    {"git config get|list", reads},
    {"git config * *", changesForAll},
    {"git config --global|--system|--unset*|--remove-section|--edit|-e", changesForAll},
    {"git fetch|pull * ... *:*", changesForAll},
    {"git gc|prune|maintenance|filter-*|update-ref", changesForAll},
    {"git lfs|reflog delete|expire|install|migrate|prune|lock|unlock", changesForAll},
    {"git remote add|remove|rm|rename|set-*", changesForAll},
    {"git stash clear|drop", changesForAll},
    {"git tag -d|-f|--delete|--force", changesForAll},
    {"git worktree move|remove", changesForAll},
    {"git send-email", reachesOut},
    {"git svn dcommit|branch|tag|set-tree", reachesOut},
    {"git grep", looks | reads | searches, {.text = "-e|-m"}},
    {"git diff*|log|show|status|ls-files|ls-tree", looks | reads, {.text = "-S|-G|--grep"}},
    {"git branch|tag|remote|config|blame|describe|reflog|shortlog|cat-file|ls-remote", reads, {.text = "-m|--message"}},
    {"git rev-list|rev-parse|merge-base|for-each-ref", reads},
    {"git", anything, {.text = "-m|--message"}},

    // Reaching out, and changing what is there for all
    {"curl|wget|nc", anything | asksServer},
    {"ncat|telnet|ssh|scp|sftp|rsync|ftp", anything | reachesOut},
    {"npx np", reachesOut},
    {"npm|pnpm|bun|deno|dotnet ... i|*install|add -g|--global|--location=global", changesForAll},
    {"npm|pnpm|yarn|bun link", changesForAll},
    {"yarn|composer global", changesForAll},
    {"bundle config --local", buildsByTask},
    {"npm|pnpm|yarn|pip|pip3*|bundle config set", changesForAll},
    {"go env -w", changesForAll},
    {"cmake --install", changesForAll},
    {"cmake|ninja|meson|pre-commit ... install", changesForAll},
    {"uv tool install", changesForAll},

    // Building, testing and checking
    {"dotnet publish", changes},
    {"npx|bunx", builds | looks},
    {"go run", builds | runsScript},
    {"npm|pnpm|yarn|go|make|cargo|rustc|pip|pip3*|pytest|jest|vitest|prettier|tsc|ruff|black|*fmt|*lint", builds},
    {"python|python[0-9]*", builds | runsScript | runsCode, {.text = "-c|-m", .input = "-W|-X"}},
    {"node|ts-node|vite-node|tsx|deno|bun",
     builds | runsScript | runsCode,
     {.text = "-e|-p|--eval|--print|eval", .input = "-r|--require|--import|--loader"}},
    {"ruby|php|Rscript|R|julia|octave|gnuplot", buildsByTask | runsScript | runsCode, {.text = "-e|-r|--eval"}},
    {"perl", anything | runsScript | runsCode, {.text = "-e"}},
    {"uv|poetry|pdm|hatch|pipenv run", buildsByTask | runsScript, {.input = "--with|--group|--extra|--python|-p"}},
    {"uv|uvx|poetry|pdm|hatch|pipenv|tox|nox|pre-commit|coverage|mypy|pyright|flake8|isort", buildsByTask},
    {"mvn|gradle|sbt|java|javac|kotlin|kotlinc|ant|cmake|ctest|ninja|meson|bazel*|just|turbo|nx|prove", buildsByTask},
    {"cc|c++|*gcc*|*g++*|clang*|*fort|*fortran*|mpicc|mpicxx|fpm|fpc|cobc|zig|swift*|xcodebuild", buildsByTask},
    {"ar|nm|size|*-ar|*-nm|*-size|*objcopy|*objdump|*ranlib|*readelf|*strip|west|idf.py|pio|qemu-*", buildsByTask},
    {"dotnet|bundle|rake|rails|rspec|rubocop|composer|phpunit|phpstan|mix|elixir|dart|flutter", buildsByTask},
    {"*tex|*texmk|texcount|biber|module|ml|hugo|mkdocs", buildsByTask},
    {"nix develop|shell|build *:*", reachesOut},  // what others offer
    {"nix develop|shell -c|--command", anything | runsCommand, {.text = "-c|--command"}},
    {"nix develop|shell|build|flake|fmt", buildsByTask},
    {"*", anything},
};

bool isNamed(std::string_view word, std::string_view name) {
  bool isLetter = name.size() == 2 && name[0] == '-' && std::isalpha(name[1]) && word.starts_with('-');
  if (isLetter) {
    auto end = std::find_if_not(word.begin() + 1, word.end(), [](unsigned char c) { return std::isalpha(c); });
    bool hasNumber = end != word.end() && std::isdigit(*end);  // "-A3"
    return !hasNumber && end - word.begin() <= 5 && std::find(word.begin(), end, name[1]) != end;
  }
  if (name.find_first_of("*[") == name.npos) return name == word;
  return ::fnmatch(std::string(name).c_str(), std::string(word).c_str(), 0) == 0;
}

bool fits(const KnownCommand& command, std::string_view program, Words arguments) {
  if (!isOneOf(program, command.words.substr(0, command.words.find(' ')))) return false;
  auto parts = text::split(command.words, " ");
  auto isDetail = [&](const ShellWord& word) {  // or the number that belongs to one
    bool isNumber = &word != arguments.data() && isOption(*(&word - 1)) && text::toNumber<int>(word.text);
    return isOption(word) || isNumber;
  };
  auto next = arguments.begin();
  for (std::size_t i = 1; i < parts.size(); ++i) {
    auto isMeant = [&](const ShellWord& word) { return isOneOf(word.text, parts[i]); };
    if (parts[i].starts_with('-')) {
      if (std::ranges::none_of(arguments, isMeant)) return false;
    } else if (parts[i] != "...") {
      next = parts[i - 1] == "..." ? std::find_if(next, arguments.end(), isMeant)
                                   : std::find_if_not(next, arguments.end(), isDetail);
      if (next == arguments.end() || !isMeant(*next++)) return false;
    }
  }
  return true;
}

// Verbs in the names of tasks and scripts that others notice, or that take away what they need.
constexpr auto sending =
    "(?:un)?publish|push|upload|deploy|release|flash|apply|provision|(?:local)?tunnel|vercel|netlify|gh-pages|surge|"
    "ngrok";
constexpr auto takingAway = "reset|erase|drop|flush|kill|destroy|wipe|fresh|rollback|downgrade";

// Names of tasks: "deploy", "db:reset", "hex.publish" or "uploadArchives", but not "upload.ts".
std::string task(std::string_view verbs) {
  return fmt::format(R"((?:[^-/\s][^/\s]*[:.-])?(?:{})(?:[A-Z:_-][^.\s]*|@\S*)?)", verbs);
}

}  // namespace

std::string textOf(Words words) {
  return fmt::format("{}", fmt::join(std::views::transform(words, &ShellWord::text), " "));
}

bool isOption(const ShellWord& word) { return word.text.size() > 1 && word.text.starts_with('-'); }

bool isOneOf(std::string_view word, std::string_view names) {
  auto end = names.find('|');
  return isNamed(word, names.substr(0, end)) || (end != names.npos && isOneOf(word, names.substr(end + 1)));
}

Words from(Words words, std::string_view names) {
  return {std::ranges::find_if(words, [&](const ShellWord& word) { return isOneOf(word.text, names); }), words.end()};
}

bool has(Words words, std::string_view names) { return !from(words, names).empty(); }

const KnownCommand& commandOf(std::string_view program, Words arguments) {
  if (program.find('/') != program.npos) program = "";  // whatever its name, it's another one
  return *std::ranges::find_if(knownCommands, [&](auto& command) { return fits(command, program, arguments); });
}

// Packages, tests and kinds of builds may have any name: "npm test deploy" and "cargo build --profile release", but not
// "make test deploy".
unsigned deedsByName(std::string_view program, Words arguments) {
  static const RE2 beforeName(
      "-(?:[cpwFP]|pl)|--(?:bin|config.*|filter|mode|package|preset|profile|project|workspace)");
  constexpr auto beforeNames =
      "test|test[:.]*|jest|vitest|pytest|unittest|nextest|ctest|*spec|*unit|i|*install|add|require|view";
  static const RE2 publishes(task(fmt::format("{}|[a-z]\\w*(?:Publish|Push|Upload|Deploy)", sending)));
  static const RE2 takesAway(task(fmt::format(R"({}|flyway:clean|[a-z]\w*(?:Clean|Drop))", takingAway)));
  bool takesTasks = isOneOf(program, "make|ninja|just|rake|sbt|turbo|*mvn|*mvnw|*gradle|*gradlew");
  unsigned deeds = 0;
  auto before = program;
  for (const auto& [word, isFixed] : arguments) {
    if (!takesTasks && (isOneOf(before, beforeNames) || isOneOf(word, beforeNames))) break;
    // ":web:publish" of Gradle, "//web:push" of Bazel
    auto name = word.find_first_of(":/") == 0 ? word.substr(word.rfind(':') + 1) : word;
    bool isTask = !RE2::FullMatch(before, beforeName);
    if (isTask && RE2::FullMatch(name, publishes)) deeds |= reachesOut;
    if (isTask && RE2::FullMatch(name, takesAway)) deeds |= changesForAll;
    before = word;
  }
  return deeds;
}

// Sources are mostly named after what they are about: "release_notes.py", "upload.ts".
bool soundsDelicate(const std::filesystem::path& script) {
  static const RE2 program(
      fmt::format(R"((?i)(?:.*[^a-z])?(?:deploy[^/]*/.*|(?:{}|{}|install)(?:[^a-z/][^/]*)?))", sending, takingAway));
  static const RE2 source(R"((?i)(?:.*/)?(?:deploy|(?:publish|provision|destroy)[^a-z]).*)");
  bool isSource = !isOneOf(script.extension().string(), "|.sh");
  auto name = (script.parent_path().filename() / script.filename()).string();
  return RE2::FullMatch(name, isSource ? source : program);
}

std::string programOf(std::string_view word) {
  auto start = word.rfind('/') + 1;
  auto name = text::lower(word.substr(start));
  bool isForFilms = name == "ffmpeg" || name == "ffprobe";  // which agents start in the folder of this program's tools
  if (isDelicate(name) || isForFilms) return name;
  return std::string(word.substr(0, start).ends_with("bin/") ? word.substr(start) : word);
}

bool isDelicate(std::string_view program) {
  return program == "git" || isShell(program) || commandOf(program).does(deletes);
}

Places placesOf(Words words, const KnownCommand& command) {
  Places places;
  const auto& options = command.options;
  bool isText = command.does(searches), isElsewhere = false;
  for (auto word = words.begin() + 1; word != words.end(); ++word) {
    if (isOneOf(word->text, "-exec*|-ok*")) break;  // the words of another command
    auto end = std::min(word->text.find_first_of("=/~$`"), word->text.size());
    auto option = isOption(*word) ? word->text.substr(0, end) : std::prev(word)->text;
    auto value = word->text.substr(end);  // "--output=file", "of=file", "-o/tmp/file"
    bool isOutput = isOneOf(option, options.output), isInput = isOneOf(option, options.input);
    bool hasValue = value.starts_with('=') || (isOption(*word) && isOutput && !value.empty());
    if (isOption(*word) && (!hasValue || isOneOf(word->text, "--exclude*|-D*"))) continue;
    if (isOneOf(option, options.text)) {
      if (isOneOf(option, "-e|--regexp|--expression")) isText = false;  // what else would come first
      continue;
    }
    if (!isOption(*word) && std::exchange(isText, false)) continue;
    ShellWord place{hasValue ? value.substr(value.starts_with('=')) : word->text, word->isFixed};
    if (isOneOf(option, beforePlace)) place.text += '/';
    if (isOutput || (!isInput && (command.deeds & (changes | anything)))) places.written.push_back(place);
    if (!isOutput) places.read.push_back(std::move(place));
    isElsewhere = isElsewhere || isOutput;
  }
  if (isElsewhere) return places;
  if (command.does(changesHere)) places.written.push_back({"$PWD"});
  if (command.does(changesLast) && !places.read.empty()) {
    places.written.push_back(std::move(places.read.back()));
    places.read.pop_back();
  }
  return places;
}

Words subjectOf(Words arguments, const KnownCommand& command) {
  std::size_t i = 0;
  auto isDetail = [&] {
    bool isInput = i > 0 && isOneOf(arguments[i - 1].text, command.options.input);
    return isInput || isOption(arguments[i]) || arguments[i].text == "run";
  };
  while (i < arguments.size() && isDetail()) ++i;
  return arguments.subspan(i);
}

bool hasCode(Words arguments, const KnownCommand& command) {
  auto subject = subjectOf(arguments, command);
  auto end = arguments.size() - subject.size() + !subject.empty();  // with "eval", as in "deno eval"
  return command.does(runsCode) && has(arguments.first(end), command.options.text);
}

bool namesOnlyThisComputer(std::string text) {
  static const RE2 elsewhere(R"(://| -x|--proxy|--connect-to|--resolve)"),
      local(R"((?:http://|\b)(?:localhost|127\.0\.0\.1|0\.0\.0\.0)\b)");
  return RE2::GlobalReplace(&text, local, "") > 0 && !RE2::PartialMatch(text, elsewhere);
}

}  // namespace pelora::agents
