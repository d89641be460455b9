#pragma once

#include <map>
#include <thread>

#include "base/queue.h"
#include "platform/platform.h"
#include "platform/scripted/record.h"

// A desktop without a display. It writes down what the program asks of it, and a test plays the
// user, the pages and the system: what stands below "played" in each class. Those functions may be
// called on any thread but the main one, and return when the program has dealt with it.
namespace pelora::platform {

class ScriptedLoop final : public Loop {
 public:
  int run(std::function<void()> ready) override;
  void post(std::function<void()> work) override;
  void requestExit(int status) override;
  void restart() override;

  bool onMainThread() const;

  // Played. Runs `work` on the main thread and waits for it; it is dropped when the program has ended.
  void play(std::function<void()> work);

  // Goes on with posted work on the main thread until `done` tells so, as a dialog does.
  void runUntil(const std::function<bool()>& done);

  // Ends with the loop.
  const Context& running() const { return running_; }

  bool restarted() const { return restarted_; }

 private:
  Queue<std::function<void()>> work_{SIZE_MAX};
  const Context running_;
  std::atomic<std::thread::id> mainThread_;
  std::atomic<bool> ending_ = false, restarted_ = false;
  std::atomic<int> status_ = 0;
};

class ScriptedWindows final : public Windows {
 public:
  ScriptedWindows(ScriptedLoop& loop, Record& record) : loop_(loop), record_(record) {}

  Result<> create(const WindowSpec& spec) override;
  std::vector<std::string> labels() const override;
  bool exists(std::string_view label) const override;
  Result<> show(std::string_view label) override;
  Result<> toggleMaximize(std::string_view label) override;
  Result<> toggleInspector(std::string_view label) override;
  Result<WindowState> state(std::string_view label) const override;
  std::vector<Monitor> monitors() const override;
  Result<Point> pointer() const override;
  Result<std::string> pageURL(std::string_view label) const override;
  Result<> runScript(std::string_view label, const std::string& script) override;
  Result<> reload(std::string_view label) override;

  // Played. The program ends with its last window.
  void close(const std::string& label);
  void navigate(const std::string& label, const std::string& url);

  // What the window was made with.
  WindowSpec specOf(const std::string& label);

 private:
  struct Window {
    WindowSpec spec;
    WindowState state;
    std::string url;
  };

  Result<> act(std::string_view action, std::string_view label, std::string_view what = {});
  const Window* find(std::string_view label) const;

  ScriptedLoop& loop_;
  Record& record_;
  std::map<std::string, Window, std::less<>> windows_;
};

class ScriptedPages final : public Pages {
 public:
  explicit ScriptedPages(ScriptedLoop& loop) : loop_(loop) {}

  void serveScheme(std::string scheme, std::function<SchemeResponse(const std::string& path)> answer) override;
  void setStartScript(std::string script, std::vector<std::string> pagePatterns) override;
  void onCall(std::function<void(PageCall, PageReply)> handler) override { onCall_ = std::move(handler); }
  void onNewWindowLink(std::function<void(std::string)> handler) override { onLink_ = std::move(handler); }
  void onDownload(std::function<void(Result<std::string>)> handler) override { onDownload_ = std::move(handler); }
  void bypassProxies(bool) override {}

  // Played. `call` waits for the program's reply.
  Result<std::string> call(PageCall call);
  SchemeResponse request(const std::string& path);
  void followLink(const std::string& url);
  void download(const Result<std::string>& path);

  const std::string& startScript() const { return startScript_; }

 private:
  ScriptedLoop& loop_;
  std::map<std::string, std::function<SchemeResponse(const std::string& path)>> schemes_;
  std::string startScript_;
  std::function<void(PageCall, PageReply)> onCall_;
  std::function<void(std::string)> onLink_;
  std::function<void(Result<std::string>)> onDownload_;
};

class ScriptedMenus final : public Menus {
 public:
  ScriptedMenus(ScriptedLoop& loop, Record& record) : loop_(loop), record_(record) {}

  Result<> setAppMenu(std::vector<MenuEntry> entries) override;
  Result<> addTray(TraySpec spec) override;
  void onAction(std::function<void(std::string)> handler) override { onAction_ = std::move(handler); }
  Result<> registerShortcut(std::string accelerator, std::function<void(bool)> handler) override;

  // Played. A choice of an entry that is in no menu, or before anybody listens, does nothing.
  void choose(const std::string& id);
  void press(const std::string& accelerator, bool pressed = true);

  std::vector<MenuEntry> appMenu();
  TraySpec tray();

 private:
  ScriptedLoop& loop_;
  Record& record_;
  std::vector<MenuEntry> appMenu_;
  TraySpec tray_;
  std::function<void(std::string)> onAction_;
  std::map<std::string, std::function<void(bool)>> shortcuts_;
};

class ScriptedDialogs final : public Dialogs {
 public:
  ScriptedDialogs(ScriptedLoop& loop, Record& record) : loop_(loop), record_(record) {}

  int ask(const Message& message) override;
  void choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) override;

  // Played: the answers to the dialogs in their order, whichever comes first. A dialog stays open
  // until it has its answer.
  void press(int button);
  void pick(std::vector<Chosen> chosen);

 private:
  // Brings questions and answers together.
  template <class Answer>
  class Pairs {
   public:
    void ask(std::function<void(Answer)> handler);
    void answer(Answer answer);

   private:
    std::mutex mutex_;
    std::deque<std::function<void(Answer)>> asked_;
    std::deque<Answer> answers_;
  };

  ScriptedLoop& loop_;
  Record& record_;
  Pairs<int> buttons_;
  Pairs<std::vector<Chosen>> choices_;
};

class ScriptedDesktop final : public Desktop {
 public:
  ScriptedDesktop(ScriptedLoop& loop, Record& record) : loop_(loop), record_(record) {}

  Folders folders() const override { return place; }
  Result<> openLink(const std::string& url) override { return record_.addCall("open link " + url); }
  Result<> openFolder(const std::string& path) override { return record_.addCall("open folder " + path); }
  Result<> notify(const std::string& title, const std::string& body) override;
  bool claimFirstInstance(std::vector<std::string> arguments,
                          std::function<void(std::vector<std::string>)> onSecondLaunch) override;
  void onOpenURLs(std::function<void(std::vector<std::string>)> handler) override;
  Result<> installUpdate(const std::string& packageFile, const std::string& version,
                         const std::function<Result<>()>& makeWay) override {
    TRY(makeWay());
    return record_.addCall(fmt::format("install {} from {}", version, packageFile));
  }

  // Set before the program starts.
  Folders place;
  bool firstInstance = true;
  std::function<void()> whileClaiming = [] {};  // what another window does until it has closed
  std::vector<std::string> startURLs;  // the links that started the program

  // Played.
  void openURLs(std::vector<std::string> urls);
  void launchAgain(std::vector<std::string> arguments);

 private:
  ScriptedLoop& loop_;
  Record& record_;
  std::function<void(std::vector<std::string>)> onSecondLaunch_;
  std::function<void(std::vector<std::string>)> onOpenURLs_;
};

// A microphone whose samples a test plays. What is set here is set before the program looks at it.
class ScriptedMicrophone {
 public:
  explicit ScriptedMicrophone(std::string name) : config{std::move(name), 48000, 1} {}

  Microphone config;
  std::string openFailure, startFailure;

  // Played. False when nobody records.
  bool play(std::span<const float> samples);
  bool fail(const std::string& reason);

 private:
  friend class ScriptedAudio;
  struct Line;
  class Stream;

  const std::shared_ptr<Line> line_ = makeLine();
  static std::shared_ptr<Line> makeLine();
};

class ScriptedAudio final : public Audio {
 public:
  Result<std::vector<Microphone>> microphones() override;
  Result<Microphone> defaultMicrophone() override;
  Result<std::unique_ptr<InputStream>> open(const Microphone& microphone,
                                            std::function<void(std::span<const float>)> onSamples,
                                            std::function<void(std::string)> onFailure) override;

  // The first one is the default. Set before the program looks.
  std::vector<std::shared_ptr<ScriptedMicrophone>> inputs;
};

struct ScriptedPlatform {
  Record record;
  ScriptedLoop loop;
  ScriptedWindows windows{loop, record};
  ScriptedPages pages{loop};
  ScriptedMenus menus{loop, record};
  ScriptedDialogs dialogs{loop, record};
  ScriptedDesktop desktop{loop, record};
  ScriptedAudio audio;
  Platform platform{loop, windows, pages, menus, dialogs, desktop, audio};
};

}  // namespace pelora::platform
