/*
 * Decides which start of a program owns a data folder, by a Unix socket in it. claim() takes a
 * lock file and tries to connect. If that works, it sends its start as JSON and waits until it is
 * taken, or ends a program that shows on another screen; if not, it binds the socket itself. The
 * owner's thread then runs listen(), which passes one connection at a time to receive() and on to
 * the handler. When the other program ends without taking the start, claim() begins again.
 */
#include "platform/posix/first_instance.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>
#include <set>

#include "base/json.h"
#include "base/text.h"

namespace pelora::platform::posix {

namespace {

constexpr std::size_t longestStart = 16 << 20;  // more than a program's arguments can have
constexpr Duration longestExit = 90s;           // a program that ends waits for the bridge before it goes

// The socket's address through an open folder: a path would have to fit into 107 bytes.
struct Address {
  // The path in `value` goes through this descriptor's number, so it leads to the folder only
  // while this stays open; hence both travel together.
  Descriptor folder;
  sockaddr_un value{};

  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&value); }
};

Result<Address> addressIn(const fs::path& folder) {
  Address address{Descriptor(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC))};
  if (!address.folder) return fail(Error::ofSystem(errno).in(folder.string()));
  address.value.sun_family = AF_UNIX;
  auto path = fmt::format("/proc/self/fd/{}/instance.socket", address.folder.number());
  std::memcpy(address.value.sun_path, path.c_str(), path.size() + 1);
  return address;
}

Descriptor newSocket() { return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

ucred otherSideOf(const Descriptor& connection) {
  // Ids that no user has: if the question fails, isSameUser() says no.
  ucred other{0, uid_t(-1), gid_t(-1)};
  socklen_t size = sizeof other;
  ::getsockopt(connection.number(), SOL_SOCKET, SO_PEERCRED, &other, &size);
  return other;
}

bool isSameUser(const Descriptor& connection) { return otherSideOf(connection).uid == ::geteuid(); }

// The variables that name where a process shows its windows. Only the user's own processes tell.
std::set<std::string> screensOf(const std::string& process) {
  const auto environment = files::read(fmt::format("/proc/{}/environ", process)).value_or("");
  std::set<std::string> screens;
  for (auto variable : text::split(environment, std::string_view("\0", 1))) {
    if (!variable.starts_with("WAYLAND_DISPLAY=") && !variable.starts_with("DISPLAY=")) continue;
    // The dot is sought from the last colon on, so "DISPLAY=my.host:10.0" becomes
    // "DISPLAY=my.host:10"; without a colon, as in "WAYLAND_DISPLAY=wayland-0", the whole text
    // stays.
    screens.emplace(variable.substr(0, variable.find('.', variable.rfind(':'))));  // ":0.0" is ":0"
  }
  return screens;
}

// Such as at the office, while the user works over a remote desktop.
bool isElsewhere(pid_t program) {
  auto own = screensOf("self"), other = screensOf(std::to_string(program));
  auto isShared = [&](const auto& screen) { return other.contains(screen); };
  // One shared screen is enough to count as here, and so is an unknown screen on either side: the
  // program may be ended only if both are known and differ.
  return !own.empty() && !other.empty() && std::ranges::none_of(own, isShared);
}

// All that the other side writes until it is done.
Result<std::string> readAll(const Context& context, const Descriptor& connection) {
  std::string text;
  char buffer[4096];
  while (text.size() <= longestStart) {
    TRY(context.waitReadable(connection.number()));
    auto size = ::read(connection.number(), buffer, sizeof buffer);
    if (size == 0) return text;
    if (size < 0 && errno != EINTR) return fail(Error::ofSystem(errno));
    if (size > 0) text.append(buffer, std::size_t(size));
  }
  return fail(errors::tooLarge, "start message too long");
}

// False when the other program has ended without taking the start.
Result<bool> handOver(const Descriptor& connection, const Start& start) {
  if (!isSameUser(connection)) return fail(errors::denied, "another user runs the program on this folder");
  if (!files::writeAll(connection.number(), json::encode(start))) return false;
  ::shutdown(connection.number(), SHUT_WR);
  // The shutdown above ends the text for the other side's readAll(), which would otherwise wait
  // for more.
  auto answer = readAll(Context().within(longestExit), connection);
  // An empty answer is a connection closed without "taken", so the start must be tried again; a
  // timeout means that the other program still holds it, which counts as taken.
  return answer ? !answer->empty() : answer.error().is(errors::timedOut);
}

}  // namespace

Result<std::unique_ptr<FirstInstance>> FirstInstance::claim(const fs::path& folder, const Start& start, Handler onStart,
                                                            const std::function<bool()>& mayMoveHere) {
  ::signal(SIGPIPE, SIG_IGN);  // the other program may end at any moment
  TRY(files::makeFolders(folder));
  auto address = TRY(addressIn(folder));
  while (true) {
    // Held from connect() to listen(), so that two starts can't both find nobody and one remove
    // the socket that the other has just made.
    auto deciding = TRY(files::lock(Context(), folder / "instance.lock"));
    auto socket = newSocket();
    if (::connect(socket.number(), address.get(), sizeof address.value) == 0) {
      // Let go before the long waits below, so that further starts can reach the program
      // meanwhile.
      deciding.close();
      if (auto other = otherSideOf(socket).pid; isElsewhere(other)) {
        Descriptor program(int(::syscall(SYS_pidfd_open, other, 0)));  // its number may be another's after the question
        socket.close();
        if (!mayMoveHere()) return nullptr;
        for (int signal : {SIGTERM, SIGKILL}) {
          ::syscall(SYS_pidfd_send_signal, program.number(), signal, nullptr, 0);
          // A pidfd becomes readable when its process ends. SIGTERM gets up to 90 seconds for that
          // before SIGKILL follows.
          if (Context().within(longestExit).waitReadable(program.number())) break;
        }
      } else if (TRY(handOver(socket, start))) {
        return nullptr;
      }
      continue;
    }
    ::unlink(address.value.sun_path);
    // bind() fails on a path that exists, so the old socket file had to go first.
    socket = newSocket();
    if (::bind(socket.number(), address.get(), sizeof address.value) != 0 || ::listen(socket.number(), 16) != 0)
      return fail(Error::ofSystem(errno).in("instance socket"));
    std::unique_ptr<FirstInstance> instance(new FirstInstance(std::move(socket), std::move(onStart)));
    auto listen = [own = instance.get()](const Context& context) { own->listen(context); };
    TRY(instance->tasks_.start("instance", listen));
    return instance;
  }
}

FirstInstance::FirstInstance(Descriptor listener, Handler onStart)
    : listener_(std::move(listener)), onStart_(std::move(onStart)) {}

void FirstInstance::listen(const Context& context) {
  while (context.waitReadable(listener_.number())) {
    Descriptor connection(::accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
    // The five seconds keep a silent connection from holding up those behind it.
    if (connection && isSameUser(connection)) (void)receive(context.within(5s), std::move(connection));
  }
}

Result<> FirstInstance::receive(const Context& context, Descriptor connection) {
  auto start = TRY(json::decode<Start>(TRY(readAll(context, connection))));
  auto kept = std::make_shared<Descriptor>(std::move(connection));
  // Keeps the connection open even if the handler drops `taken`: closed without an answer, it
  // would tell the other start that this program has ended.
  waiting_.push_back(kept);
  onStart_(std::move(start), [kept] {
    (void)files::writeAll(kept->number(), "taken");
    kept->close();
  });
  return {};
}

}  // namespace pelora::platform::posix
