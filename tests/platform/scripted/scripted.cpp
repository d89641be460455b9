/*
 * Plays a desktop in memory: the program's calls become lines in the record, and a test's actions
 * reach the program's handlers as work on the loop. ScriptedLoop is the centre, since run() takes
 * posted work one by one on the main thread, and play() posts work and waits until it has run or
 * been dropped. Windows and menus are read for a test in the same way. Dialogs match questions
 * with answers in their order, while microphones pass samples on directly, on the thread of the
 * test.
 */
#include "platform/scripted/scripted.h"

#include <future>

#include "base/text.h"

namespace pelora::platform {

namespace {

// Calls `handler`, if the program has set one, on the main thread.
template <class Handler, class... Values>
void playTo(ScriptedLoop& loop, const Handler& handler, const Values&... values) {
  // References are enough, as play() doesn't return before the work has run or been dropped.
  loop.play([&] {
    if (handler) handler(values...);
  });
}

// Looks into submenus too, but only an entry of the kind action counts, not a submenu that has the
// same id.
bool contains(const std::vector<MenuEntry>& entries, const std::string& id) {
  return std::any_of(entries.begin(), entries.end(), [&](const MenuEntry& entry) {
    return (entry.kind == MenuEntry::action && entry.id == id) || contains(entry.entries, id);
  });
}

}  // namespace

int ScriptedLoop::run(std::function<void()> ready) {
  mainThread_ = std::this_thread::get_id();
  ready();
  runUntil([] { return false; });
  work_.close();
  // Work that is left is destroyed without being run, which releases the promises that play()
  // waits for.
  while (work_.poll()) {
  }
  running_.cancel();
  return status_;
}

void ScriptedLoop::post(std::function<void()> work) { work_.offer(std::move(work)); }

// Before run() there is but one thread that matters.
bool ScriptedLoop::onMainThread() const {
  auto main = mainThread_.load();
  return main == std::thread::id() || main == std::this_thread::get_id();
}

void ScriptedLoop::requestExit(int status) {
  // The first call decides: after requestExit(0), a requestExit(3) changes nothing and run()
  // returns 0.
  if (ending_.exchange(true)) return;
  status_ = status;
  // runUntil() looks at ending_ only between two pieces of work, so this empty one wakes it.
  post([] {});
}

void ScriptedLoop::restart() {
  if (!ending_) restarted_ = true;
  requestExit(0);
}

void ScriptedLoop::play(std::function<void()> work) {
  // Shared, because std::function needs work that can be copied, and a promise can't be.
  auto done = std::make_shared<std::promise<void>>();
  auto finished = done->get_future();
  post([work = std::move(work), done] {
    work();
    done->set_value();
  });
  done.reset();  // work that the loop drops breaks the promise, which ends the wait too
  finished.wait();
}

// May be nested, as when a dialog asks from within posted work. It also returns when the program
// is ending, so `done` need not be true afterwards. Whoever makes it true on another thread has to
// post something, or the wait for work goes on.
void ScriptedLoop::runUntil(const std::function<bool()>& done) {
  while (!ending_ && !done()) {
    if (auto work = work_.pop(Context())) (*work)();
  }
}

Result<> ScriptedWindows::create(const WindowSpec& spec) {
  // The line is written before the label is checked, so a refused second window is in the record
  // as well.
  TRY(record_.addCall(fmt::format("create {} {}", spec.label, spec.url)));
  if (windows_.contains(spec.label)) return fail("a window \"{}\" exists", spec.label);
  Window window{spec, {}, spec.url};
  window.state.title = spec.title;
  window.state.theme = "light";
  window.state.inner = window.state.outer = {0, 0, double(spec.width), double(spec.height)};
  window.state.visible = window.state.focused = true;
  window.state.alwaysOnTop = spec.alwaysOnTop;
  windows_.emplace(spec.label, std::move(window));
  return {};
}

std::vector<std::string> ScriptedWindows::labels() const {
  std::vector<std::string> labels;
  for (const auto& [label, window] : windows_) labels.push_back(label);
  return labels;
}

const ScriptedWindows::Window* ScriptedWindows::find(std::string_view label) const {
  // Holds for all that look a window up through here, so a test notices when the program uses one
  // on a wrong thread.
  if (!loop_.onMainThread()) throw std::logic_error("a window was used off the main thread");
  auto found = windows_.find(label);
  return found == windows_.end() ? nullptr : &found->second;
}

bool ScriptedWindows::exists(std::string_view label) const { return find(label) != nullptr; }

// Gives "show main" or, with something to add, "run main: script". A call for a window that
// doesn't exist fails and leaves no line.
Result<> ScriptedWindows::act(std::string_view action, std::string_view label, std::string_view what) {
  if (!find(label)) return fail("no window \"{}\"", label);
  return record_.addCall(fmt::format("{} {}{}{}", action, label, what.empty() ? "" : ": ", what));
}

Result<> ScriptedWindows::show(std::string_view label) { return act("show", label); }
Result<> ScriptedWindows::toggleMaximize(std::string_view label) { return act("toggle maximize", label); }
Result<> ScriptedWindows::toggleInspector(std::string_view label) { return act("toggle inspector", label); }
Result<> ScriptedWindows::reload(std::string_view label) { return act("reload", label); }
Result<> ScriptedWindows::runScript(std::string_view label, const std::string& script) {
  return act("run", label, script);
}

Result<WindowState> ScriptedWindows::state(std::string_view label) const {
  auto window = find(label);
  if (!window) return fail("no window \"{}\"", label);
  return window->state;
}

std::vector<Monitor> ScriptedWindows::monitors() const {
  return {{.name = "scripted", .area = {0, 0, 1920, 1080}, .primary = true}};
}

Result<Point> ScriptedWindows::pointer() const { return Point{10, 20}; }

Result<std::string> ScriptedWindows::pageURL(std::string_view label) const {
  auto window = find(label);
  if (!window) return fail("no window \"{}\"", label);
  return window->url;
}

void ScriptedWindows::close(const std::string& label) {
  loop_.play([&] {
    windows_.erase(label);
    if (windows_.empty()) loop_.requestExit(0);
  });
}

void ScriptedWindows::navigate(const std::string& label, const std::string& url) {
  // An unknown label throws on the main thread, not in the test that called.
  loop_.play([&] { windows_.at(label).url = url; });
}

WindowSpec ScriptedWindows::specOf(const std::string& label) {
  WindowSpec spec;
  loop_.play([&] { spec = windows_.at(label).spec; });
  return spec;
}

void ScriptedPages::serveScheme(std::string scheme, std::function<SchemeResponse(const std::string& path)> answer) {
  schemes_[std::move(scheme)] = std::move(answer);
}

void ScriptedPages::setStartScript(std::string script, std::vector<std::string>) { startScript_ = std::move(script); }

Result<std::string> ScriptedPages::call(PageCall call) {
  // The program may reply long after its handler has returned, so the promise is shared with the
  // reply. It takes one reply only, as a second set_value() throws. Without a handler nobody
  // replies, and the wait ends after 30 s.
  auto reply = std::make_shared<std::promise<Result<std::string>>>();
  auto answer = reply->get_future();
  playTo(loop_, onCall_, std::move(call), [reply](Result<std::string> json) { reply->set_value(std::move(json)); });
  if (answer.wait_for(30s) != std::future_status::ready) return fail("no reply");
  return answer.get();
}

// Runs the program's answer on the thread of the caller, not through the loop.
SchemeResponse ScriptedPages::request(const std::string& path) { return schemes_.at("pelora-app")(path); }

void ScriptedPages::followLink(const std::string& url) { playTo(loop_, onLink_, url); }
void ScriptedPages::download(const Result<std::string>& path) { playTo(loop_, onDownload_, path); }

Result<> ScriptedMenus::setAppMenu(std::vector<MenuEntry> entries) {
  // When the test has set a failure for this line, the menu stays as it was.
  TRY(record_.addCall("set app menu"));
  appMenu_ = std::move(entries);
  return {};
}

Result<> ScriptedMenus::addTray(TraySpec spec) {
  TRY(record_.addCall("add tray " + spec.id));
  tray_ = std::move(spec);
  return {};
}

Result<> ScriptedMenus::registerShortcut(std::string accelerator, std::function<void(bool)> handler) {
  TRY(record_.addCall("register shortcut " + accelerator));
  shortcuts_[std::move(accelerator)] = std::move(handler);
  return {};
}

void ScriptedMenus::choose(const std::string& id) {
  if (contains(appMenu(), id) || contains(tray().menu, id)) playTo(loop_, onAction_, id);
}

void ScriptedMenus::press(const std::string& accelerator, bool pressed) {
  // A shortcut that was never registered throws here, in the test itself.
  playTo(loop_, shortcuts_.at(accelerator), pressed);
}

std::vector<MenuEntry> ScriptedMenus::appMenu() {
  std::vector<MenuEntry> entries;
  loop_.play([&] { entries = appMenu_; });
  return entries;
}

TraySpec ScriptedMenus::tray() {
  TraySpec spec;
  loop_.play([&] { spec = tray_; });
  return spec;
}

template <class Answer>
void ScriptedDialogs::Pairs<Answer>::ask(std::function<void(Answer)> handler) {
  // At most one of the two queues holds anything, since a question takes a waiting answer at once
  // and the other way round. After press(1) and press(0), the first dialog gets 1 and the next 0.
  // The lock is released before the handler runs, so that it may ask or answer again.
  std::unique_lock lock(mutex_);
  if (answers_.empty()) return asked_.push_back(std::move(handler));
  auto answer = std::move(answers_.front());
  answers_.pop_front();
  lock.unlock();
  handler(std::move(answer));
}

template <class Answer>
void ScriptedDialogs::Pairs<Answer>::answer(Answer answer) {
  std::unique_lock lock(mutex_);
  if (asked_.empty()) return answers_.push_back(std::move(answer));
  auto handler = std::move(asked_.front());
  asked_.pop_front();
  lock.unlock();
  handler(std::move(answer));
}

void ScriptedDialogs::press(int button) { buttons_.answer(button); }
void ScriptedDialogs::pick(std::vector<Chosen> chosen) { choices_.answer(std::move(chosen)); }

int ScriptedDialogs::ask(const Message& message) {
  // Shared with the handler, which may still wait for its answer when the loop has ended and this
  // function has returned -1.
  auto pressed = std::make_shared<Queue<int>>(1);
  buttons_.ask([this, pressed](int index) {
    pressed->offer(index);
    loop_.post([] {});  // ends the wait below
  });
  record_.add(fmt::format("ask {}: {} [{}]", message.title, message.text, text::join(message.buttons, ", ")));
  if (loop_.onMainThread()) {
    // The main thread can't just block here, because the loop would stand still and posted work
    // with it.
    loop_.runUntil([&] { return pressed->ready(); });
    return pressed->poll().value_or(-1);
  }
  return pressed->pop(loop_.running()).value_or(-1);
}

void ScriptedDialogs::choose(FileChoice choice, std::function<void(std::vector<Chosen>)> done) {
  // Indexed by the kind of the choice, so the order has to match that enumeration.
  static constexpr std::string_view kinds[] = {"file", "files", "folder", "save"};
  choices_.ask([this, done = std::move(done)](std::vector<Chosen> chosen) {
    // Posted even if the answer was there before the question, so `done` runs on the main thread
    // and not from within this function.
    loop_.post([done, chosen = std::move(chosen)] { done(chosen); });
  });
  std::string filter;
  if (choice.filter) {
    filter = fmt::format(" ({}: {})", choice.filter->name, choice.filter->extension);
  }
  // A save titled "Export" with the name "a.txt" and the filter "Text" for "txt" gives "choose
  // save: Export a.txt (Text: txt)".
  record_.add(fmt::format("choose {}: {}{}{}{}", kinds[choice.kind], choice.title,
                          choice.suggestedName.empty() ? "" : " ", choice.suggestedName, filter));
}

Result<> ScriptedDesktop::notify(const std::string& title, const std::string& body) {
  return record_.addCall(fmt::format("notify {}: {}", title, body));
}

bool ScriptedDesktop::claimFirstInstance(std::vector<std::string> arguments,
                                         std::function<void(std::vector<std::string>)> onSecondLaunch) {
  record_.add("claim first instance: " + text::join(arguments, " "));
  onSecondLaunch_ = std::move(onSecondLaunch);
  // Runs before firstInstance is read, so it can still change the result.
  whileClaiming();
  return firstInstance;
}

void ScriptedDesktop::onOpenURLs(std::function<void(std::vector<std::string>)> handler) {
  onOpenURLs_ = std::move(handler);
  // Handed over within this call, without a detour through the loop.
  if (!startURLs.empty()) onOpenURLs_(startURLs);
}

void ScriptedDesktop::openURLs(std::vector<std::string> urls) { playTo(loop_, onOpenURLs_, urls); }

void ScriptedDesktop::launchAgain(std::vector<std::string> arguments) { playTo(loop_, onSecondLaunch_, arguments); }

struct ScriptedMicrophone::Line {
  std::mutex mutex;  // held while a handler runs, so that none runs once its stream has gone
  bool started = false;
  std::function<void(std::span<const float>)> onSamples;
  std::function<void(std::string)> onFailure;
};

// Opens the line with start() and silences it when destroyed. The destructor waits for a handler
// that is running, so a handler must not destroy its own stream. Clearing the handlers also lets
// go of what they hold.
class ScriptedMicrophone::Stream final : public InputStream {
 public:
  Stream(std::shared_ptr<Line> line, std::string startFailure)
      : line_(std::move(line)), startFailure_(std::move(startFailure)) {}
  ~Stream() override {
    std::lock_guard lock(line_->mutex);
    line_->started = false;
    line_->onSamples = {};
    line_->onFailure = {};
  }

  Result<> start() override {
    if (!startFailure_.empty()) return pelora::fail("{}", startFailure_);
    std::lock_guard lock(line_->mutex);
    line_->started = true;
    return {};
  }

 private:
  std::shared_ptr<Line> line_;
  std::string startFailure_;
};

// Line is incomplete in the header, so it can only be made here.
std::shared_ptr<ScriptedMicrophone::Line> ScriptedMicrophone::makeLine() { return std::make_shared<Line>(); }

bool ScriptedMicrophone::play(std::span<const float> samples) {
  std::lock_guard lock(line_->mutex);
  if (line_->started) line_->onSamples(samples);
  return line_->started;
}

bool ScriptedMicrophone::fail(const std::string& reason) {
  std::lock_guard lock(line_->mutex);
  // A failure doesn't stop the line: it counts as started until the stream is destroyed.
  if (line_->started) line_->onFailure(reason);
  return line_->started;
}

Result<std::vector<Microphone>> ScriptedAudio::microphones() {
  std::vector<Microphone> all;
  for (const auto& input : inputs) all.push_back(input->config);
  return all;
}

Result<Microphone> ScriptedAudio::defaultMicrophone() {
  if (inputs.empty()) return fail("no input device");
  return inputs.front()->config;
}

Result<std::unique_ptr<InputStream>> ScriptedAudio::open(const Microphone& microphone,
                                                         std::function<void(std::span<const float>)> onSamples,
                                                         std::function<void(std::string)> onFailure) {
  auto found =
      std::find_if(inputs.begin(), inputs.end(), [&](auto& each) { return each->config.name == microphone.name; });
  // Binds all four members in the order of their declaration, so a new member in
  // ScriptedMicrophone has to be added here too. Being a friend gives access to the private line.
  auto& [config, openFailure, startFailure, line] = **found;
  if (!openFailure.empty()) return fail("{}", openFailure);
  std::lock_guard lock(line->mutex);
  // A microphone has a single line, so opening it again replaces the handlers of the stream
  // before. Nothing reaches the new ones until start().
  line->onSamples = std::move(onSamples);
  line->onFailure = std::move(onFailure);
  return std::make_unique<ScriptedMicrophone::Stream>(line, startFailure);
}

}  // namespace pelora::platform
