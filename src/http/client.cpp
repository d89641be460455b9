/*
 * Makes HTTP calls through libcurl and hands the answer over whole or in pieces. Both forms of
 * fetch() wrap their functions in a Receiver for fetchThroughRedirects(), which builds a new
 * Exchange for each server asked and lets follow() rewrite the shared Call in between.
 * Exchange::run() prepares the handle, then perform() drives curl, which calls back into the same
 * Exchange on the caller's thread. Those callbacks can only tell curl to stop, so they leave the
 * reason in refusal_ or thrown_, and run() reads both once curl is done.
 */
#include "http/client.h"

#include <netdb.h>
#include <sys/socket.h>

#include <algorithm>
#include <climits>

#include "base/tasks.h"
#include "base/text.h"
#include "http/client_handles.h"
#include "http/origins.h"
#include "http/proxies.h"
#include "http/public_address.h"
#include "http/url.h"

namespace pelora::http {

namespace {

// Marks the error that enough() returns. run() recognises it in refusal_ and counts the broken-off
// transfer as a success.
constexpr ErrorKind noMoreNeeded{"no more needed"};

// Who gets the answer. `decoded`: without the compression that it came in.
struct Receiver {
  // This and `piece` may be empty; onHead() and onPiece() then accept whatever comes.
  std::function<Result<>(const ClientResponse& head)> head;
  std::function<Result<>(std::string_view bytes)> piece;
  bool decoded = false;
};

// Points in time, not durations: they are worked out once, so a chain of redirects shares them and
// doesn't start afresh at each server. An absent one sets no bound.
struct Limits {
  std::optional<Clock::time_point> head, whole;
};

// What is asked of one server. A redirect changes it.
struct Call {
  std::string method, url;
  Headers headers;
  // Cleared by follow() when a redirect turns the call into a GET. The request itself is const and
  // keeps its body.
  bool withBody = true;
};

// One call and its answer.
class Exchange {
 public:
  // Apart from the URL, only references are kept, so the arguments must outlive the exchange. An
  // object serves for one run(): its counters and flags are not set back.
  Exchange(const ClientRequest& request, const Call& call, URL url, const Receiver& receiver, const Limits& limits)
      : request_(request), call_(call), url_(std::move(url)), receiver_(receiver), limits_(limits) {}

  Result<ClientResponse> run(const Context& context);

  // Whether the answer is a redirect that is to be followed.
  bool isRedirect() const { return isRedirect_; }

 private:
  Result<> setHeaders();
  void setUp();
  void setCallbacks();
  void setBody();
  Result<CURLcode> perform(const Context& context);
  Result<> checkAddress(const Context& context);

  struct Limit {
    Clock::time_point end;
    const char* error;
  };
  Limit nextLimit() const;
  Error failure(CURLcode code) const;
  Error at(const Error& error) const;  // names the server
  std::string server() const;

  // curl calls these; false ends the exchange.
  bool maySend();
  curl_socket_t openSocket(const curl_sockaddr& to);
  bool onHeadLine(std::string_view line);
  bool onHead();
  bool onPiece(std::string_view bytes);
  std::size_t readBody(char* buffer, std::size_t size);
  bool refuse(Error error);

  // Does what curl calls for. An exception must not leave through curl's own code.
  template <class Work, class Value>
  static Value guarded(void* exchange, Value refused, Work work) {
    auto& self = *static_cast<Exchange*>(exchange);
    try {
      return work(self);
    } catch (...) {
      // Kept for run(), which turns it into an error. Meanwhile `refused` is the value that makes
      // curl give up the transfer.
      self.thrown_ = std::current_exception();
      return refused;
    }
  }

  // curl_easy_setopt() is variadic and converts nothing, so the value must already have the exact
  // type that the option expects: hence 1L, long(...) and curl_off_t(...) at the calls.
  template <class Value>
  void set(CURLoption option, Value value) {
    ::curl_easy_setopt(handles_.easy(), option, value);
  }

  const ClientRequest& request_;
  const Call& call_;
  const URL url_;
  const Receiver& receiver_;
  const Limits& limits_;

  // curl keeps a pointer to this list and to reason_ without copying them. Both are declared
  // before handles_ and so are destroyed after it.
  std::unique_ptr<curl_slist, decltype(&::curl_slist_free_all)> headers_{nullptr, ::curl_slist_free_all};
  char reason_[CURL_ERROR_SIZE] = "";
  // Initialised from url_, which therefore has to stay declared above it.
  ClientHandles handles_{url_.origin()};
  std::string proxy_;
  bool onlyLooksUp_ = false;       // the server's address, without a call
  Clock::time_point lastTraffic_;  // when something last arrived or left
  curl_off_t traffic_ = 0;         // how much so far
  // Counted by maySend(). 0 means that no connection has been ready for the call yet; above 1,
  // curl is repeating it.
  int attempts_ = 0;
  std::uint64_t uploaded_ = 0;

  ClientResponse answer_;
  // headSize_ runs on over interim heads, so that a long row of them meets the limit too. skipped_
  // counts the body of a redirect.
  std::size_t headSize_ = 0, skipped_ = 0;
  bool hasHead_ = false, isRedirect_ = false;
  // Set by refuse(), where the first reason wins.
  std::optional<Error> refusal_;
  std::exception_ptr thrown_;
};

Result<ClientResponse> Exchange::run(const Context& context) {
  if (!handles_.usable()) return fail(at(Error("no memory or descriptor left for a call")));
  // Only scheme and server go into the question, so the path and query stay out of it. The look-up
  // gets at most five seconds of the context.
  if (!isLoopbackHost(url_.host)) proxy_ = proxyFor(context.within(5s), fmt::format("{}://{}/", url_.scheme, server()));
  TRY(setHeaders());
  setUp();
  // Has to come before the proxy is set: with a proxy, curl would connect to that alone, and
  // openSocket() would never see the server's own addresses.
  if (request_.publicOnly && !proxy_.empty()) TRY(checkAddress(context));
  set(CURLOPT_PROXY, proxy_.c_str());
  auto code = TRY(perform(context));
  if (thrown_) return fail(at(errorOf(thrown_)));
  // A redirect is complete even if curl reports an error, because onPiece() breaks off when its
  // body is long, and the head is all that follow() needs.
  bool complete = code == CURLE_OK || isRedirect_ || (refusal_ && refusal_->is(noMoreNeeded));
  // A refusal goes first, since curl's code would only say that a callback stopped it.
  if (!complete) return fail(refusal_ ? *refusal_ : failure(code));
  return std::move(answer_);
}

Result<> Exchange::setHeaders() {
  // curl copies the line and returns the head of the list. release() comes first so that reset()
  // doesn't free the list just extended.
  auto add = [this](const std::string& line) { headers_.reset(::curl_slist_append(headers_.release(), line.c_str())); };
  for (const auto& [name, value] : call_.headers) {
    // A line break would start another header, and a NUL would cut the line short in c_str(). The
    // length 3 is given because the NUL would otherwise end the literal.
    bool whole = value.find_first_of(std::string_view("\r\n\0", 3)) == value.npos;
    if (!isToken(name) || !whole) return fail("broken header");
    // To curl, a name with a colon and nothing after it means "leave this header out"; a semicolon
    // instead sends it with an empty value. The two lines below use the first form on purpose.
    add(text::isBlank(value) ? name + ";" : name + ": " + value);
  }
  // What curl would add by itself: a type for every body, and a second of waiting before a large one.
  if (!call_.headers.has("Content-Type")) add("Content-Type:");
  if (!call_.headers.has("Expect")) add("Expect:");
  return {};
}

void Exchange::setUp() {
  set(CURLOPT_URL, call_.url.c_str());
  set(CURLOPT_HTTPHEADER, headers_.get());
  set(CURLOPT_ERRORBUFFER, reason_);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));  // a connection carries one exchange at a time anyway
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_BUFFERSIZE, 64L << 10);
  set(CURLOPT_DNS_CACHE_TIMEOUT, 0L);  // a name leads elsewhere once one has signed in to a hotel's network, or a VPN
  set(CURLOPT_PROXY, ""), set(CURLOPT_NOPROXY, "");  // curl itself would ask the environment
  if (!request_.authorities.empty()) set(CURLOPT_CAINFO, request_.authorities.c_str());
  if (receiver_.decoded) set(CURLOPT_ACCEPT_ENCODING, "");

  // Rounded up and at least 1, because curl takes 0 for its own default of 300 seconds. A time of
  // 0.4 ms becomes 1 ms.
  auto connectTime = std::chrono::ceil<std::chrono::milliseconds>(request_.connectTime);
  set(CURLOPT_CONNECTTIMEOUT_MS, long(std::max<std::int64_t>(connectTime.count(), 1)));
  set(CURLOPT_QUICK_EXIT, 1L);  // else an exchange that ends would wait for the name server
  // Tells when the other end of a silent stream has vanished.
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_TCP_KEEPIDLE, 60L);
  set(CURLOPT_TCP_KEEPINTVL, 15L);

  // A connection that was opened for a trusted address must not serve a caller who isn't.
  if (request_.publicOnly) set(CURLOPT_FORBID_REUSE, 1L), set(CURLOPT_FRESH_CONNECT, 1L);

  setCallbacks();
  setBody();
}

// The lambdas capture nothing, so the unary plus can turn them into the plain function pointers
// that curl needs. The exchange travels as the data pointer and must stay where it is while curl
// runs.
void Exchange::setCallbacks() {
  auto maySend = +[](void* self, char*, char*, int, int) {
    return guarded(self, CURL_PREREQFUNC_ABORT,
                   [](auto& self) { return self.maySend() ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT; });
  };
  auto openSocket = +[](void* self, curlsocktype, curl_sockaddr* to) {
    return guarded(self, CURL_SOCKET_BAD, [=](auto& self) { return self.openSocket(*to); });
  };
  // curl passes the element size, which is 1, and then the count, so the second number alone is
  // the length. Returning anything else than that length ends the transfer.
  auto onHeadLine = +[](char* data, std::size_t, std::size_t size, void* self) {
    return guarded(self, std::size_t(0), [=](auto& self) { return self.onHeadLine({data, size}) ? size : 0; });
  };
  auto onPiece = +[](char* data, std::size_t, std::size_t size, void* self) {
    return guarded(self, std::size_t(0), [=](auto& self) { return self.onPiece({data, size}) ? size : 0; });
  };
  auto readBody = +[](char* buffer, std::size_t, std::size_t size, void* self) {
    return guarded(self, std::size_t(CURL_READFUNC_ABORT), [=](auto& self) { return self.readBody(buffer, size); });
  };
  auto noteTraffic = +[](void* exchange, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    auto& self = *static_cast<Exchange*>(exchange);
    if (std::exchange(self.traffic_, received + sent) != self.traffic_) self.lastTraffic_ = Clock::now();
    return 0;
  };
  auto self = static_cast<void*>(this);
  set(CURLOPT_PREREQFUNCTION, maySend), set(CURLOPT_PREREQDATA, self);
  set(CURLOPT_OPENSOCKETFUNCTION, openSocket), set(CURLOPT_OPENSOCKETDATA, self);
  set(CURLOPT_HEADERFUNCTION, onHeadLine), set(CURLOPT_HEADERDATA, self);
  set(CURLOPT_WRITEFUNCTION, onPiece), set(CURLOPT_WRITEDATA, self);
  set(CURLOPT_READFUNCTION, readBody), set(CURLOPT_READDATA, self);
  set(CURLOPT_XFERINFOFUNCTION, noteTraffic), set(CURLOPT_XFERINFODATA, self), set(CURLOPT_NOPROGRESS, 0L);
}

// The options chosen here decide how curl treats the bodies of both sides; CURLOPT_CUSTOMREQUEST
// at the end replaces only the word in the request line. A GET with a body thus goes through
// POSTFIELDS and still says GET. HEAD needs NOBODY, or curl would wait for a body that never
// comes. POSTFIELDS isn't copied, so request_.body must stay unchanged during the call.
void Exchange::setBody() {
  const auto& method = call_.method;
  // POST, PUT and PATCH take this way even with an empty body, so that a length of 0 is announced.
  bool hasBody = call_.withBody && (!request_.body.empty() || method == "POST" || method == "PUT" || method == "PATCH");
  if (call_.withBody && request_.upload) {
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_INFILESIZE_LARGE, request_.uploadSize ? curl_off_t(*request_.uploadSize) : curl_off_t(-1));
  } else if (hasBody) {
    set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request_.body.size()));
    set(CURLOPT_POSTFIELDS, request_.body.data());
  } else if (method == "HEAD") {
    set(CURLOPT_NOBODY, 1L);
  }
  set(CURLOPT_CUSTOMREQUEST, method.c_str());
}

int millisecondsUntil(Clock::time_point time) {
  // Rounded up: with 0.3 ms left, a wait of 0 would make the loop in perform() spin until the time
  // is reached. A time gone by gives 0, and one without end is cut to INT_MAX, after which the
  // loop merely goes round again.
  auto left = std::chrono::ceil<std::chrono::milliseconds>(time - Clock::now()).count();
  return int(std::clamp<std::int64_t>(left, 0, INT_MAX));
}

// Returns curl's code for a transfer that ended, and an error only when the context or one of the
// limits ended it first.
Result<CURLcode> Exchange::perform(const Context& context) {
  struct Attached {
    explicit Attached(ClientHandles& handles) : handles(handles) {
      ::curl_multi_add_handle(handles.multi(), handles.easy());
    }
    // Runs on every way out, early returns included, so the easy handle is never left attached.
    ~Attached() {
      handles.rememberConnection();
      ::curl_multi_remove_handle(handles.multi(), handles.easy());
    }
    ClientHandles& handles;
  } attached(handles_);
  // Lets a cancellation interrupt the poll below; curl_multi_wakeup() may be called from another
  // thread. Declared after `attached`, the watch is gone before the handle is detached.
  auto watch = context.onCancel([multi = handles_.multi()] { ::curl_multi_wakeup(multi); });

  for (int running = 1; running > 0;) {
    // Asked before the limits, so that a cancelled call reports the context's cause and not a
    // timeout.
    if (context.ended()) return fail(context.cause());
    if (auto limit = nextLimit(); Clock::now() >= limit.end) return fail(at(Error(limit.error, errors::timedOut)));
    if (::curl_multi_perform(handles_.multi(), &running) != CURLM_OK) {
      handles_.discard();
      return CURLE_OUT_OF_MEMORY;
    }
    if (running == 0) break;
    if (request_.caughtUp) request_.caughtUp();
    // The limits are asked for anew, as the callbacks may just have received the head or moved
    // lastTraffic_. The context's deadline only shortens the wait; the check at the top of the
    // loop acts on it.
    auto end = std::min(nextLimit().end, context.deadline().value_or(Clock::time_point::max()));
    ::curl_multi_poll(handles_.multi(), nullptr, 0, millisecondsUntil(end), nullptr);
  }
  int left = 0;
  // One handle was attached and nothing runs any more, so its message is waiting. It is read
  // before `attached` removes the handle, which would drop the message.
  return ::curl_multi_info_read(handles_.multi(), &left)->data.result;
}

// A proxy looks up names by itself, but what is asked for must be public all the same. It may know names that nobody
// knows here.
Result<> Exchange::checkAddress(const Context& context) {
  onlyLooksUp_ = true;
  // The code is ignored: openSocket() gives out no socket during a look-up, so failing is the
  // normal end. Only a refusal counts, and a name that can't be resolved here goes on to the
  // proxy.
  TRY(perform(context));
  onlyLooksUp_ = false;
  return refusal_ ? fail(*refusal_) : Result<>();
}

// Picks the earliest limit that applies now. Say the head is due at 10 s, the whole at 60 s, the
// quiet time is 5 s and the last traffic was at 7 s: the head's limit comes first, and once the
// head is there, 12 s with "fell silent".
Exchange::Limit Exchange::nextLimit() const {
  Limit next{Clock::time_point::max(), ""};
  auto consider = [&](std::optional<Clock::time_point> end, const char* error) {
    if (end && *end < next.end) next = {*end, error};
  };
  consider(limits_.whole, "took too long");
  if (!hasHead_) consider(limits_.head, "no answer in time");
  // Before maySend() has run there is no time of last traffic to count from; connecting has its
  // own limit in curl.
  if (request_.quietTime && attempts_ > 0) consider(lastTraffic_ + *request_.quietTime, "fell silent");
  return next;
}

Error Exchange::at(const Error& error) const { return error.in(server()); }

std::string Exchange::server() const {
  // https on 443 shows the host alone, while https on 8443 or http on 443 shows the port as well.
  bool usual = url_.port == (url_.scheme == "https" ? 443 : 80);
  return usual ? url_.host : fmt::format("{}:{}", url_.host, url_.port);
}

Error Exchange::failure(CURLcode code) const {
  long systemError = 0, proxyStatus = 0;
  ::curl_easy_getinfo(handles_.easy(), CURLINFO_OS_ERRNO, &systemError);
  ::curl_easy_getinfo(handles_.easy(), CURLINFO_HTTP_CONNECTCODE, &proxyStatus);
  // The proxy's answer to CONNECT, such as 407; it stays 0 when no tunnel was asked for.
  if (proxyStatus >= 300) return at(Error(fmt::format("the proxy refuses with status {}", proxyStatus)));
  // Before it repeated the call: see maySend().
  if (attempts_ > 0 && (code == CURLE_COULDNT_CONNECT || code == CURLE_COULDNT_RESOLVE_HOST)) code = CURLE_GOT_NOTHING;
  switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST: return at(Error("host not found"));
    case CURLE_COULDNT_RESOLVE_PROXY: return at(Error("the proxy can't be reached"));
    case CURLE_COULDNT_CONNECT:
      if (!proxy_.empty()) return at(Error("the proxy can't be reached"));
      return at(systemError ? Error::ofSystem(int(systemError)) : Error("can't connect"));
    // The only timeout that curl itself is given is the one for connecting; the others are kept by
    // perform().
    case CURLE_OPERATION_TIMEDOUT: return at(Error("can't connect in time", errors::timedOut));
    case CURLE_GOT_NOTHING:
    // Without a refusal or an exception, this comes from maySend() declining to repeat a call.
    case CURLE_ABORTED_BY_CALLBACK: return at(Error("connection closed without an answer", errors::closed));
    case CURLE_PARTIAL_FILE: return at(Error("connection closed in the middle of the answer", errors::closed));
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR: return at(Error("connection lost", errors::closed));
    case CURLE_UNSUPPORTED_PROTOCOL:  // an answer without a head
    case CURLE_WEIRD_SERVER_REPLY: return at(Error("no HTTP answer"));
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CONNECT_ERROR: return at(Error(text::lower(reason_)));
    case CURLE_OUT_OF_MEMORY:  // what curl says of an endless line, too
      if (!hasHead_) return at(Error("head of the answer too long", errors::tooLarge));
      [[fallthrough]];
    default: return at(Error(text::lower(::curl_easy_strerror(code))));  // curl's longer texts may tell a password
  }
}

// curl repeats a call when a kept connection turns out to be closed. The server may have acted on it
// already, so that is only for calls that can be repeated.
bool Exchange::maySend() {
  constexpr std::string_view once[] = {"POST", "PATCH"};
  lastTraffic_ = Clock::now();
  // The first attempt goes through whatever the method. On a second one, GET and PUT go again, but
  // a POST only with an Idempotency-Key, by which a server can tell a repetition.
  return ++attempts_ == 1 || std::count(std::begin(once), std::end(once), call_.method) == 0 ||
         call_.headers.has("Idempotency-Key");
}

std::string textOf(const curl_sockaddr& address) {
  char text[NI_MAXHOST] = "";
  ::getnameinfo(&address.addr, address.addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

curl_socket_t Exchange::openSocket(const curl_sockaddr& to) {
  // The proxy itself may well have a private address, so it is exempt. During a look-up the
  // addresses are the server's own, even though proxy_ is set.
  bool isProxy = !onlyLooksUp_ && !proxy_.empty();
  if (request_.publicOnly && !isProxy && !isPublicAddress(&to.addr)) {
    refuse(Error(fmt::format("refusing to connect to blocked address {}", textOf(to)), errors::denied));
  }
  if (refusal_ || onlyLooksUp_) return CURL_SOCKET_BAD;  // a name with one such address gets no second chance
  // SOCK_CLOEXEC keeps the connection from being inherited by programs that this process starts.
  return ::socket(to.family, to.socktype | SOCK_CLOEXEC, to.protocol);
}

bool Exchange::onHeadLine(std::string_view line) {
  constexpr std::size_t longestHead = 1 << 20;
  lastTraffic_ = Clock::now();
  if (hasHead_ || isRedirect_) return true;  // lines after the body
  if ((headSize_ += line.size()) > longestHead)
    return refuse(at(Error("head of the answer too long", errors::tooLarge)));
  line = text::trim(line);
  if (line.empty()) return onHead();
  auto colon = line.find(':');
  // The status line is skipped by its start, because its reason phrase may contain a colon.
  if (colon == line.npos || line.starts_with("HTTP/")) return true;
  // Split at the first colon only: "X-Time: 10:30" gives the name "X-Time" and the value "10:30".
  answer_.headers.add(std::string(line.substr(0, colon)), text::trimmed(line.substr(colon + 1)));
  return true;
}

bool Exchange::onHead() {
  long status = 0;
  ::curl_easy_getinfo(handles_.easy(), CURLINFO_RESPONSE_CODE, &status);
  if (status < 200) {  // the real one is still to come
    // The headers of an interim answer such as 100 or 103 must not mix with those of the final
    // one.
    answer_.headers = {};
    return true;
  }
  answer_.status = int(status);
  constexpr int redirects[] = {301, 302, 303, 307, 308};
  isRedirect_ = request_.redirects > 0 && answer_.headers.has("Location") &&
                std::count(std::begin(redirects), std::end(redirects), answer_.status) != 0;
  // The receiver sees nothing of it, and hasHead_ stays false, so the limit for the head keeps
  // running while the redirect's body is skipped.
  if (isRedirect_) return true;
  hasHead_ = true;
  answer_.url = call_.url;
  // The pieces reach the receiver unpacked, so these two headers would no longer describe them.
  if (receiver_.decoded && answer_.headers.has("Content-Encoding")) {
    answer_.headers.remove("Content-Encoding");
    answer_.headers.remove("Content-Length");
  }
  auto accepted = receiver_.head ? receiver_.head(answer_) : Result<>();
  return accepted || refuse(accepted.error());
}

bool Exchange::onPiece(std::string_view bytes) {
  constexpr std::size_t longestSkipped = 64 << 10;  // what is read of a redirect, to keep its connection
  // A short body is read to its end; past 65,536 bytes the false ends the transfer, which run()
  // still takes as complete.
  if (isRedirect_) return (skipped_ += bytes.size()) <= longestSkipped;
  auto taken = receiver_.piece ? receiver_.piece(bytes) : Result<>();
  // Taken after the receiver returns: one that works for 20 s on a piece doesn't trip a quietTime
  // of 10 s.
  lastTraffic_ = Clock::now();  // the receiver's own time doesn't count
  return taken || refuse(taken.error());
}

std::size_t Exchange::readBody(char* buffer, std::size_t size) {
  auto given = request_.upload(buffer, size);
  // The server would wait for what is missing.
  if (given && *given == 0 && uploaded_ < request_.uploadSize.value_or(0)) given = fail("the upload ended too early");
  if (!given) {
    refuse(given.error());
    return CURL_READFUNC_ABORT;
  }
  lastTraffic_ = Clock::now();
  uploaded_ += *given;
  return *given;
}

bool Exchange::refuse(Error error) {
  // Later refusals are mostly consequences of the first, which is the one that the caller should
  // get. The false returned lets callbacks pass it straight on to stop curl.
  if (!refusal_) refusal_ = std::move(error);
  return false;
}

// Turns the call into the one that the redirect `answer` asks for.
Result<> follow(Call& call, const ClientResponse& answer, bool uploaded) {
  // The location may be relative, so it is resolved against the URL that was just asked.
  auto url = TRY(resolveURL(call.url, answer.headers.get("Location")));
  if (TRY(parseURL(url)).origin() != TRY(parseURL(call.url)).origin()) {
    // What was meant for one origin isn't shown to another. The removal lasts: a later redirect
    // back to the first origin goes without them too.
    for (auto secret : {"Authorization", "Cookie", "Host"}) call.headers.remove(secret);
  }
  call.url = std::move(url);
  // A 303 turns everything but HEAD into a GET, while 301 and 302 do so only for POST. A PUT
  // answered with 302 stays a PUT with its body, and 307 and 308 change no method.
  bool asksAnew = answer.status == 303 ? call.method != "HEAD" : answer.status <= 302 && call.method == "POST";
  if (asksAnew) {
    call.method = "GET";
    call.withBody = false;
    call.headers.remove("Content-Type");
    call.headers.remove("Content-Length");
  }
  // The upload function has already been read from and can't be rewound, whereas a body held in
  // the request can be sent again.
  if (call.withBody && uploaded) return fail("redirected after the upload");
  return {};
}

Result<ClientResponse> fetchThroughRedirects(const Context& context, const ClientRequest& request,
                                             const Receiver& receiver) {
  if (!isToken(request.method)) return fail("broken method");
  // `now` is captured once, so both limits count from the same moment, before the first server is
  // asked.
  auto after = [now = Clock::now()](std::optional<Duration> time) {
    return time ? std::optional(now + *time) : std::nullopt;
  };
  Limits limits{.head = after(request.headTime), .whole = after(request.time)};
  Call call{request.method, request.url, request.headers};
  for (int followed = 0;; ++followed) {
    // Repeated for every redirect, before anything is sent there; the addresses behind the name
    // are judged later, in openSocket().
    if (request.publicOnly) TRY(checkPublicURL(call.url));
    auto url = TRY(parseURL(call.url));
    if (url.scheme != "http" && url.scheme != "https")
      return fail("unsupported URL scheme {}", text::quote(url.scheme));
    // Holds `call` by reference, so follow() may change it only after run() has returned.
    Exchange exchange(request, call, std::move(url), receiver, limits);
    auto answer = TRY(exchange.run(context));
    if (!exchange.isRedirect()) return answer;
    // With `redirects` at 2, two are followed and the third ends here as "too many redirects (3)".
    if (followed == request.redirects) return fail("too many redirects ({})", followed + 1);
    TRY(follow(call, answer, bool(request.upload)));
  }
}

}  // namespace

Failure enough() { return fail(noMoreNeeded, "no more needed"); }

Result<ClientResponse> fetch(const Context& context, const ClientRequest& request) {
  // A part of a file, or of what somebody else shall decode, must come as it is.
  bool decoded = !request.headers.has("Range") && !request.headers.has("Accept-Encoding");
  std::string body;
  auto collect = [&](std::string_view bytes) -> Result<> {
    const auto longest = request.longestBody;
    // Subtracts instead of adding, so that no sum can overflow; the body never exceeds `longest`,
    // so the difference can't wrap either. With a limit of 10 and 8 bytes held, 3 more are refused
    // because 3 > 2.
    if (bytes.size() > longest - body.size()) return fail(errors::tooLarge, "answer longer than {} bytes", longest);
    body += bytes;
    return {};
  };
  auto answer = TRY(fetchThroughRedirects(context, request, {.piece = collect, .decoded = decoded}));
  // Filled in only now, so a call that fails halfway returns no partial body.
  answer.body = std::move(body);
  return answer;
}

Result<ClientResponse> fetch(const Context& context, const ClientRequest& request,
                             const std::function<Result<>(const ClientResponse& head)>& head,
                             const std::function<Result<>(std::string_view bytes)>& piece) {
  // Nothing is collected here, so longestBody doesn't apply; a receiver that wants a bound must
  // refuse by itself.
  return fetchThroughRedirects(context, request, {.head = head, .piece = piece, .decoded = request.packed});
}

}  // namespace pelora::http
