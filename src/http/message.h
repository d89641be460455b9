#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/result.h"
#include "base/times.h"

namespace pelora::http {

// Header lines in the order in which they were set. Names match in any case.
class Headers {
 public:
  using Line = std::pair<std::string, std::string>;

  Headers() = default;
  Headers(std::initializer_list<Line> lines) : lines_(lines) {}

  std::string_view get(std::string_view name) const;  // the first one; empty when there is none
  bool has(std::string_view name) const;
  void set(std::string_view name, std::string value);  // replaces all of that name
  void add(std::string name, std::string value);
  void remove(std::string_view name);

  auto begin() const { return lines_.begin(); }
  auto end() const { return lines_.end(); }

 private:
  std::vector<Line> lines_;
};

// A body that arrives piece by piece.
class BodyStream {
 public:
  virtual ~BodyStream() = default;
  // Waits for bytes and puts up to `size` of them into `buffer`; 0 at the end of the body.
  virtual Result<std::size_t> read(char* buffer, std::size_t size) = 0;
};

std::unique_ptr<BodyStream> bodyOf(std::string text);

// One request to a handler. It knows no connection: a socket, a test or another part of the program
// may have made it.
struct Request {
  std::string method = {};
  std::string path = {};     // decoded, without the query
  std::string query = {};    // as sent, without "?"
  std::string rawPath = {};  // as sent: "%2F" in it is part of a name, while "/" parts two
  Headers headers = {};
  Context context = {};  // ends when the caller hangs up, also while the handler is silent
  std::shared_ptr<BodyStream> stream = bodyOf({});
  std::vector<std::pair<std::string, std::string>> places = {};  // what stands in the path for each {name} of its route

  // The value of a place in the path, else the decoded one of a query parameter; empty when it is missing.
  std::string parameter(std::string_view name) const;

  // The whole body. Fails with errors::tooLarge when it has more than `limit` bytes.
  Result<std::string> body(std::size_t limit = std::size_t(64) << 20) const;
};

// A connection whose bytes are the handler's own business, after start() with status 101.
class RawConnection {
 public:
  virtual ~RawConnection() = default;
  virtual Result<std::size_t> read(const Context& context, char* buffer, std::size_t size) = 0;  // 0: hung up
  virtual Result<> write(const Context& context, std::string_view bytes) = 0;                    // all of them
};

// Where a handler's answer goes. Set the headers, start() once, then write. An answer that is never
// flushed goes out whole, with its Content-Length, when the handler returns; one that is flushed is
// a stream, whose size the client knows when the handler has set Content-Length. Only one thread at a
// time may use it.
class ResponseWriter {
 public:
  virtual ~ResponseWriter() = default;

  virtual Headers& headers() = 0;
  virtual void start(int status) = 0;                  // only the first call counts; write() starts with 200
  virtual Result<> write(std::string_view bytes) = 0;  // fails when nobody reads any more

  // Sends what has been written. A writer that only collects keeps it.
  virtual Result<> flush() { return {}; }

  // Ends an answer that can't be finished, so that the client doesn't take it for whole.
  virtual void breakOff() {}

  // Hands over the connection, where there is one. From then on its end is for the handler to read; the
  // request's context tells nothing about the client any more. It hangs up once the handler has
  // returned and let go of it.
  virtual Result<std::shared_ptr<RawConnection>> takeOver() { return fail("this transport has no connection"); }
};

using Handler = std::function<void(Request& request, ResponseWriter& reply)>;

std::string_view reasonPhrase(int status);  // "Not Found"; empty when unknown
bool isToken(std::string_view text);        // whether it can be a method or a header's name
std::string dateText(Time time);            // "Sun, 06 Nov 1994 08:49:37 GMT"
std::string percentDecode(std::string_view text, bool plusIsSpace = false);
std::string percentEncode(std::string_view text);  // all but letters, digits and "-._~"

}  // namespace pelora::http
