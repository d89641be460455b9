/*
 * Drives windows of the running program from a thread beside the main one and judges them by what
 * arrives in the queues of program(): messages, links, downloads and second launches. Scripts and
 * reloads go through onMain(), which posts them to the loop and waits for the result. Before a
 * script runs, the test waits for a message from the page, so that there is a page to run it. The
 * tests share the queues and the Downloads folder, so what one leaves behind can reach the next.
 */
#include <gmock/gmock.h>
#include <gtk/gtk.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>

#include "base/process.h"
#include "base/text.h"
#include "http/sockets.h"
#include "platform/gtk/program.h"

namespace pelora::platform {
namespace {

TEST(Pages, AreSecureAndReachTheProgram) {
  openWindow("main", "/");
  EXPECT_EQ(heard("page"), "page true,yes,,stored,granted,granted,echo,refused,404,none,/a%20b");
}

TEST(Pages, OpenLinksLongAfterTheClick) {
  openWindow("link", "/link");
  EXPECT_EQ(program().links.pop(limit), "https://example.com/fetched");
}

// Where the next file has been put, or what went wrong.
std::string downloaded() {
  // When the wait ends without a download, the failure "nothing" takes its place, so a timeout, a
  // failed download and a path all come back as one string to compare.
  auto path = program().downloads.pop(limit).value_or(fail("nothing"));
  return path ? *path : path.error().text();
}

TEST(Pages, NeverTouchFilesWithTheirDownloads) {
  const auto folder = fs::path(environmentVariable("HOME")) / "Downloads";
  openWindow("downloads", "/");
  ASSERT_NE(heard("page"), "nothing");
  auto download = [](std::string_view name) {
    auto script =
        fmt::format("Object.assign(document.createElement('a'), {{href: 'data:,new', download: '{}'}}).click()", name);
    EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("downloads", script); }));
  };
  // The order counts: the second file of a name finds the first in its place and gets a number,
  // which is expected before the whole ending, as in "v1.2 (1).tar.gz". A leading dot or a folder
  // in the name has to go.
  const std::pair<const char*, const char*> cases[] = {
      {"plan.pdf", "plan.pdf"}, {"plan.pdf", "plan (1).pdf"},   {"Größe", "Größe"},
      {"Größe", "Größe (1)"},   {"v1.2.tar.gz", "v1.2.tar.gz"}, {"v1.2.tar.gz", "v1.2 (1).tar.gz"},
      {".profile", "profile"},  {"a/b.txt", "b.txt"},
  };
  for (auto [name, placed] : cases) {
    download(name);
    EXPECT_EQ(downloaded(), folder / placed);
    EXPECT_EQ(files::read(folder / placed).value_or("missing"), "new");
    // Stands for the user's own work. The loop at the end would find "new" if a later download had
    // written over it.
    ASSERT_TRUE(files::replace(folder / placed, "worked on"));
  }
  for (auto [name, placed] : cases) EXPECT_EQ(files::read(folder / placed).value_or("missing"), "worked on");

  fs::rename(folder, folder.parent_path() / "elsewhere");
  // A plain file now has the folder's name, so nothing can be put inside. It is removed at the end
  // because later tests download again.
  ASSERT_TRUE(files::create(folder, "no folder"));
  download("plan.pdf");
  EXPECT_THAT(downloaded(), testing::StartsWith("plan.pdf: "));
  fs::remove(folder);
}

// A site that gives the window's page one answer, and then breaks off.
void visit(const std::string& window, std::string_view answer, const std::string& host = "127.0.0.1") {
  openWindow(window, "/");
  ASSERT_NE(heard("page"), "nothing");
  auto site = http::openPort(host, 0).value();
  auto go = fmt::format("location = 'http://{}:{}/plan'", host, http::portOf(site));
  EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript(window, go); }));
  pollfd visitor{site.number(), POLLIN, 0};
  // Without this limit of 60 s, accept() would block for good if the page never came. A failed
  // assertion leaves only visit(), not the test that called it.
  ASSERT_EQ(::poll(&visitor, 1, 60'000), 1);
  Descriptor connection(::accept(site.number(), nullptr, nullptr));
  char request[4096];
  ASSERT_GT(::read(connection.number(), request, sizeof request), 0);
  ASSERT_TRUE(files::writeAll(connection.number(), answer));
}

TEST(Pages, KeepWhatTheyCannotShow) {
  visit("archive", "HTTP/1.1 200 OK\r\nContent-Type: application/zip\r\nContent-Length: 3\r\n\r\nzip");
  const fs::path path = downloaded();
  EXPECT_EQ(files::read(path).value_or("missing"), "zip") << path;
  fs::remove(path);
}

TEST(Pages, KeepWhatTheyHaveMadeAndOpen) {
  openWindow("made", "/");
  ASSERT_NE(heard("page"), "nothing");
  constexpr char script[] = R"(
    for (const type of ['', 'application/pdf', 'image/svg+xml']) open(URL.createObjectURL(new Blob(['report'], {type})))
  )";
  EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("made", script); }));
  std::set<std::string> names;
  // The three downloads may end in any order, so their names go into a set, which hands them over
  // sorted.
  for (int i = 0; i < 3; ++i) {
    const fs::path path = downloaded();
    names.insert(path.filename());
    EXPECT_EQ(files::read(path).value_or("missing"), "report") << path;
    fs::remove(path);
  }
  EXPECT_THAT(names, testing::ElementsAre("download", "download.pdf", "download.svg"));
}

TEST(Pages, TellWhenWhatTheyOpenIsGone) {
  openWindow("gone", "/");
  ASSERT_NE(heard("page"), "nothing");
  constexpr char script[] = "const url = URL.createObjectURL(new Blob(['x'])); URL.revokeObjectURL(url); open(url)";
  EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("gone", script); }));
  EXPECT_EQ(downloaded(), "the file: it is gone");
}

TEST(Pages, KeepNoDownloadThatBreaksOff) {
  // Nine bytes are announced, but only the four of "part" come before the connection ends. The
  // header gives no file name, so "plan" comes from the address that visit() opens.
  visit("broken", "HTTP/1.1 200 OK\r\nContent-Disposition: attachment\r\nContent-Length: 9\r\n\r\npart");
  EXPECT_THAT(downloaded(), testing::StartsWith("plan: "));
  EXPECT_TRUE(fs::is_empty(fs::path(environmentVariable("HOME")) / "Downloads"));
}

TEST(Pages, CanDoWithoutTheProxy) {
  onMain([] { program().platform.pages.bypassProxies(true); });
  visit("direct", "HTTP/1.1 204 No Content\r\n\r\n", "127.0.0.2");
  onMain([] { program().platform.pages.bypassProxies(false); });
}

// What changes in their live regions, as a notification that only a screen reader sees.
TEST(Pages, HaveTheirNewsReadAloud) {
  // Static, because the listener is turned into a plain function pointer for GLib and so can't
  // capture anything.
  static Queue<std::string> told{10};
  auto listen = +[](GSignalInvocationHint*, guint, const GValue* values, gpointer) -> gboolean {
    auto* object = ATK_OBJECT(::g_value_get_object(values));
    if (::atk_object_get_role(object) == ATK_ROLE_NOTIFICATION) told.offer(::atk_object_get_name(object));
    // GLib would remove the hook after the first call if this were false.
    return true;
  };
  auto event = ::g_signal_lookup("state-change", ATK_TYPE_OBJECT);
  auto hook = ::g_signal_add_emission_hook(event, 0, listen, nullptr, nullptr);
  openWindow("news", "/");
  ASSERT_NE(heard("page"), "nothing");
  // The cases build on each other: the first script makes the element, the others change it. Only
  // what is new is expected, so "No network" isn't told again with "Still trying", and of two
  // changes in one script just the last counts.
  const std::pair<const char*, const char*> cases[] = {
      {"document.body.insertAdjacentHTML('beforeend', '<div>Words <p role=alert id=note>No network</p></div>')",
       "No network"},
      {"note.innerHTML = 'No network<br>Still trying'", "Still trying"},
      {"note.textContent = 'Saving'; note.textContent = 'No'", "No"},
  };
  for (auto [script, news] : cases) {
    EXPECT_TRUE(onMain([&, script = script] { return program().platform.windows.runScript("news", script); }));
    EXPECT_EQ(told.pop(limit), news);
  }
  ::g_signal_remove_emission_hook(event, hook);
}

// It reaches all processes of a program.
TEST(Pages, OutliveACtrlCInTheTerminal) {
  openWindow("terminal", "/");
  ASSERT_NE(heard("page"), "nothing");
  auto run = [](const char* script) {
    EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("terminal", script); }));
  };
  run("window.written = 'all'");
  auto children = files::read(fmt::format("/proc/{0}/task/{0}/children", ::getpid())).value();
  for (auto child : text::split(text::trim(children), " ")) ::kill(*text::toNumber<pid_t>(child), SIGINT);
  // The variable lives in the page's memory, so "saved all" shows that the same page is still
  // there and was not loaded anew.
  run("call('saved ' + window.written)");
  EXPECT_EQ(heard("saved"), "saved all");
}

TEST(Pages, MayLeaveWhileTheyAreAnswered) {
  openWindow("hurried", "/hurried");
  ASSERT_EQ(heard("asked"), "asked");
  openWindow("other", "/");  // the main thread goes on meanwhile
  EXPECT_NE(heard("page"), "nothing");
  EXPECT_TRUE(onMain([] { return program().platform.windows.runScript("hurried", "location = '/'"); }));
  EXPECT_NE(heard("page"), "nothing");
  // What waits for slowPage is answered only now, after the window has gone on to another page.
  // The reload then shows that the window still works.
  program().slowPage.cancel();
  EXPECT_TRUE(onMain([] { return program().platform.windows.reload("hurried"); }));
  EXPECT_NE(heard("page"), "nothing");
}

TEST(SecondStart, GoesToTheRunningProgram) {
  auto environment = Environment::ofThisProcess();
  auto start = [&](std::vector<std::string> arguments) {
    auto finished = run(limit, {"/proc/self/exe", std::move(arguments), {}, environment});
    EXPECT_TRUE(finished.succeeded()) << finished.errorOutput;
  };
  start({"--open-url", "pelora://magic-login?token"});
  EXPECT_EQ(program().openedURLs.pop(limit), std::vector<std::string>{"pelora://magic-login?token"});
  environment.set("DISPLAY", ":another");
  start({"asks there first"});
  environment.set("DISPLAY", environmentVariable("DISPLAY") + ".0");  // as some desktops name the same
  environment = Environment::ofThisProcess();
  start({"argument"});
  // The first launch in the queue must be that of the last start. Had "asks there first" been
  // handed over to this program too, it would turn up here instead.
  auto arguments = program().launches.pop(limit);
  ASSERT_TRUE(arguments);
  EXPECT_EQ(arguments->back(), "argument");
}

}  // namespace
}  // namespace pelora::platform
