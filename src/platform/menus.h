#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace pelora::platform {

enum class Role { quit, undo, redo, cut, copy, paste, selectAll, fullscreen, minimize, closeWindow, about };

struct MenuEntry {
  enum Kind { action, standard, separator, submenu } kind = action;
  std::string id, label, accelerator;  // accelerator: "CmdOrCtrl+Shift+N"
  Role role = Role::quit;
  std::vector<MenuEntry> entries;
};

struct TraySpec {
  std::string id, tooltip;
  std::string iconPNG;  // the file's bytes
  std::vector<MenuEntry> menu;
};

class Menus {
 public:
  virtual ~Menus() = default;

  // For the windows with a menu bar, those that are open included.
  virtual Result<> setAppMenu(std::vector<MenuEntry> entries) = 0;

  // A click on the icon opens its menu, whose keys also work in the program's windows.
  virtual Result<> addTray(TraySpec spec) = 0;
  virtual void onAction(std::function<void(std::string id)> handler) = 0;  // app menu and tray menu

  // Works whatever program has the focus. `pressed` is false when the keys are let go.
  virtual Result<> registerShortcut(std::string accelerator, std::function<void(bool pressed)> handler) = 0;
};

}  // namespace pelora::platform
