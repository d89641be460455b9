/*
 * Runs the real GTK program with the tests beside it: main gives the platform's loop the main
 * thread, and GoogleTest runs on a second one, which ends the loop with SIGTERM. Pages are served
 * by answer and post messages, which take records and replies to; the handlers set in prepare pass
 * other events to queues that the tests read. A later start that finds a first instance hands over
 * its arguments and ends at once.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <iostream>

#include "fakes/folder.h"
#include "http/proxies.h"
#include "platform/gtk/program.h"

namespace pelora::platform {
namespace {

// Gathers the results of many features in one message, joined by commas in a fixed order. The
// frame gets the 404 answer, and its "started" shows whether the start script ran there too.
constexpr char startPage[] = R"(<iframe src="/frame"></iframe><script>
  const call = text => webkit.messageHandlers.pelora.postMessage(text);
  onload = async () => {
    localStorage.setItem('key', 'stored');
    const answer = await fetch('/a%20b?query');
    call('page ' + [isSecureContext, window.started, frames[0].started, localStorage.getItem('key'),
                    Notification.permission, await Notification.requestPermission(), await call('echo'),
                    await call('fail').catch(error => error.message),
                    answer.status, answer.headers.get('x-kind'), await answer.text()].join());
  };
</script>)";

// As after a click long ago.
constexpr char linkPage[] = R"(<script>open('https://example.com/fetched')</script>)";

constexpr char hurriedPage[] = R"(<script>
  fetch('/slow');
  webkit.messageHandlers.pelora.postMessage('asked');
</script>)";

// Cancelling dragover is how a page consents to a drop; without it, ondrop would not come. Each
// "over" tells the test that the page was asked.
constexpr char dropPage[] = R"(<body style="height: 100vh"><script>
  const call = text => webkit.messageHandlers.pelora.postMessage(text);
  ondragover = event => {
    if (event.dataTransfer.types.includes('Files')) event.preventDefault();
    call('over');
  };
  ondrop = async event => {
    event.preventDefault();
    const [file] = event.dataTransfer.files;
    call('dropped ' + file.name + ' ' + await file.text());
  };
  onpaste = ({clipboardData: {files}}) => call('pasted ' + [...files].map(file => file.type));
  onload = () => call('ready');
</script>)";

constexpr char keyPage[] = R"(<script>
  onkeydown = event => webkit.messageHandlers.pelora.postMessage('key ' + event.key);
</script>)";

// The loop keeps the page's thread busy for 100 ms per key, so that further keys pile up behind
// it. A timer would let them through.
constexpr char slowKeyPage[] = R"(<script>
  const call = text => webkit.messageHandlers.pelora.postMessage(text);
  onkeydown = event => {
    for (const end = performance.now() + 100; performance.now() < end;);
    call('key ' + event.key);
    if (event.key === 'Escape') close();
  };
  onload = () => call('ready');
</script>)";

// The page is slow to object, too: 200 ms pass before it asks to be kept.
constexpr char unsavedPage[] = R"(<script>
  onkeydown = event => webkit.messageHandlers.pelora.postMessage('key ' + event.key);
  onbeforeunload = event => {
    for (const end = performance.now() + 200; performance.now() < end;);
    event.preventDefault();
  };
</script>)";

constexpr char filmPage[] = R"(<script>
  const tell = () => webkit.messageHandlers.pelora.postMessage('height ' + innerHeight);
  onkeydown = event => {
    if (event.key === 'f') document.fullscreenElement ? document.exitFullscreen() : document.body.requestFullscreen();
  };
  onresize = tell;
  onload = tell;
</script>)";

SchemeResponse answer(const std::string& path) {
  std::vector<std::pair<std::string, std::string>> html{{"content-type", "text/html"}};
  if (path == "/") return {200, html, startPage};
  if (path == "/link") return {200, html, linkPage};
  if (path == "/hurried") return {200, html, hurriedPage};
  if (path == "/drop") return {200, html, dropPage};
  if (path == "/keys") return {200, html, keyPage};
  if (path == "/slow-keys") return {200, html, slowKeyPage};
  if (path == "/film") return {200, html, filmPage};
  if (path == "/unsaved") return {200, html, unsavedPage};
  // Holds the request for up to 60 s and then goes on to the 404 below.
  if (path == "/slow") (void)program().slowPage.sleep(60s);
  // An unknown path comes back as the body, which shows a page the form in which its address
  // arrived here.
  return {404, {{"content-type", "text/plain"}, {"x-kind", "none"}}, path};
}

// Set by main before any handler is installed; program() doesn't check it.
Program* running = nullptr;

struct PatienceForEach : testing::EmptyTestEventListener {
  // Every test gets a fresh limit, so a slow one doesn't use up the time of the next.
  void OnTestStart(const testing::TestInfo&) override { limit = fakes::patience(); }
};

void take(PageCall call, PageReply reply) {
  program().calls.offer(call);
  // "fail" makes the page's promise reject with "refused"; any other message is echoed.
  if (call.message == "fail") return reply(fail("refused"));
  reply(call.message);
}

void prepare(Platform& platform) {
  platform.pages.serveScheme("pelora-app", &answer);
  // Appends instead of assigning, so a script that ran twice in a page would show as "yesyes".
  platform.pages.setStartScript("window.started = (window.started || '') + 'yes';",
                                {"pelora-app://localhost/*", "pelora-app://localhost:1/*"});
  platform.pages.onCall(&take);
  platform.pages.onNewWindowLink([](std::string url) { program().links.offer(std::move(url)); });
  platform.pages.onDownload([](Result<std::string> path) { program().downloads.offer(std::move(path)); });
  platform.desktop.onOpenURLs([](std::vector<std::string> urls) { program().openedURLs.offer(std::move(urls)); });
  platform.menus.onAction([](std::string id) { program().actions.offer(std::move(id)); });
}

}  // namespace

Program& program() { return *running; }

void openWindow(const std::string& label, const std::string& path, bool menuBar) {
  WindowSpec spec{.label = label, .title = label, .url = "pelora-app://localhost" + path};
  spec.width = 600;
  spec.height = 400;
  spec.menuBar = menuBar;
  auto created = onMain([&] { return program().platform.windows.create(spec); });
  // A failure leaves only this function; the calling test goes on.
  ASSERT_TRUE(created) << created.error().text();
  onMain([] { ::gdk_display_sync(::gdk_display_get_default()); });  // keys that are pressed from now on are for it
}

}  // namespace pelora::platform

// With arguments of its own the program is a second start of itself.
int main(int count, char** values) {
  using namespace pelora;
  using namespace pelora::platform;
  // Removes GoogleTest's own flags from the arguments, so the count of 1 below means that no
  // others were given.
  testing::InitGoogleTest(&count, values);
  testing::UnitTest::GetInstance()->listeners().Append(new PatienceForEach);
  std::optional<fakes::Folder> home;
  // Only the first start gets a new home. One with arguments keeps the home it was given, where it
  // can find the first instance.
  if (count == 1) ::setenv("HOME", home.emplace().path().c_str(), true);
  ::setenv("http_proxy", "http://127.0.0.1:1", true);  // where nobody is
  http::settleProxies();

  Program program(platform::start({"Pelora", "1.0.80", "com.tovrin.pelora", ""}));
  // Must precede prepare and the tests, which reach the program through this pointer.
  running = &program;
  auto onLaunch = [&](std::vector<std::string> arguments) { program.launches.offer(arguments); };
  if (!program.platform.desktop.claimFirstInstance({values, values + count}, onLaunch)) return 0;
  prepare(program.platform);

  int failed = 1;
  std::thread tests;
  auto runTests = [&] {
    failed = RUN_ALL_TESTS();
    ::kill(::getpid(), SIGTERM);
  };
  // The tests start from within the loop, since onMain needs it running.
  int status = program.platform.loop.run([&] { tests = std::thread(runTests); });
  // failed is written by the other thread, so it may be read only after this.
  tests.join();
  if (status != 0) {
    std::cerr << "SIGTERM must end the program with status 0\n";
    failed = 1;
  }
  // Done by hand, as the destructor would come only after platform::end.
  home.reset();
  platform::end(failed);
}
