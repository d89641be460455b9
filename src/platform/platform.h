#pragma once

#include <string>

#include "platform/audio.h"
#include "platform/desktop.h"
#include "platform/dialogs.h"
#include "platform/loop.h"
#include "platform/menus.h"
#include "platform/pages.h"
#include "platform/windows.h"

// All that the desktop program needs of the system that it runs on. One backend a folder, chosen
// when the program is linked.
namespace pelora::platform {

struct Identity {
  std::string name, version, identifier;  // "Pelora", "1.0.80", "com.tovrin.pelora"
  std::string iconPNG;
};

struct Platform {
  Loop& loop;
  Windows& windows;
  Pages& pages;
  Menus& menus;
  Dialogs& dialogs;
  Desktop& desktop;
  Audio& audio;
};

// Defined by the backend that a program is linked with: the first step of its main function, and the
// last. The end gives the process that status, or begins a new run after Loop::restart().
Platform& start(const Identity& identity);
[[noreturn]] void end(int status);

}  // namespace pelora::platform
