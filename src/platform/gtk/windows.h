#pragma once

#include <webkit2/webkit2.h>

#include <map>
#include <memory>

#include "platform/gtk/loop.h"
#include "platform/gtk/menus.h"
#include "platform/gtk/pages.h"
#include "platform/windows.h"

namespace pelora::platform::gtk {

class Windows final : public platform::Windows {
 public:
  // `iconPNG` is the icon of all windows.
  Windows(Loop& loop, Pages& pages, Menus& menus, std::string iconPNG)
      : loop_(loop), pages_(pages), menus_(menus), iconPNG_(std::move(iconPNG)) {}

  Result<> create(const WindowSpec& spec) override;
  std::vector<std::string> labels() const override;
  bool exists(std::string_view label) const override { return windows_.contains(label); }
  Result<> show(std::string_view label) override;
  Result<> toggleMaximize(std::string_view label) override;
  Result<> toggleInspector(std::string_view label) override;
  Result<WindowState> state(std::string_view label) const override;
  std::vector<Monitor> monitors() const override;
  Result<Point> pointer() const override;
  Result<std::string> pageURL(std::string_view label) const override;
  Result<> runScript(std::string_view label, const std::string& script) override;
  Result<> reload(std::string_view label) override;

  // The window that the user has before them, for a dialog to stand on. Null when there is none.
  GtkWindow* front() const;

  // The one with the menus, else the front one.
  GtkWindow* main() const { return main_ ? main_ : front(); }

  // The sign that a second start has got from the desktop: the user wants to see the program. The next window that is
  // brought to the front shows it.
  void setActivation(std::string activation) { activation_ = std::move(activation); }

  // Asks every page to go, as if the user had closed its window. False when there is none.
  bool closeAll();

 private:
  // A page is behind its user while the machine is busy. Whoever wants to see its window, until the page has heard of
  // that, keeps it from closing the window.
  enum class Stage { open, wanted, closedByUser, closedByPage };
  struct Window {
    GtkWindow* frame;
    WebKitWebView* page;
    std::shared_ptr<Stage> stage = std::make_shared<Stage>();

    void enter(Stage next) const;
    void afterKeys() const;
  };
  Result<Window> find(std::string_view label) const;
  void watch(const std::string& label, Window window);
  void bringForward(GtkWindow* frame);

  Loop& loop_;
  Pages& pages_;
  Menus& menus_;
  const std::string iconPNG_;
  std::map<std::string, Window, std::less<>> windows_;
  GtkWindow* main_ = nullptr;
  std::string activation_;
};

}  // namespace pelora::platform::gtk
