#include "mcp/stdio_loop.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <map>

#include "base/json_object.h"
#include "base/process.h"
#include "base/queue.h"
#include "base/tasks.h"
#include "mcp/methods.h"

namespace pelora::mcp {

namespace {

constexpr std::size_t longestLine = 64 << 20;

// Hands on what comes from a descriptor, until that ends.
Result<> readAll(const Context& context, int input, const OutputHandler& handle) {
  char piece[64 << 10];
  while (true) {
    TRY(context.waitReadable(input));
    auto size = ::read(input, piece, sizeof piece);
    if (size < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (size < 0) return fail(Error::ofSystem(errno));
    handle(context, {piece, std::size_t(size)});
    if (size == 0) return {};
  }
}

// Calls `changed` at first, and each time that a file in the folder was written or replaced.
Result<> watchFolder(const Context& context, const fs::path& folder, const std::function<void()>& changed) {
  const Descriptor events(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (::inotify_add_watch(events.number(), folder.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO) < 0) {
    return fail(Error::ofSystem(errno));
  }
  char taken[4096];
  while (true) {
    changed();
    TRY(context.waitReadable(events.number()));
    while (::read(events.number(), taken, sizeof taken) > 0) {
    }
  }
}

struct Cancelled {
  json::Raw id;
  void members(auto&& json) { json("requestId", id); }
};

// The result without "_meta", which is for programs between a tool and its model: the steps after a call have had
// it, and it may be many times as long as what the model reads. Some agents show that the structured content instead
// of the text; beside "_meta" it says the same.
json::Raw forModel(const json::Raw& result) {
  auto members = json::decode<std::map<std::string, json::Raw>>(result.text);
  if (!members || members->erase("_meta") == 0) return result;
  members->erase("structuredContent");
  return {json::encode(*members)};
}

// A conversation with a client. A call ends when the client cancels it, all of them when it has gone.
class Session {
 public:
  Session(Bridge& bridge, const Toolbox& toolbox, Descriptor output)
      : bridge_(bridge),
        toolbox_(toolbox),
        account_(accountOf(*bridge.config())),
        untilGone_(bridge.context().child()),
        output_(std::move(output)),
        settings_(bridge.configuration().snapshot()),
        calls_(untilGone_),
        watch_(untilGone_) {
    // A whole line at a time: some agents lose what they have read of one when they must wait for the rest. The pipe
    // mustn't hold up the writer then, whatever ends. A terminal belongs to others, too.
    if (::isatty(output_.number())) return;
    ::fcntl(output_.number(), F_SETPIPE_SZ, 1 << 20);
    ::fcntl(output_.number(), F_SETFL, ::fcntl(output_.number(), F_GETFL) | O_NONBLOCK);
  }

  void serve(int input) {
    auto watched = watch_.start("mcp client", [this](const Context& context) {
      pollfd hangUp = {.fd = output_.number(), .events = 0, .revents = 0};
      if (hangUp.fd < 0 || context.waitFor({&hangUp, 1})) leave();
    });
    orLog("mcp client", watched);
    orLog("mcp tools", watch_.start("mcp tools", [this](const Context& context) {
      while (toolbox_.awaitChange(context)) tellOfTools(context);
    }));
    orLog("mcp settings", watch_.start("mcp settings", [this](const Context& context) {
      auto folder = files::behindLinks(bridge_.configuration().file()).parent_path();
      orLog(context, "mcp settings", watchFolder(context, folder, [this] { takeSettings(); }));
    }));
    auto takeLine = [this](std::string_view line) {
      if (!text::isBlank(line)) take(line);
    };
    orLog(untilGone_, "stdin", readAll(untilGone_, input, byLine(takeLine, longestLine)));
    calls_.finish(untilGone_);  // a client that has closed its output may still read
    leave();
  }

 private:
  void take(std::string_view line) try {
    takeSettings();
    auto request = json::decode<RPCRequest>(line);
    if (!request) return send(unreadable(request.error()));
    if (request->method == "tools/list" && !knowsTools()) knowsToolsSince_ = Clock::now();
    if (request->method == "notifications/cancelled") return cancel(request->params);
    if (request->id.text.empty()) return;
    if (request->method == "initialize") return answer(untilGone_, *request);  // before all that follows
    if (request->method == "tools/call" && isOtherAccount()) {
      const Error error(
          "Another Pelora workspace or account is open now than before, so nothing was done. What you have read "
          "belongs to the other one. If the user wants you to go on in this one, look there for what you need and call "
          "again.");
      return send(RPCResponse{.id = request->id, .result = errorResult(error)});
    }
    auto id = request->id;
    auto started = calls_.start("mcp call", [this, context = begin(id), request = std::move(*request)](auto&) {
      answer(context, request);
      end(request.id);
    });
    if (started) return;
    end(id);
    send(RPCResponse{.id = id, .error = RPCError{internalError, started.error().text()}});
  } catch (...) {
    reportException("mcp message");
    send(RPCResponse{.id = {"null"}, .error = RPCError{internalError, "internal error"}});
  }

  // The sign-in, and the switches that make tools come and go, as they are now. Others in this process may have taken
  // them over before.
  void takeSettings() {
    bridge_.configuration().refresh();
    std::unique_lock lock(mutex_);
    auto before = std::exchange(settings_, bridge_.configuration().snapshot());
    bool areNew = settings_ != before;
    lock.unlock();
    if (areNew) toolbox_.listChanged();
  }

  // Once for each change, and for calls that come right behind: their sender can't have read the first answer yet.
  bool isOtherAccount() {
    constexpr auto untilRead = 1s;
    auto now = accountOf(*bridge_.config());
    if (now.isNobody()) return false;
    auto before = std::exchange(account_, now);
    if (!before.isNobody() && before != now) toldOfOther_ = Clock::now();
    return toldOfOther_ && Clock::now() < *toldOfOther_ + untilRead;
  }

  bool knowsTools() const { return knowsToolsSince_.load() != Clock::time_point(); }

  // Only to a client that has asked for them before. Claude misses what comes right behind its first list.
  void tellOfTools(const Context& context) {
    constexpr auto untilItListens = 2s;
    if (knowsTools() && context.sleep(knowsToolsSince_.load() + untilItListens - Clock::now()))
      send(json::object("jsonrpc", "2.0", "method", "notifications/tools/list_changed"));
  }

  // Memory may run out over a large call. Its client waits for an answer all the same.
  void answer(const Context& context, const RPCRequest& request) try {
    auto response = dispatch(context, toolbox_, request);
    if (!response || context.ended()) return;
    if (request.method == "tools/call") response->result = forModel(response->result);
    send(*response);
  } catch (...) {
    reportException("mcp call");
    send(RPCResponse{.id = request.id, .error = RPCError{internalError, "internal error"}});
  }

  Context begin(const json::Raw& id) {
    std::lock_guard lock(mutex_);
    return running_.insert_or_assign(id.text, untilGone_.child()).first->second;
  }

  void end(const json::Raw& id) {
    std::lock_guard lock(mutex_);
    running_.erase(id.text);
  }

  void cancel(const json::Raw& params) {
    auto cancelled = json::decode<Cancelled>(params.text);
    if (!cancelled) return;
    std::unique_lock lock(mutex_);
    auto found = running_.find(cancelled->id.text);
    if (found == running_.end()) return;
    auto context = found->second;
    lock.unlock();
    context.cancel();
  }

  template <class Message>
  void send(const Message& message) {
    auto line = json::encode(message) + '\n';
    auto held = writers_.take(untilGone_);  // lines go out whole, one at a time
    if (held && !write(line)) leave();
  }

  Result<> write(std::string_view bytes) {
    while (!bytes.empty()) {
      TRY(untilGone_.waitWritable(output_.number()));
      auto size = ::write(output_.number(), bytes.data(), bytes.size());
      if (size < 0 && errno != EINTR && errno != EAGAIN) return fail(Error::ofSystem(errno));
      if (size > 0) bytes.remove_prefix(std::size_t(size));
    }
    return {};
  }

  void leave() { untilGone_.cancel(Error("the client has gone", errors::closed)); }

  Bridge& bridge_;
  const Toolbox& toolbox_;
  Account account_;  // for which the client's last call was
  std::optional<Clock::time_point> toldOfOther_;
  const Context untilGone_;
  const Descriptor output_;
  std::atomic<Clock::time_point> knowsToolsSince_;
  TaskLock writers_;
  std::mutex mutex_;
  std::shared_ptr<const Config> settings_;  // of which the client knows
  std::map<std::string, Context> running_;  // by the ids of their requests
  Tasks calls_, watch_;                     // last: they use the rest
};

}  // namespace

void serveLines(Bridge& bridge, const Toolbox& toolbox, int input, Descriptor output) {
  Session(bridge, toolbox, std::move(output)).serve(input);
  bridge.tasks().stop();
}

Descriptor claimStandardOutput() {
  Descriptor output(::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
  ::dup2(STDERR_FILENO, STDOUT_FILENO);
  return output;
}

}  // namespace pelora::mcp
