// How soon the desktop program shows its page, beside a bare window with the same page, and how fast a page
// calls the program. Needs a display.
#include <unistd.h>

#include <cstdlib>

#include "base/process.h"
#include "measure.h"
#include "platform/platform.h"
#include "shell/pages/access.h"
#include "shell/shell.h"
#include "shell/web/app_scheme.h"
#include "shell/window/windows.h"

namespace pelora::bench {

namespace {

// A callback of requestAnimationFrame runs before its frame is painted. The nested one runs a
// frame later, when the first has been drawn.
constexpr auto tellPaint =
    R"(addEventListener('DOMContentLoaded', () => requestAnimationFrame(() => requestAnimationFrame(
  () => webkit.messageHandlers.pelora.postMessage('painted'))));)";

// Each call waits for the answer to the one before, so this is the time of 1,000 round trips: 250
// ms means 0.25 ms a call.
constexpr auto callOften = R"((async () => {
  const start = performance.now();
  for (let i = 0; i < 1000; ++i) await pelora.invoke('desktop_shell_info');
  webkit.messageHandlers.pelora.postMessage(`called ${performance.now() - start}`);
})())";

// Milliseconds since the clock's epoch. The parent passes this to its child, which subtracts it in
// painted(), so both processes must read a clock with the same epoch.
double now() { return std::chrono::duration<double, std::milli>(Clock::now().time_since_epoch()).count(); }

// Listens for the two messages above on their way to the program.
class WatchedPages final : public platform::Pages {
 public:
  WatchedPages(platform::Platform& platform, double startedAt) : platform_(platform), startedAt_(startedAt) {}

  void serveScheme(std::string scheme, std::function<platform::SchemeResponse(const std::string&)> answer) override {
    platform_.pages.serveScheme(std::move(scheme), std::move(answer));
  }
  void setStartScript(std::string script, std::vector<std::string> patterns) override {
    platform_.pages.setStartScript(fmt::format("{}\n{}", script, tellPaint), std::move(patterns));
  }
  void onCall(std::function<void(platform::PageCall, platform::PageReply)> handler) override {
    platform_.pages.onCall([this, handler = std::move(handler)](platform::PageCall call, platform::PageReply reply) {
      // The two messages end here without a reply, and the others go on to the program's handler.
      // The prefix has 7 characters, so "called 312.5" leaves "312.5".
      if (call.message == "painted") return painted();
      if (call.message.starts_with("called ")) return called(call.message.substr(7));
      handler(std::move(call), std::move(reply));
    });
  }
  void onNewWindowLink(std::function<void(std::string)> handler) override {
    platform_.pages.onNewWindowLink(std::move(handler));
  }
  void onDownload(std::function<void(Result<std::string>)> handler) override {
    platform_.pages.onDownload(std::move(handler));
  }
  void bypassProxies(bool bypass) override { platform_.pages.bypassProxies(bypass); }

  // Off for the plain window, whose handler answers with null whatever is called, so timing its
  // calls would say nothing about the program.
  bool callsToo = true;

 private:
  // Prints the first of the two lines that measure() expects, counted from just before the process
  // was started. Without calls, a 0 serves as the second.
  void painted() {
    fmt::print("{}\n", now() - startedAt_);
    if (callsToo) return (void)platform_.windows.runScript("main", callOften);
    called("0");
  }
  void called(const std::string& time) {
    fmt::print("{}\n", time);
    // _Exit does not flush stdio, so without this the lines could be lost in the pipe. Leaving
    // here also spares the run the closing of window and loop.
    std::fflush(stdout);
    std::_Exit(0);
  }

  platform::Platform& platform_;
  const double startedAt_;
};

platform::Platform& start() { return platform::start({"Pelora", "1.0.80", "com.tovrin.pelora.bench", ""}); }

// Only what the backend needs to show the page.
void showPlainly(double startedAt) {
  // The handlers below refer to these locals, which therefore have to outlive the loop's run.
  auto& platform = start();
  WatchedPages pages(platform, startedAt);
  pages.callsToo = false;
  shell::ShellSettings settings;
  shell::PageEvents events(platform.loop, platform.windows);
  Tasks tasks;
  shell::Drafts drafts(platform.desktop.folders());
  shell::WebBundles bundles(platform, settings, drafts, events, tasks);  // it finds the page's files
  pages.serveScheme("pelora-app", [&](const auto& path) { return shell::serveAppScheme(bundles, drafts, path); });
  pages.setStartScript(shell::CommandAccess().clientScript(), shell::CommandAccess::pagePatterns());
  pages.onCall([](platform::PageCall, const platform::PageReply& reply) { reply("null"); });
  platform.loop.run([&] { (void)platform.windows.create(shell::mainWindow()); });
}

void showWhole(double startedAt) {
  auto& platform = start();
  WatchedPages pages(platform, startedAt);
  // The real platform with its pages replaced, so runDesktop does its usual work while the
  // messages pass through WatchedPages.
  platform::Platform watched{platform.loop,    platform.windows, pages,         platform.menus,
                             platform.dialogs, platform.desktop, platform.audio};
  auto settings = shell::builtInSettings();
  settings.updateEndpoint = settings.bundleManifestURL = {};
  settings.startsBridge = false;
  shell::runDesktop(watched, settings, {"bench_desktop"});
}

// Runs this program once more, to the first painted page.
std::vector<double> measure(const char* self, const char* how) {
  auto finished = run(Context().within(60s), {.program = self, .arguments = {how, fmt::format("{}", now())}});
  std::vector<double> times;
  // Trimming drops the last line break, which would otherwise add a third, empty piece. Output of
  // 412.3 and 0 on two lines gives exactly those two numbers.
  for (auto line : text::split(text::trim(finished.output), "\n"))
    times.push_back(std::atof(std::string(line).c_str()));
  // Anything but two numbers, as after a crash or when the 60 seconds run out, ends the benchmark.
  if (times.size() == 2) return times;
  fmt::print(stderr, "the window did not show its page\n");
  std::exit(1);
}

}  // namespace
}  // namespace pelora::bench

int main(int count, char** arguments) {
  using namespace pelora::bench;
  std::string_view how = count == 3 ? arguments[1] : "";
  // A count of 3 means a child started by measure(). Once its page has reported, it leaves through
  // _Exit in called(), not through this return.
  if (how == "plain") return showPlainly(std::atof(arguments[2])), 0;
  if (how == "whole") return showWhole(std::atof(arguments[2])), 0;

  ::setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0);
  std::vector<double> calls;
  // The plain window's second number is a fixed 0, so calls takes the whole program's alone, one
  // from each of the 7 rounds.
  auto measured = alternate([&] { return measure(arguments[0], "plain")[0]; },
                            [&] {
                              auto times = measure(arguments[0], "whole");
                              calls.push_back(times[1]);
                              return times[0];
                            },
                            7);
  report("start to the first painted page", fmt::format("{:.0f} ms", measured.floor),
         fmt::format("{:.0f} ms", measured.reached), "under 1000 ms", measured.reached < 1000);
  // A difference of two medians: 430 ms beside 400 ms leaves 30 ms and meets the goal.
  report("the program's own part of it", "0 ms", fmt::format("{:.0f} ms", measured.reached - measured.floor),
         "under 50 ms", measured.reached - measured.floor < 50);
  report("1,000 calls from a page, one by one", "", fmt::format("{:.0f} ms", median(calls)), "under 1000 ms",
         median(calls) < 1000);
}
