#pragma once

#include <webkit2/webkit2.h>

#include <memory>
#include <vector>

#include "platform/gtk/loop.h"
#include "platform/menus.h"

namespace pelora::platform::gtk {

class Menus final : public platform::Menus {
 public:
  explicit Menus(Loop& loop) : loop_(loop) {}

  Result<> setAppMenu(std::vector<MenuEntry> entries) override;
  Result<> addTray(TraySpec spec, std::function<void(TrayClick)> onClick) override;
  void onAction(std::function<void(std::string id)> handler) override { onAction_ = std::move(handler); }
  Result<> registerShortcut(std::string accelerator, std::function<void(bool pressed)> handler) override;

  // The app menu for one window, whose page the editing entries work on.
  GtkWidget* newBar(GtkWindow* frame, WebKitWebView* page);

 private:
  // What the entries of a menu act on. The tray's menu has no window.
  struct Target {
    GtkWindow* frame = nullptr;
    WebKitWebView* page = nullptr;
    GtkAccelGroup* accelerators = nullptr;
  };
  struct Bar {
    GtkWidget* widget;
    Target target;
  };

  void fill(GtkMenuShell* menu, const std::vector<MenuEntry>& entries, const Target& target);
  GtkWidget* newItem(const MenuEntry& entry, const Target& target);
  void perform(const MenuEntry& entry, const Target& target);
  void performStandard(const MenuEntry& entry, const Target& target);

  Loop& loop_;
  std::vector<MenuEntry> appMenu_;
  std::vector<Bar> bars_;
  std::function<void(std::string id)> onAction_;
};

}  // namespace pelora::platform::gtk
