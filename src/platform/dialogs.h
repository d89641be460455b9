#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace pelora::platform {

struct Message {
  enum Kind { info, error } kind = info;
  std::string title, text;
  std::vector<std::string> buttons;
};

struct FileFilter {
  std::string name;
  std::vector<std::string> extensions;
};

struct FileChoice {
  enum Kind { file, files, folder, save } kind = file;
  std::string title, suggestedName;
  std::optional<FileFilter> filter{};
};

struct Chosen {
  bool local = true;  // false: `path` is an address, not a file
  std::string path;
};

class Dialogs {
 public:
  virtual ~Dialogs() = default;

  // [any] Waits for the answer, on the main thread too: the button's index, -1 when closed.
  virtual int ask(const Message& message) = 0;

  // [any] Calls `done` once, on the main thread; with nothing when it was cancelled. A name to save
  // under has one of the filter's extensions, and the user has agreed to replace what is there.
  virtual void choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) = 0;
};

}  // namespace pelora::platform
