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
  std::string name, extension;  // "PDF document", "pdf"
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

  // [any] Waits for the answer: the button's index, -1 when closed. On the main thread, where the user has just done
  // something, a dialog takes the keyboard. From others the question may come at any moment. It stands below the main
  // window's page then, in which the user goes on writing, and no key answers it but Alt with a button's first letter.
  virtual int ask(const Message& message) = 0;

  // [any] Calls `done` once, on the main thread; with nothing when it was cancelled. A name to save
  // under has the filter's extension, and the user has agreed to replace what is there.
  virtual void choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) = 0;
};

}  // namespace pelora::platform
