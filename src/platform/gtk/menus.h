#pragma once

#include <webkit2/webkit2.h>

#include <memory>
#include <vector>

#include "platform/menus.h"

namespace pelora::platform::gtk {

struct Keys {
  guint key = 0;  // 0: none
  GdkModifierType modifiers{};
};

// Reads "CmdOrCtrl+Shift+N".
Keys toKeys(std::string_view accelerator);

class Menus final : public platform::Menus {
 public:
  explicit Menus(std::string version) : version_(std::move(version)) {}  // of the program

  Result<> setAppMenu(std::vector<MenuEntry> entries) override;
  Result<> addTray(TraySpec spec) override;
  void onAction(std::function<void(std::string id)> handler) override { onAction_ = std::move(handler); }
  Result<> registerShortcut(std::string accelerator, std::function<void(bool pressed)> handler) override;

  // Gives a window the app menu: its keys, which work on the window's page, and a bar if it wants one.
  GtkWidget* attach(GtkWindow* frame, WebKitWebView* page, bool withBar);

 private:
  // What the entries of a menu act on. The tray's menu has no window.
  struct Target {
    GtkWindow* frame = nullptr;
    WebKitWebView* page = nullptr;
  };
  struct Attached {
    Target target;
    GtkWidget* bar;
    GtkAccelGroup* keys;
  };

  void refill(Attached& menu);
  void fill(GtkMenuShell* menu, const std::vector<MenuEntry>& entries, const Target& target);
  GtkWidget* newItem(const MenuEntry& entry, const Target& target);
  void connectKeys(GtkAccelGroup* keys, const std::vector<MenuEntry>& entries, const Target& target);
  void perform(const MenuEntry& entry, const Target& target);
  void performStandard(const MenuEntry& entry, const Target& target);
  void closeAllWindows();

  const std::string version_;
  std::vector<MenuEntry> appMenu_, trayMenu_;
  std::vector<Attached> attached_;
  std::function<void(std::string id)> onAction_;
};

}  // namespace pelora::platform::gtk
