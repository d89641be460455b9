#pragma once

#include "platform/dialogs.h"
#include "platform/gtk/loop.h"
#include "platform/gtk/windows.h"

namespace pelora::platform::gtk {

// Not shown yet. It responds with the number of a button.
GtkDialog* newMessage(const Message& message, GtkWindow* parent);

class Dialogs final : public platform::Dialogs {
 public:
  Dialogs(Loop& loop, Windows& windows) : loop_(loop), windows_(windows) {}

  int ask(const Message& message) override;
  void choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) override;

 private:
  Loop& loop_;
  Windows& windows_;
};

}  // namespace pelora::platform::gtk
