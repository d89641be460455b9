/*
 * Runs real shell scripts to check how child processes are started, fed, heard and ended. run does
 * it all in one call and returns both outputs with the exit status; Child::start leaves the steps
 * to the test, which writes, resizes, waits or ends while handlers receive the output. Since
 * handlers run beside the test, events and queues tell it how far a script has come, and
 * patience() bounds the waiting.
 */
#include "base/process.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <thread>

#include "base/queue.h"
#include "base/tasks.h"
#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/patience.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora {
namespace {

Command shell(std::string script) { return {"sh", {"-c", std::move(script)}}; }

using fakes::patience;

// Whether it ends. It may still wait for somebody to take note of that.
bool isGone(std::string_view process) {
  // In this file the state follows the name in parentheses, and Z is a process that has ended but
  // has not been waited for. Without a file it is gone altogether.
  auto status = files::read(fmt::format("/proc/{}/stat", text::trim(process)));
  return !status || status->find(") Z ") != status->npos;
}

bool ends(std::string_view process) {
  // Looks again after each millisecond, until sleep reports that the context has ended.
  for (auto limit = patience(); !isGone(process);) {
    if (!limit.sleep(1ms)) return false;
  }
  return true;
}

TEST(Process, RunsWithInputFolderAndEnvironment) {
  fakes::Folder folder;
  auto command = shell("cat; pwd; echo $GREETING >&2; exit 3");
  command.folder = folder.path();
  command.environment = Environment::ofThisProcess();
  command.environment->set("GREETING", "hello");
  auto finished = run(Context(), command, "in");
  EXPECT_EQ(finished.output, "in" + folder.path().string() + "\n");
  EXPECT_EQ(finished.errorOutput, "hello\n");
  EXPECT_EQ(finished.succeeded().error().text(), "exit status 3");

  // With one stream for both outputs the order of a, b and c is certain; two pipes would lose it.
  command.oneOutput = true;
  command.arguments[1] = "echo a; echo b >&2; echo c";
  EXPECT_EQ(run(Context(), command).output, "a\nb\nc\n");
  command.folder /= "missing";
  EXPECT_THAT(run(Context(), command).succeeded().error().text(), HasSubstr("missing: no such folder"));
  EXPECT_EQ(run(Context(), {"no-such-program"}).succeeded().error().text(),
            "no-such-program: executable file not found");
}

TEST(Process, InheritsNoDescriptorAndNoTerminal) {
  // pipe() sets no close-on-exec flag, so both ends would show up in the child's listing if the
  // start did not see to them.
  int leaking[2];
  ASSERT_EQ(::pipe(leaking), 0);
  EXPECT_EQ(run(Context(), {"ls", {"/proc/self/fd"}}).output, "0\n1\n2\n3\n");  // 3: the listing itself
  EXPECT_TRUE(run(Context(), shell("test $(cut -d ' ' -f 6 /proc/$$/stat) = $$")).succeeded());  // the session's leader
  ::close(leaking[0]);
  ::close(leaking[1]);
}

TEST(Process, IsEndedAtItsTimeLimitAndKeepsWhatItWrote) {
  Context limit;
  std::string helper;
  // The helper's number arrives after the trap is set and "begun" is written, so cancelling at
  // this point can't come too early for either.
  auto hear = [&](const Context&, std::string_view bytes) {
    helper += bytes;
    limit.cancel(Error("time is up", errors::timedOut));  // however long a busy machine takes until here
  };
  // The signal interrupts the shell's wait and runs the trap, hence "tidy" in the output. The
  // sleeping helper has to go as well.
  auto finished = run(limit, shell("trap 'echo tidy' TERM; echo begun; sleep 1000 & echo $! >&2; wait"), {},
                      {.output = {}, .errorOutput = hear});
  EXPECT_TRUE(finished.succeeded().error().is(errors::timedOut));
  EXPECT_EQ(finished.output, "begun\ntidy\n");
  EXPECT_TRUE(ends(helper));
}

TEST(Process, LetsItsHelpersTidyUpAtItsTimeLimit) {
  // $PPID keeps its value in a subshell, so it names whoever started the shell, and the loop ends
  // when that process is gone.
  constexpr auto helper = "trap 'sleep 0.5; echo tidy; exit' TERM; echo begun; while kill -0 $PPID; do :; done";
  Event begun;
  std::string output;
  auto hear = [&](const Context&, std::string_view bytes) {
    output += bytes;
    begun.set();
  };
  auto child = Child::start(shell(fmt::format("({}) & exec sleep 1000", helper)), {.output = hear, .errorOutput = {}});
  ASSERT_TRUE(child && begun.await(patience()));
  (*child)->end(30s);
  // The shell became sleep by exec and dies at once, while its helper needs half a second more.
  // "tidy" is here only if end waited for the helper and its output.
  EXPECT_EQ(output, "begun\ntidy\n");
}

TEST(Process, LeavesItsHelpersAloneOnceItHasEnded) {
  auto finished = run(patience(), shell("sleep 1000 & echo $!"));  // which holds both outputs
  EXPECT_TRUE(finished.succeeded());
  auto helper = text::toNumber<pid_t>(text::trim(finished.output)).value();
  // Succeeds only if the helper still exists, and cleans it up.
  EXPECT_EQ(::kill(helper, SIGKILL), 0);
  // One that never stops writing doesn't keep anybody listening.
  EXPECT_TRUE(run(patience(), shell("yes & exec true")).succeeded());
}

TEST(Process, EndsWithAProcessThatLeavesAtOnce) {
  auto running = Child::start(shell("sleep 1000 & wait"), {}), ended = Child::start(shell("exit 3"), {});
  ASSERT_TRUE(running && ended);
  EXPECT_EQ((*ended)->wait(patience())->text(), "exit status 3");
  // Leaves no time to tidy up: the process that still runs dies of SIGKILL.
  endAllChildren();
  EXPECT_EQ((*running)->wait(patience())->text(), "signal: killed");
}

TEST(Process, AHandlerThatWaitsHoldsUpNeitherTheOtherNorTheEnd) {
  // A queue with room for nothing keeps the output handler waiting in push, yet "b" must arrive
  // through the other handler.
  Queue<std::string> full(0), errors(10);
  auto child =
      Child::start(shell("echo a; echo b >&2; read line"),
                   {.output = byLine([&](const Context& context, std::string_view) { (void)full.push(context, {}); }),
                    .errorOutput = byLine([&](std::string_view line) { errors.offer(std::string(line)); })});
  ASSERT_TRUE(child);
  EXPECT_EQ(errors.pop(patience()), "b");
  (*child)->closeInput();
  // At the end of its input, read fails with 1, which becomes the script's exit status. The
  // process can be waited for although its handler still hangs; drain, which waits for the
  // handler, gives up after 1 ms.
  EXPECT_EQ((*child)->wait(patience())->text(), "exit status 1");
  EXPECT_FALSE((*child)->drain(Context().within(1ms)));
}

TEST(Process, HandsOutWholeLines) {
  std::vector<std::string> lines;
  auto split = byLine([&](std::string_view line) { lines.emplace_back(line); }, 4);
  // With a limit of 4, "on" and "e\r\n" make "one" without its \r, and the lone \n an empty line.
  // "123456" and "12345" are too long and dropped whole, while "1234" just fits. The empty piece
  // at the end says that nothing more comes, which hands out "last" without a line end.
  for (auto piece : {"on", "e\r\n\n12345", "6\n1234\n123", "45", "\nla", "st", ""}) split(Context(), piece);
  EXPECT_THAT(lines, ElementsAre("one", "", "1234", "last"));
}

TEST(Process, WritesOfSeveralThreadsDontMix) {
  Event begun;
  auto child = Child::start(shell("head -c 1; exec sleep 1000"),
                            {.output = [&](const Context&, std::string_view) { begun.set(); }, .errorOutput = {}});
  ASSERT_TRUE(child);
  // A megabyte is more than a pipe holds by default, and the child reads little of it before it
  // turns into sleep, so this write gets stuck halfway.
  std::string tooMuch(1 << 20, 'x');
  Context first;
  std::thread writing([&] { EXPECT_EQ((*child)->write(first, tooMuch).error().text(), "stopped"); });
  EXPECT_TRUE(begun.await(patience()));
  // The first byte has come back, so the other write is under way. Even an empty text has to wait
  // its turn.
  EXPECT_FALSE((*child)->write(Context().within(1ms), ""));
  first.cancel(Error("stopped"));
  writing.join();
  // The program can't tell half a text from a whole one.
  EXPECT_EQ((*child)->write(patience(), "third").error().text(), "input is closed");
}

TEST(Process, StartsOrSaysThatThereIsNoDescriptorLeft) {
  rlimit former;
  ::getrlimit(RLIMIT_NOFILE, &former);
  // dup takes the lowest free number, which is the first that a start would get. A limit of just
  // that number allows no further descriptor.
  int next = ::dup(0);
  ::close(next);
  int failures = 0;
  // Allows one descriptor more in each round until a start succeeds, so that the shortage strikes
  // at one step after another. If each failed start kept a descriptor, the additional one would be
  // used up and the loop would not end.
  for (rlim_t more = 0;; ++more) {
    rlimit few{rlim_t(next) + more, former.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    auto finished = run(patience(), {"true"});
    ::setrlimit(RLIMIT_NOFILE, &former);
    // Judged after the usual limit is back, so that the checks can open files themselves.
    if (finished.succeeded()) break;
    ++failures;
    ASSERT_THAT(finished.succeeded().error().text(), HasSubstr("too many open files"));
  }
  EXPECT_GT(failures, 3);
  EXPECT_LT(failures, 12);
}

TEST(Process, StartsWhatHasJustBeenWritten) {
  fakes::Folder folder;
  const auto program = folder.path() / "program";
  Tasks others;  // a program that starts still holds what was open here, for a moment
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(others.start("others", [](const Context& context) {
      while (!context.ended()) run(patience(), {"true"});
    }));
  }
  for (int i = 0; i < 30; ++i) {
    // Linux refuses to run a file that somebody holds open for writing, as a child forked
    // meanwhile may do until its own exec.
    ASSERT_TRUE(files::replace(program, "#!/bin/sh\n", 0755));
    auto finished = run(patience(), {program}).succeeded();
    ASSERT_TRUE(finished) << i << ": " << finished.error().text();
  }
}

TEST(Process, HasATerminalWhereAskedFor) {
  Queue<std::string> lines(100);
  // stty prints rows before columns. The read between the two calls holds the script until the
  // resize is done.
  auto command = shell("stty size; read answer; stty size; echo \"$answer\" >&2; exec sleep 1000 </dev/tty");
  command.terminal = {.columns = 120, .rows = 30};
  auto child =
      Child::start(command, {.output = byLine([&](std::string_view line) { lines.offer(std::string(line)); })});
  ASSERT_TRUE(child);
  EXPECT_EQ(lines.pop(patience()), "30 120");
  (*child)->resize({.columns = 100, .rows = 40});
  ASSERT_TRUE((*child)->write(patience(), "typed\n"));
  EXPECT_EQ(lines.pop(patience()), "typed");  // as a terminal repeats what is typed
  EXPECT_EQ(lines.pop(patience()), "40 100");
  EXPECT_EQ(lines.pop(patience()), "typed");
  // The terminal turns this byte, Ctrl-C, into SIGINT for the foreground process, which by now is
  // sleep.
  ASSERT_TRUE((*child)->write(patience(), "\x03"));
  EXPECT_EQ((*child)->wait(patience())->text(), "signal: interrupt");
  EXPECT_TRUE((*child)->drain(patience()));
}

TEST(Process, TakesItsJobsAlongWithItsTerminal) {
  Queue<std::string> lines(3);
  // A shell that forgets about its jobs, one of which leaves something behind and ends.
  auto command = shell("set -m; sleep 1000 & echo $!; sh -c 'sleep 1000 & echo $!'; echo; read never");
  // With set -m a job gets a process group of its own, so ending the shell's group alone would
  // miss it.
  command.terminal.emplace();
  auto child =
      Child::start(command, {.output = byLine([&](std::string_view line) { lines.offer(std::string(line)); })});
  auto job = lines.pop(patience()), left = lines.pop(patience());
  // The empty line follows once the inner sh has ended, so the second sleep has lost its parent by
  // now.
  lines.pop(patience());
  child->reset();
  EXPECT_TRUE(ends(job.value()));
  // What an ended job left behind is not taken along, so the test has to kill it.
  EXPECT_FALSE(isGone(left.value()));
  ::kill(std::stoi(left.value()), SIGKILL);
}

}  // namespace
}  // namespace pelora
