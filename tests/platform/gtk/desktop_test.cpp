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

// The dialog of that kind that the user has before them.
GtkDialog* openDialog(GType kind) {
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

TEST(Dialogs, GiveTheNumberOfTheButton) {
  const Message message{.kind = Message::info, .title = "Update", .text = "Install?", .buttons = {"Install", "Later"}};
  for (auto [response, answer] : {std::pair(1, 1), std::pair(int(GTK_RESPONSE_DELETE_EVENT), -1)}) {
    auto given = std::async(std::launch::async, [&] { return program().platform.dialogs.ask(message); });
    respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), response);
    EXPECT_EQ(given.get(), answer);
  }
}

TEST(Dialogs, AddTheExtensionAndAskBeforeTheyReplace) {
  auto folder = fs::path(environmentVariable("HOME"));
  ASSERT_TRUE(files::create(folder / "taken.pdf", "old"));
  Queue<std::vector<Chosen>> choices(1);
  FileChoice choice{
      .kind = FileChoice::save, .title = "Save", .suggestedName = "new", .filter = FileFilter{"PDF document", {"pdf"}}};
  program().platform.dialogs.choose(choice, [&](std::vector<Chosen> chosen) { choices.offer(std::move(chosen)); });

  auto save = [&](const char* name) {
    auto* dialog = openDialog(GTK_TYPE_FILE_CHOOSER_DIALOG);
    onMain([&] {
      ::gtk_file_chooser_set_current_folder(GTK_FILE_CHOOSER(dialog), folder.c_str());
      ::gtk_file_chooser_set_current_name(GTK_FILE_CHOOSER(dialog), name);
    });
    respond(dialog, GTK_RESPONSE_ACCEPT);
  };
  save("taken");
  respond(openDialog(GTK_TYPE_MESSAGE_DIALOG), 1);
  save("free");
  auto chosen = choices.pop(limit);
  ASSERT_TRUE(chosen && chosen->size() == 1);
  EXPECT_EQ(chosen->front().path, folder / "free.pdf");
}

TEST(Tray, ItsMenuReachesTheProgram) {
  fakes::Desktop desktop;
  MenuEntry show, sync;
  show.id = "tray_show", show.label = "Show Pelora";
  sync.id = "tray_sync", sync.label = "Sync now";
  auto added = onMain([&] { return program().platform.menus.addTray({"main", "Pelora", "PNG", {show, sync}}, {}); });
  ASSERT_TRUE(added) << added.error().text();
  auto icon = desktop.trayIcons.pop(limit);
  ASSERT_TRUE(icon);
  desktop.choose(*icon, "Sync now");
  EXPECT_EQ(program().actions.pop(limit), "tray_sync");

  ASSERT_TRUE(program().platform.desktop.notify("a < b", "1 < 2"));
  EXPECT_EQ(desktop.notifications.pop(limit), "a < b: 1 &lt; 2");
}

TEST(Shortcut, ReportsEachPressOnce) {
  Queue<bool> presses(10);
  auto registered = onMain([&] {
    return program().platform.menus.registerShortcut("CmdOrCtrl+Shift+N",
                                                     [&](bool pressed) { presses.offer(pressed); });
  });
  ASSERT_TRUE(registered) << registered.error().text();

  auto* display = ::XOpenDisplay(nullptr);
  auto press = [&](KeySym key, bool down) {
    ::XTestFakeKeyEvent(display, ::XKeysymToKeycode(display, key), down, CurrentTime);
  };
  for (auto key : {XK_Control_L, XK_Shift_L, XK_n, XK_n}) press(key, true);
  for (auto key : {XK_n, XK_Shift_L, XK_Control_L}) press(key, false);
  ::XCloseDisplay(display);
  EXPECT_EQ(presses.pop(limit), true);
  EXPECT_EQ(presses.pop(limit), false);
  EXPECT_FALSE(presses.poll());
}

}  // namespace
}  // namespace pelora::platform
