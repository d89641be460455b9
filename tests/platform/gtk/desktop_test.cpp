/*
 * Drives the running GTK program as a user would, with keys and pointer moves sent through the
 * XTest extension, and checks what reaches the pages and the program. The tests run on a thread of
 * their own, so work on widgets goes through onMain. Pages report by messages that heard waits
 * for, while menu actions, notifications and answers arrive through queues or futures. Loops that
 * poll for a state give up once limit has ended. Windows of earlier tests may still be open, so
 * each window gets a label that no other test uses.
 */
#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include "base/process.h"
#include "platform/gtk/fake_desktop.h"
#include "platform/gtk/program.h"

// Last, for the sake of all others: it defines words such as None.
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

namespace pelora::platform {
namespace {

// The user's hands.
class Hands {
 public:
  ~Hands() { ::XCloseDisplay(display_); }

  // The X server knows keys by their codes, so the symbol is turned into the key that bears it;
  // modifiers have to be pressed as keys of their own. The flush sends the event at once instead
  // of leaving it in the connection's buffer.
  void press(KeySym key, bool down) {
    ::XTestFakeKeyEvent(display_, ::XKeysymToKeycode(display_, key), down, CurrentTime);
    ::XFlush(display_);
  }
  // The position is absolute; -1 means the screen that the pointer is on.
  void move(int x, int y) {
    ::XTestFakeMotionEvent(display_, -1, x, y, CurrentTime);
    ::XFlush(display_);
  }
  void hold(bool down) {
    ::XTestFakeButtonEvent(display_, 1, down, CurrentTime);
    ::XFlush(display_);
  }

 private:
  // A connection apart from GTK's, so that the test's thread can send input without going through
  // the main thread.
  Display* const display_ = ::XOpenDisplay(nullptr);
};

// The dialog of that kind that the user has before them.
GtkDialog* openDialog(GType kind) {
  // Looks again and again until a mapped window of that kind turns up, and returns null once limit
  // has ended. If several match, the last in GTK's list is taken.
  GtkDialog* found = nullptr;
  while (!found && !limit.ended()) {
    found = onMain([&]() -> GtkDialog* {
      auto* windows = ::gtk_window_list_toplevels();
      GtkDialog* dialog = nullptr;
      for (auto* item = windows; item; item = item->next) {
        auto* window = GTK_WIDGET(item->data);
        if (G_TYPE_CHECK_INSTANCE_TYPE(window, kind) && ::gtk_widget_get_mapped(window)) dialog = GTK_DIALOG(window);
      }
      ::g_list_free(windows);
      return dialog;
    });
  }
  return found;
}

void respond(GtkDialog* dialog, int response) {
  onMain([&] { ::gtk_dialog_response(dialog, response); });
}

TEST(Dialogs, ShowWhatAPageAsks) {
  openWindow("asking", "/");
  ASSERT_NE(heard("page"), "nothing");
  for (auto [response, answer] : {std::pair(0, "answer true"), std::pair(1, "answer false")}) {
    constexpr char question[] = "call('answer ' + confirm('Really?'))";
    // The script stops at confirm until somebody answers, yet runScript has to return before that:
    // the main thread is needed to find the dialog and respond to it.
    EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("asking", question); }));
    respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), response);
    EXPECT_EQ(heard("answer"), answer);
  }
}

TEST(Dialogs, AddTheExtensionAndAskBeforeTheyReplace) {
  auto folder = fs::path(environmentVariable("HOME"));
  ASSERT_TRUE(files::create(folder / "taken.pdf", "old"));
  Queue<std::vector<Chosen>> choices(1);
  FileChoice choice{
      .kind = FileChoice::save, .title = "Save", .suggestedName = "new", .filter = FileFilter{"PDF document", "pdf"}};
  program().platform.dialogs.choose(choice, [&](std::vector<Chosen> chosen) { choices.offer(std::move(chosen)); });

  auto save = [&](const char* name) {
    auto* dialog = openDialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
    auto* chooser = GTK_FILE_CHOOSER(dialog);
    onMain([&] { ::gtk_file_chooser_set_current_folder(chooser, folder.c_str()); });
    auto isThere = [&] {  // it looks at the folder first
      g_autofree char* shown = ::gtk_file_chooser_get_current_folder(chooser);
      // The chooser may have no folder yet, hence the check for null before the comparison.
      return shown && folder == shown;
    };
    while (!onMain(isThere) && !limit.ended()) {
    }
    onMain([&] { ::gtk_file_chooser_set_current_name(chooser, name); });
    respond(dialog, GTK_RESPONSE_ACCEPT);
  };
  // The filter turns "taken" into taken.pdf, which exists, so a question must follow.
  save("taken");
  // Response 1 declines to replace the file. The choice isn't over then: a chooser must be there
  // for the next name, and only free.pdf is handed out.
  respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), 1);
  save("free");
  auto chosen = choices.pop(limit);
  ASSERT_TRUE(chosen && chosen->size() == 1);
  EXPECT_EQ(chosen->front().path, folder / "free.pdf");
}

fakes::Desktop& fakeDesktop() {
  // Made at first use and then shared by the tests for the tray and the notifications. Each has to
  // take out of the queues what it caused, or the next would find it there.
  static fakes::Desktop desktop;  // the bus knows it to the end
  return desktop;
}

TEST(Tray, ItsMenuReachesTheProgram) {
  auto& desktop = fakeDesktop();
  MenuEntry show, sync;
  show.id = "tray_show", show.label = "Show Pelora";
  sync.id = "tray_sync", sync.label = "Sync now", sync.accelerator = "CmdOrCtrl+Shift+S";
  auto added = onMain([&] { return program().platform.menus.addTray({"main", "Pelora", "PNG", {show, sync}}); });
  ASSERT_TRUE(added) << added.error().text();
  auto icon = desktop.trayIcons.pop(limit);
  ASSERT_TRUE(icon);
  // Choosing fails while the menu lacks the entry. The loop ends with the first click that finds
  // it, so one action is expected.
  while (!desktop.choose(*icon, "Sync now") && !limit.ended()) {
  }
  EXPECT_EQ(program().actions.pop(limit), "tray_sync");

  Hands hands;
  hands.move(0, 0);
  openWindow("tray", "/nowhere");
  // The first round presses Control, Shift and S in this order, the second releases them. The
  // modifiers must be down before S for the accelerator to match.
  for (bool down : {true, false}) {
    for (auto key : {XK_Control_L, XK_Shift_L, XK_s}) hands.press(key, down);
  }
  EXPECT_EQ(program().actions.pop(limit), "tray_sync");

  ASSERT_TRUE(program().platform.desktop.notify("a < b", "1 < 2"));
  // The fake desktop announces body-markup, so the text arrives escaped, with "<" as "&lt;", while
  // the title stays as it was.
  EXPECT_EQ(desktop.notifications.pop(limit), "a < b: 1 &lt; 2");
}

TEST(Notifications, BringTheirPageForwardWhenTheyAreClicked) {
  auto& desktop = fakeDesktop();
  openWindow("notifying", "/");
  ASSERT_NE(heard("page"), "nothing");
  // This window takes the focus away; otherwise the click would have nothing to bring forward.
  openWindow("in front", "/nowhere");
  auto isInFront = [] { return onMain([] { return program().platform.windows.state("notifying")->focused; }); };
  constexpr char script[] = "new Notification('News', {body: 'all'})";
  EXPECT_TRUE(onMain([&] { return program().platform.windows.runScript("notifying", script); }));
  ASSERT_EQ(desktop.notifications.pop(limit), "News: all");
  EXPECT_FALSE(isInFront());
  while (!isInFront() && !limit.ended()) desktop.clickNotification();
  EXPECT_TRUE(isInFront());
}

TEST(Shortcut, ReportsEachPressOnce) {
  // There is room for more than the two expected events, so that a surplus one would be found by
  // the poll at the end.
  Queue<bool> presses(10);
  auto registered = onMain([&] {
    return program().platform.menus.registerShortcut("CmdOrCtrl+Shift+N",
                                                     [&](bool pressed) { presses.offer(pressed); });
  });
  ASSERT_TRUE(registered) << registered.error().text();

  {
    Hands hands;
    // N goes down twice without a release between, as when a held key repeats. Only the first may
    // count: the queue must hold true, then false, then nothing.
    for (auto key : {XK_Control_L, XK_Shift_L, XK_n, XK_n}) hands.press(key, true);
    for (auto key : {XK_n, XK_Shift_L, XK_Control_L}) hands.press(key, false);
  }
  EXPECT_EQ(presses.pop(limit), true);
  EXPECT_EQ(presses.pop(limit), false);
  EXPECT_FALSE(presses.poll());
}

TEST(Windows, TakeTheKeyboardWhenTheyOpen) {
  Hands hands;
  hands.move(0, 0);  // or the window below the pointer would get the keys
  openWindow("keys", "/keys");
  for (bool down : {true, false}) hands.press(XK_n, down);  // the page isn't there yet
  // The key came before the page could listen, so it has to be kept for the page rather than
  // dropped.
  EXPECT_EQ(heard("key n"), "key n");
}

// The bars below the page, once there are so many questions.
std::vector<GtkInfoBar*> openQuestions(std::size_t count) {
  std::vector<GtkInfoBar*> found;
  auto look = [](GtkWidget* widget, gpointer found) {
    if (GTK_IS_INFO_BAR(widget)) static_cast<std::vector<GtkInfoBar*>*>(found)->push_back(GTK_INFO_BAR(widget));
  };
  // Every round clears the list and counts anew, so no bar is counted twice. When limit ends
  // first, the result is what the last round found, which may be another number than count.
  while (found.size() != count && !limit.ended()) {
    onMain([&] {
      found.clear();
      auto* windows = ::gtk_window_list_toplevels();
      for (auto* item = windows; item; item = item->next) {
        // Only direct children of a window's content are looked at. Windows that are empty or hold
        // a single plain widget are passed over.
        auto* content = GTK_IS_WINDOW(item->data) ? ::gtk_bin_get_child(GTK_BIN(item->data)) : nullptr;
        if (GTK_IS_CONTAINER(content)) ::gtk_container_foreach(GTK_CONTAINER(content), look, &found);
      }
      ::g_list_free(windows);
    });
  }
  return found;
}

TEST(Questions, LeaveTheKeysToThePage) {
  Hands hands;
  hands.move(0, 0);
  openWindow("writing", "/keys", true);
  hands.press(XK_a, true), hands.press(XK_a, false);
  ASSERT_EQ(heard("key a"), "key a");
  auto ask = [] {
    return program().platform.dialogs.ask({.title = "Update", .text = "Now?", .buttons = {"Install", "Later"}});
  };
  // Each call blocks until its question is answered, so each needs a thread of its own.
  auto answer = std::async(std::launch::async, ask), other = std::async(std::launch::async, ask);
  // Both bars must be up before the keys are pressed, or the test would show nothing about them.
  openQuestions(2);
  // Space, Enter and Escape could answer a question if a bar had the focus. Space comes again
  // after Tab, which might have moved the focus to a button.
  for (auto [key, name] : {std::pair{XK_space, "key  "},
                           {XK_Return, "key Enter"},
                           {XK_Tab, "key Tab"},
                           {XK_space, "key  "},
                           {XK_Escape, "key Escape"}}) {
    for (bool down : {true, false}) hands.press(key, down);
    EXPECT_EQ(heard(name), name);
  }
  EXPECT_EQ(answer.wait_for(100ms), std::future_status::timeout);
  EXPECT_EQ(other.wait_for(0ms), std::future_status::timeout);
  // Alt+L stands for "Later", which is button 1. Each of the two rounds answers one question, so
  // the answers add up to 1 + 1 = 2, whichever came first.
  for (bool down : {true, false, true, false}) {
    for (auto key : {XK_Alt_L, XK_l}) hands.press(key, down);
  }
  EXPECT_EQ(answer.get() + other.get(), 2);

  answer = std::async(std::launch::async, ask);
  auto questions = openQuestions(1);
  // The response is the button's position, so 0 is "Install".
  onMain([&] { ::gtk_info_bar_response(questions.at(0), 0); });
  EXPECT_EQ(answer.get(), 0);
}

void close(const char* title) {
  // Windows are found by their title, which openWindow makes equal to the label. gtk_window_close
  // only requests the closing, as the button in a title bar does, so the page can still object.
  // g_strcmp0 copes with windows that have no title.
  onMain([&] {
    auto* windows = ::gtk_window_list_toplevels();
    for (auto* item = windows; item; item = item->next) {
      auto* window = GTK_WINDOW(item->data);
      if (::g_strcmp0(::gtk_window_get_title(window), title) == 0) ::gtk_window_close(window);
    }
    ::g_list_free(windows);
  });
}

TEST(Windows, CloseBehindTheKeysThatWerePressedBefore) {
  Hands hands;
  hands.move(0, 0);
  openWindow("staying", "/nowhere");  // the program ends with its last window
  openWindow("closing", "/slow-keys");
  ASSERT_EQ(heard("ready"), "ready");
  for (auto key : {XK_a, XK_b, XK_c, XK_d, XK_e}) {
    for (bool down : {true, false}) hands.press(key, down);
  }
  ASSERT_EQ(heard("key a"), "key a");
  // The page is busy for 100 ms with each key. When it has told of a, the keys b to e still wait,
  // about 400 ms of work that the closing must not overtake.
  close("closing");
  EXPECT_EQ(heard("key e"), "key e");
}

TEST(Windows, GoBackBehindTheKeysThatWerePressedBefore) {
  Hands hands;
  hands.move(0, 0);
  auto setMenu = [] {
    return program().platform.menus.setAppMenu({{.id = "back", .label = "Back", .accelerator = "Alt+Left"}});
  };
  ASSERT_TRUE(onMain(setMenu));
  openWindow("leaving", "/slow-keys");
  ASSERT_EQ(heard("ready"), "ready");
  for (auto key : {XK_a, XK_b, XK_c}) {
    for (bool down : {true, false}) hands.press(key, down);
  }
  // Alt+Left is pressed while the page still works on a, b and c, some 300 ms in all. The menu's
  // action must wait its turn behind them.
  for (bool down : {true, false}) {
    for (auto key : {XK_Alt_L, XK_Left}) hands.press(key, down);
  }
  EXPECT_EQ(program().actions.pop(limit), "back");
  // The poll doesn't wait, so a key that the page reports only after the action would be absent
  // here. Three reports of five characters make 15; whatever follows them, such as Alt, is cut
  // off.
  std::string pressed;
  while (auto call = program().calls.poll()) pressed += call->message;
  EXPECT_EQ(pressed.substr(0, 15), "key akey bkey c");
}

TEST(Windows, StayOpenForWhoeverWantsThemAgain) {
  Hands hands;
  hands.move(0, 0);
  openWindow("remaining", "/nowhere");
  openWindow("wanted", "/slow-keys");
  ASSERT_EQ(heard("ready"), "ready");
  for (auto key : {XK_a, XK_Escape}) {
    for (bool down : {true, false}) hands.press(key, down);
  }
  ASSERT_EQ(heard("key a"), "key a");
  // The page has told of a and is now busy with Escape, after which it calls close(). Being asked
  // for in that time must keep the window.
  ASSERT_TRUE(onMain([] { return program().platform.windows.show("wanted"); }));
  ASSERT_EQ(heard("key E"), "key Escape");
  // An answer to this key proves that the page is still alive after its own close().
  for (bool down : {true, false}) hands.press(XK_b, down);
  EXPECT_EQ(heard("key b"), "key b");
  // This time nobody asks for the window, so the same key has to close it.
  for (bool down : {true, false}) hands.press(XK_Escape, down);
  while (onMain([] { return program().platform.windows.exists("wanted"); }) && !limit.ended()) {
  }
  EXPECT_FALSE(limit.ended());
}

TEST(Windows, LetASlowPageAskWhetherToLoseItsText) {
  Hands hands;
  hands.move(0, 0);
  openWindow("unsaved", "/unsaved");
  // Browsers may skip the question for a page that the user hasn't touched, so a key comes first.
  for (bool down : {true, false}) hands.press(XK_a, down);
  ASSERT_EQ(heard("key a"), "key a");
  auto isOpen = [] { return onMain([] { return program().platform.windows.exists("unsaved"); }); };
  close("unsaved");
  // Here 0 stays on the page and 1 leaves it, whereas in the confirm dialog 0 means yes.
  respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), 0);
  for (bool down : {true, false}) hands.press(XK_b, down);
  EXPECT_EQ(heard("key b"), "key b");
  EXPECT_TRUE(isOpen());
  close("unsaved");
  respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), 1);
  while (isOpen() && !limit.ended()) {
  }
  EXPECT_FALSE(isOpen());
}

TEST(Windows, CloseAfterAPageWasLeftForTheNext) {
  Hands hands;
  hands.move(0, 0);
  openWindow("left", "/unsaved");
  for (bool down : {true, false}) hands.press(XK_a, down);
  ASSERT_EQ(heard("key a"), "key a");
  EXPECT_TRUE(onMain([] { return program().platform.windows.runScript("left", "location = '/'"); }));
  respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), 1);
  ASSERT_NE(heard("page"), "nothing");
  // The start page doesn't object to being left, so the window must close without a further
  // question, though the page before it asked one.
  close("left");
  auto isOpen = [] { return onMain([] { return program().platform.windows.exists("left"); }); };
  while (isOpen() && !limit.ended()) {
  }
  EXPECT_FALSE(isOpen());
}

// A window in the corner of the screen from which that file can be dragged.
void offerFile(const std::string& file) {
  // A popup isn't placed by the window manager and so stays in the top left corner. At 50 by 50
  // its middle is at (25, 25), where the drag begins.
  auto* window = ::gtk_window_new(GTK_WINDOW_POPUP);
  ::gtk_window_set_default_size(GTK_WINDOW(window), 50, 50);
  GtkTargetEntry list{const_cast<char*>("text/uri-list"), 0, 0};
  ::gtk_drag_source_set(window, GDK_BUTTON1_MASK, &list, 1, GDK_ACTION_COPY);
  auto give = +[](GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint, gpointer address) {
    // GTK expects the list of addresses to end with a null pointer.
    char* addresses[] = {static_cast<char*>(address), nullptr};
    ::gtk_selection_data_set_uris(data, addresses);
  };
  // The address travels as the handler's user data because it is read only when the drop target
  // asks for it, long after this function has returned.
  g_signal_connect(window, "drag-data-get", G_CALLBACK(give), ::g_filename_to_uri(file.c_str(), nullptr, nullptr));
  ::gtk_widget_show(window);
  ::gdk_display_sync(::gdk_display_get_default());  // it is there before the hands reach for it
}

TEST(Pages, GetThePicturesThatArePastedIntoThem) {
  openWindow("paste", "/drop");
  ASSERT_EQ(heard("ready"), "ready");
  onMain([] {
    auto* picture = ::gdk_pixbuf_new(GDK_COLORSPACE_RGB, false, 8, 1, 1);
    ::gtk_clipboard_set_image(::gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), picture);
    ::g_object_unref(picture);
  });
  Hands hands;
  for (bool down : {true, false}) {
    // Down goes Control before V, up goes V before Control, so that Control is held for as long as
    // V is.
    hands.press(down ? XK_Control_L : XK_v, down);
    hands.press(down ? XK_v : XK_Control_L, down);
  }
  EXPECT_EQ(heard("pasted"), "pasted image/png");
}

TEST(Pages, GetTheFilesThatAreDroppedOnThem) {
  auto file = environmentVariable("HOME") + "/notes.txt";
  ASSERT_TRUE(files::create(file, "content"));
  openWindow("drop", "/drop");
  ASSERT_EQ(heard("ready"), "ready");
  onMain([&] { offerFile(file); });

  Hands hands;
  hands.move(25, 25);
  hands.hold(true);
  // The page's first consent may still be on its way when it says that it has given it.
  for (int x = 500, consents = 0; x < 780 && consents < 3; ++x) {
    // The pointer moves one pixel at a time because a drag needs motion to be noticed by the page.
    // Each step waits up to 50 ms for an "over", so 280 steps take at most about 14 s.
    hands.move(x, 500);
    if (program().calls.pop(Context().within(50ms))) ++consents;
  }
  hands.hold(false);
  EXPECT_EQ(heard("dropped"), "dropped notes.txt content");
}

TEST(Pages, GiveAFilmTheWholeScreen) {
  Hands hands;
  hands.move(0, 0);
  // The menu gives the window a bar, which takes some of the page's height until the film fills
  // the screen.
  auto setMenu = [] { return program().platform.menus.setAppMenu({{.kind = MenuEntry::submenu, .label = "File"}}); };
  ASSERT_TRUE(onMain(setMenu));
  openWindow("film", "/film", true);
  const auto before = heard("height");
  for (bool down : {true, false}) hands.press(XK_f, down);
  EXPECT_NE(heard("height"), before);
  for (bool down : {true, false}) hands.press(XK_f, down);
  // Waits for the very height from the beginning, so the bar and the window's size must both be
  // back.
  EXPECT_EQ(heard(before), before);
}

}  // namespace
}  // namespace pelora::platform
