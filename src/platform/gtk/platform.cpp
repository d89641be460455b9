#include "platform/platform.h"

#include "platform/gtk/desktop.h"
#include "platform/gtk/dialogs.h"
#include "platform/gtk/loop.h"
#include "platform/gtk/menus.h"
#include "platform/gtk/pages.h"
#include "platform/gtk/windows.h"
#include "platform/portaudio/audio.h"
#include "platform/posix/start.h"

namespace pelora::platform {

namespace {

// Nothing here touches the display: a second start only hands over its arguments and ends.
struct Backend {
  explicit Backend(const Identity& identity, const Folders& folders)
      : pages(loop, folders.appData + "/web-view"),
        menus(identity.version),
        windows(loop, pages, menus, identity.iconPNG),
        dialogs(loop, windows),
        desktop(loop, windows, folders, identity.name) {
    loop.onLeaving([this] { return windows.closeAll(); });
  }

  gtk::Loop loop;
  gtk::Pages pages;
  gtk::Menus menus;
  gtk::Windows windows;
  gtk::Dialogs dialogs;
  gtk::Desktop desktop;
  portaudio::Audio audio;
  Platform all{loop, windows, pages, menus, dialogs, desktop, audio};
};

Backend* backend = nullptr;

}  // namespace

Platform& start(const Identity& identity) {
  ::g_set_prgname(identity.identifier.c_str());
  ::g_set_application_name(identity.name.c_str());
  backend = new Backend(identity, posix::foldersOf(identity.identifier));
  return backend->all;
}

void end(int status) {
  if (backend->loop.restarting()) posix::startAnew(backend->desktop.folders().executable);
  std::fflush(nullptr);
  std::_Exit(status);  // the web view and sound devices have threads that an ordinary end would trip up
}

}  // namespace pelora::platform
