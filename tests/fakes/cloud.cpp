/*
 * Plays the cloud's HTTP interface on a local port, with accounts, documents, spaces and
 * configurations held in memory. Each request under the API path goes through answer, which
 * records it, checks its token and picks a handler: a test's replacement first, then the built-in
 * one, then a 404. Tests prepare the data from their own thread and read back what was asked with
 * calls. Since the server's threads use the same data, access to it goes through mutex_, which is
 * released before a reply is written.
 */
#include "fakes/cloud.h"

#include <stdexcept>

#include "base/product_settings.h"
#include "base/times.h"
#include "fakes/patience.h"
#include "http/replies.h"
#include "markup/editor_to_markdown.h"

namespace pelora::fakes {

namespace {

// apiBase adds this and answer takes it off again, so routes, replacements and recorded calls hold
// paths without it.
constexpr std::string_view apiPath = "/api";

struct Configuration {
  std::string body;
  int version = 0;

  void members(auto&& json) {
    json("Body", body);
    json("Version", version);
  }
};

struct MarkdownDocument {
  std::string title, body;

  void members(auto&& json) {
    json("Title", title);
    json("Body", body);
  }
};

// Anything but this exact scheme, with its capital and one space, gives an empty token.
std::string tokenOf(const http::Request& request) {
  auto authorization = request.headers.get("Authorization");
  constexpr std::string_view scheme = "Bearer ";
  return authorization.starts_with(scheme) ? std::string(authorization.substr(scheme.size())) : std::string();
}

// The number at the end of "/document/5"; 0 when there is none.
std::int64_t numberOf(std::string_view path) {
  // Without a slash, rfind gives npos and adding 1 wraps to 0, so the whole text is read as the
  // number.
  return text::toNumber<std::int64_t>(path.substr(path.rfind('/') + 1)).value_or(0);
}

}  // namespace

Cloud::Cloud() : server_([this](auto& request, auto& reply) { answer(request, reply); }) {
  auto answerSpaces = [this](auto& request, auto& reply) {
    std::unique_lock lock(mutex_);
    // Copied under the lock and written after it, so a slow reader does not hold up other
    // requests. The token is known here, because answer has checked it.
    auto spaces = accounts_[tokenOf(request)].spaces;
    lock.unlock();
    http::writeJSON(reply, 200, spaces);
  };
  // One handler serves three paths; it finds the right text by the path of the request.
  auto answerConfiguration = http::with(&Cloud::answerConfiguration, *this);
  const std::pair<std::string_view, http::Handler> all[] = {
      {product::cloud::documents, http::with(&Cloud::answerDocuments, *this)},
      {product::cloud::spaces, answerSpaces},
      {product::cloud::systemPrompt, answerConfiguration},
      {product::cloud::permissionRuleset, answerConfiguration},
      {product::cloud::commandLineTools, answerConfiguration},
      {product::cloud::deviceKey, answers(200, "{}")},
      {"/chat/{conversation}/append", answers(200, "{}")},
  };
  // The routes must be in place before the server listens, or an early request would find none.
  for (const auto& [path, handler] : all) (void)own_.add({"", std::string(path), handler});
  if (auto listening = server_.listen(); !listening) throw std::runtime_error(listening.error().text());
}

std::string Cloud::apiBase() const { return fmt::format("http://127.0.0.1:{}{}", server_.port(), apiPath); }

// A token is accepted as soon as it has an account, and setDocuments and setSpaces create one as
// well. The user given here becomes the creator of documents added with this token.
void Cloud::signIn(const std::string& token, std::int64_t userID) {
  std::lock_guard lock(mutex_);
  accounts_[token].userID = userID;
}

// Replaces all documents of the account; of two with the same id, the later stays. Answers
// remembered for earlier idempotency keys are kept.
void Cloud::setDocuments(std::vector<CloudDocument> documents, const std::string& token) {
  std::lock_guard lock(mutex_);
  auto& held = accounts_[token].documents;
  held.clear();
  for (auto& document : documents) held.insert_or_assign(document.id, std::move(document));
}

void Cloud::setSpaces(std::vector<CloudSpace> spaces, const std::string& token) {
  std::lock_guard lock(mutex_);
  accounts_[token].spaces = std::move(spaces);
}

// Looks the token up without creating an account, which would make it valid. It takes the lock
// itself, so callers must not hold it.
std::vector<CloudDocument> Cloud::documents(const std::string& token) const {
  std::lock_guard lock(mutex_);
  std::vector<CloudDocument> documents;
  if (auto account = accounts_.find(token); account != accounts_.end()) {
    for (const auto& [id, document] : account->second.documents) documents.push_back(document);
  }
  return documents;
}

// These documents appear in the listing of every account, ahead of its own, but cannot be fetched
// by their number.
void Cloud::generateDocuments(std::size_t count) {
  std::lock_guard lock(mutex_);
  generated_ = count;
}

void Cloud::setConfiguration(std::string_view path, int version, std::string body) {
  std::lock_guard lock(mutex_);
  configurations_[std::string(path)] = json::encode(Configuration{std::move(body), version});
}

// An empty handler brings the built-in answer back. The routes are built anew from the map, so a
// second replacement for a path takes the place of the first.
void Cloud::replace(const std::string& path, http::Handler handler) {
  std::lock_guard lock(mutex_);
  replacements_[path] = std::move(handler);
  replaced_ = {};
  for (const auto& [each, replacement] : replacements_) {
    if (replacement) (void)replaced_.add({"", each, replacement});
  }
}

// Waits until enough calls to the path have arrived; an empty path counts them all. When patience
// runs out it returns what there is, so asking for 2 may give 1, and the caller has to check the
// size.
std::vector<Cloud::Call> Cloud::calls(std::string_view path, std::size_t atLeast) const {
  std::vector<Call> found;
  auto isThere = [&] {
    // This may run several times during the wait, and without clearing, calls found earlier would
    // be there twice.
    found.clear();
    for (const auto& call : calls_) {
      if (path.empty() || call.path == path) found.push_back(call);
    }
    return found.size() >= atLeast;
  };
  std::unique_lock lock(mutex_);
  called_.wait_until(lock, *patience().deadline(), isThere);
  return found;
}

void Cloud::answer(http::Request& request, http::ResponseWriter& reply) {
  if (!request.path.starts_with(apiPath)) return http::writeText(reply, 404, "404 page not found");
  request.path.erase(0, apiPath.size());
  auto body = request.body();
  if (!body) return;  // the caller has hung up
  // Reading has used up the stream, so the handler gets a new one with the same body.
  request.stream = http::bodyOf(*body);

  http::Handler handler;
  {
    // The handler is chosen under the lock but runs after it: several handlers take the lock
    // themselves, and one that hangs would stop all other requests.
    std::lock_guard lock(mutex_);
    // Recorded before the token is checked, so refused requests show up in calls too. A test may
    // see the call before its reply is written.
    calls_.push_back({request.method, request.path, request.query, request.headers, std::move(*body)});
    called_.notify_all();
    // This comes before the replacements, so even a replaced path needs a known token.
    if (!accounts_.contains(tokenOf(request))) {
      handler = answers(401, R"({"error":"the access token is not valid"})");
    } else if (auto replaced = replaced_.find(request.method, request.path).route) {
      handler = replaced->handler;
    } else if (auto own = own_.find(request.method, request.path).route) {
      handler = own->handler;
    } else {
      handler = answers(404, R"({"error":"there is nothing here"})");
    }
  }
  handler(request, reply);
}

void Cloud::answerDocuments(http::Request& request, http::ResponseWriter& reply) {
  if (request.method == "POST") return writeDocument(request, reply);
  if (request.path == product::cloud::documents) return listDocuments(tokenOf(request), reply);
  // A copy of the documents, so the one found can be used without the lock.
  auto all = documents(tokenOf(request));
  auto found = std::find_if(all.begin(), all.end(), [&](auto& one) { return one.id == numberOf(request.path); });
  if (found == all.end()) return http::writeError(reply, 404, "document not found");
  if (request.parameter("format") != "markdown") return http::writeJSON(reply, 200, *found);
  http::writeJSON(reply, 200, MarkdownDocument{found->title, markup::editorToMarkdown(found->body)});
}

void Cloud::listDocuments(const std::string& token, http::ResponseWriter& reply) const {
  auto written = documents(token);
  std::unique_lock lock(mutex_);
  auto generated = generated_;
  lock.unlock();

  // The list is sent in pieces of about 256 KiB, so that a very long one need not be held in
  // memory as a whole.
  constexpr std::size_t pieceSize = 256 << 10;
  reply.headers().set("Content-Type", "application/json");
  std::string piece = "[";
  for (std::size_t i = 0; i < generated + written.size(); ++i) {
    if (i > 0) piece += ',';
    // Generated documents come first: with 3 of them, i = 3 is written[0].
    piece += json::encode(i < generated ? generatedDocument(i) : written[i - generated]);
    if (piece.size() < pieceSize) continue;
    // A failed write ends the listing, as there is no use in encoding the rest.
    if (!reply.write(piece) || !reply.flush()) return;
    piece.clear();
  }
  (void)reply.write(piece += "]\n");
}

void Cloud::writeDocument(http::Request& request, http::ResponseWriter& reply) {
  std::string key(request.headers.get("Idempotency-Key"));
  if (key.empty()) return http::writeError(reply, 400, "Idempotency-Key is missing");
  auto changed = change(tokenOf(request), key, request.path, *request.body());
  if (!changed)
    return http::writeError(reply, changed.error().is(errors::notFound) ? 404 : 400, changed.error().text());
  http::writeJSONText(reply, 200, std::move(*changed));
}

// Adds a document, or changes the members of one that are given. Who asks again gets the same answer,
// and nothing more is done.
Result<std::string> Cloud::change(const std::string& token, const std::string& key, std::string_view path,
                                  std::string_view members) {
  std::lock_guard lock(mutex_);
  auto& account = accounts_[token];
  // The key alone decides, so a repeated one gets the first answer even if the path or members
  // differ now.
  if (auto before = account.written.find(key); before != account.written.end()) return before->second;
  bool adds = path == product::cloud::documents;
  auto& documents = account.documents;
  // A new document gets the highest id plus 1: after 1 and 5 comes 6, and the first one gets 1.
  auto id = !adds ? numberOf(path) : documents.empty() ? 1 : documents.rbegin()->first + 1;
  if (!adds && !documents.contains(id)) return fail(errors::notFound, "document not found");

  auto now = Time::now().text();
  // Reading into a copy of the stored document leaves members that are not given as they were. If
  // reading fails, nothing has been stored and the key is not remembered, so it can be used again.
  auto document = adds ? CloudDocument{.createdByID = account.userID, .createdAt = now} : documents[id];
  json::Reader reader(members);
  reader.read(document);
  TRY(reader.finish());
  // Set after reading, so that the members sent cannot change the id or the time of the update.
  document.id = id;
  document.updatedAt = now;
  documents[id] = document;
  return account.written[key] = json::encode(document);
}

void Cloud::answerConfiguration(http::Request& request, http::ResponseWriter& reply) const {
  std::string text;
  {
    std::lock_guard lock(mutex_);
    auto found = configurations_.find(request.path);
    if (found != configurations_.end()) text = found->second;
  }
  if (text.empty()) return http::writeError(reply, 404, "not found");
  http::writeJSONText(reply, 200, std::move(text));
}

// Sends no reply and keeps the request open until the wait on its context ends.
http::Handler hangs() {
  return [](http::Request& request, http::ResponseWriter&) {
    Waiter waiter(request.context);
    while (waiter.wait()) {
    }
  };
}

// Announces the full length but sends half, rounded down: of 7 bytes, 3. The caller can tell from
// this that the reply is incomplete.
http::Handler cutsOff(std::string body) {
  return [body = std::move(body)](http::Request&, http::ResponseWriter& reply) {
    reply.headers().set("Content-Type", "application/json");
    reply.headers().set("Content-Length", std::to_string(body.size()));
    (void)reply.write(std::string_view(body).substr(0, body.size() / 2));
    (void)reply.flush();
  };
}

// The handler owns its body and can answer any number of requests with it.
http::Handler answers(int status, std::string body) {
  return [status, body = std::move(body)](http::Request&, http::ResponseWriter& reply) {
    http::writeJSONText(reply, status, body);
  };
}

}  // namespace pelora::fakes
