#include "http/download.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "base/text.h"
#include "http/client.h"

namespace pelora::http {

namespace {

constexpr ErrorKind restartFresh{"restart download fresh"};

// What networks and services answer in a file's place is shorter: a page to sign in on, or an apology. So much is kept
// in memory before it may replace what an earlier download has left.
constexpr std::size_t longestNotice = 1 << 20;

constexpr std::uint64_t leftFree = 1 << 30;  // on the disk, for the work of agents

// What an answer with such a notice calls itself; empty when it may be the file.
std::string_view noticeIn(const ClientResponse& answer) {
  auto type = text::lower(answer.headers.get("Content-Type"));
  if (type.starts_with("text/html")) return "a web page";
  return type.starts_with("application/") && type.find("json") != type.npos ? "a message" : "";
}

// The way of one file from its server to its place.
class Transfer {
 public:
  Transfer(const Context& context, const Download& wanted) : context_(context), wanted_(wanted) {}

  Result<Downloaded> run();

 private:
  Result<Descriptor> openPartial();
  Result<> resumePartial();
  Result<> fetchFrom(std::uint64_t start);
  Result<> onHead(const ClientResponse& answer, std::uint64_t start);
  Result<> onPiece(std::string_view bytes);
  Result<> store();
  void removePartial();
  bool isWhole() const { return toHex(hash_.digest()) == wanted_.sha256; }
  void report(std::string_view phase, std::int64_t total, double percent) const;
  void reportDownloading();

  const Context& context_;
  const Download& wanted_;
  const fs::path partial_ = wanted_.target.string() + std::string(partialSuffix);

  Descriptor file_;           // what has arrived; locked
  std::uint64_t stored_ = 0;  // how much is in it
  std::string unwritten_;     // what has arrived since
  std::uint64_t size_ = 0;    // with that
  Sha256 hash_;               // of it all
  std::uint64_t longest_ = 0;
  std::int64_t total_ = -1;
  Clock::time_point reported_;
};

Result<Downloaded> Transfer::run() {
  const auto& target = wanted_.target;
  if (wanted_.sha256.empty()) return fail("sha mismatch for {}", target.filename().string());
  file_ = TRY_IN("open", openPartial());
  auto there = sha256OfFile(context_, target);
  if (there && toHex(*there) == wanted_.sha256) {
    std::error_code unknown;
    (void)files::remove(partial_);
    return Downloaded{.size = fs::file_size(target, unknown), .wasHere = true};
  }
  TRY(resumePartial());
  const bool wasHere = isWhole();
  if (!wasHere) {
    auto fetchOnce = [this](std::uint64_t start) {
      auto fetched = fetchFrom(start);
      (void)::ftruncate(file_.number(), off_t(stored_));  // gives back what onHead() has reserved
      return fetched;
    };
    auto fetched = fetchOnce(size_);
    if (!fetched && fetched.error().is(restartFresh)) fetched = fetchOnce(0);
    TRY(fetched);
  }
  if (wanted_.beforePlacing) TRY(wanted_.beforePlacing());
  ::fchmod(file_.number(), 0644);
  TRY_IN("rename", files::moveIntoPlace(file_, partial_, target));
  return Downloaded{.size = size_, .wasHere = wasHere};
}

// Waits until no other download writes it.
Result<Descriptor> Transfer::openPartial() {
  while (true) {
    auto file = TRY(files::lock(context_, partial_));
    struct stat held {};
    struct stat named {};
    ::fstat(file.number(), &held);
    bool isThere = ::stat(partial_.c_str(), &named) == 0 && held.st_ino == named.st_ino;
    if (isThere) return file;  // else the other one has put it in its place
  }
}

// Goes on behind what an earlier download has left.
Result<> Transfer::resumePartial() {
  auto size = hash_.addFile(context_, partial_);
  if (context_.ended()) return fail(context_.cause());
  if (!size) hash_ = Sha256();
  size_ = size.value_or(0);
  if (::ftruncate(file_.number(), off_t(size_)) != 0 || ::lseek(file_.number(), off_t(size_), SEEK_SET) < 0) {
    return fail(Error::ofSystem(errno).in("open"));
  }
  stored_ = size_;
  return {};
}

Result<> Transfer::fetchFrom(std::uint64_t start) {
  ClientRequest request{.url = wanted_.url, .quietTime = 120s, .redirects = 10, .publicOnly = wanted_.publicOnly};
  if (start > 0) request.headers.set("Range", fmt::format("bytes={}-", start));

  bool answered = false;
  Result<> taken;  // an error of this end has its whole text already
  auto head = [&](const ClientResponse& answer) {
    answered = true;
    return taken = onHead(answer, start);
  };
  auto piece = [&](std::string_view bytes) { return taken = onPiece(bytes); };
  auto answer = fetch(context_, request, head, piece);
  TRY(taken);
  if (!answer && size_ > stored_) TRY(store());
  if (!answer && context_.ended()) return fail(context_.cause());
  if (!answer) return fail(answer.error().in(answered ? "read body" : "download " + wanted_.url));

  reportDownloading();
  report("verifying", std::int64_t(size_), 100);
  if (isWhole()) return store();
  if (start == 0) removePartial();
  unwritten_.clear();
  size_ = stored_;
  if (start > 0) return fail(restartFresh, "{}", restartFresh.name);
  return fail("sha mismatch for {}", wanted_.target.filename().string());
}

Result<> Transfer::onHead(const ClientResponse& answer, std::uint64_t start) {
  const auto& url = wanted_.url;
  auto notice = noticeIn(answer);
  if (answer.succeeded() && !notice.empty()) return fail("download {}: {} came in its place", url, notice);
  // A server that knows no ranges, or has fewer bytes than are here.
  if (answer.status == 416 || (answer.status == 200 && start > 0)) return fail(restartFresh, "{}", restartFresh.name);
  if (!answer.succeeded()) return fail("download {}: status {}", url, answer.status);

  if (start == 0) hash_ = Sha256();
  size_ = start;
  unwritten_.clear();
  auto length = text::toNumber<std::uint64_t>(answer.headers.get("Content-Length"));
  auto free = files::freeDiskBytesAt(partial_) + (stored_ - start);
  auto room = free - std::min(free, leftFree);
  if (length.value_or(0) > room) {
    return fail("download {}: {} MiB needed, with 1 GiB for all else, and {} MiB free on the disk", url,
                (*length >> 20) + (leftFree >> 20), free >> 20);
  }
  total_ = length ? std::int64_t(size_ + *length) : -1;

  // A body without a length may never end, and what a length tells may be nonsense.
  longest_ = size_ + length.value_or(room);
  if (wanted_.longest > 0) longest_ = std::min(longest_, wanted_.longest);
  // Else another download is promised the same room. Not every file system can do that.
  if (length) (void)::fallocate(file_.number(), FALLOC_FL_KEEP_SIZE, 0, off_t(longest_));
  reported_ = Clock::now();
  return {};
}

Result<> Transfer::onPiece(std::string_view bytes) {
  if (size_ + bytes.size() > longest_) {
    removePartial();
    return fail(errors::tooLarge, "download {}: no end after {} MiB", wanted_.url, longest_ >> 20);
  }
  hash_.add(bytes);
  unwritten_ += bytes;
  size_ += bytes.size();
  if (unwritten_.size() > longestNotice) TRY(store());
  if (Clock::now() - reported_ > 100ms) reportDownloading();
  return {};
}

// Replaces what was there beyond the place where the answer begins.
Result<> Transfer::store() {
  auto end = off_t(size_ - unwritten_.size());
  bool replaces = stored_ != std::uint64_t(end);
  if (replaces && (::ftruncate(file_.number(), end) != 0 || ::lseek(file_.number(), end, SEEK_SET) < 0)) {
    return fail(Error::ofSystem(errno).in("write"));
  }
  TRY_IN("write", files::writeAll(file_.number(), unwritten_));
  unwritten_.clear();
  stored_ = size_;
  return {};
}

// For bytes that turned out to be wrong. Those of an earlier download stay as long as nothing has replaced them.
void Transfer::removePartial() {
  if (stored_ == size_ - unwritten_.size()) (void)files::remove(partial_);
}

void Transfer::reportDownloading() {
  reported_ = Clock::now();
  report("downloading", total_, total_ > 0 ? double(size_) / double(total_) * 100 : 0);
}

void Transfer::report(std::string_view phase, std::int64_t total, double percent) const {
  if (wanted_.report) wanted_.report({wanted_.name, phase, std::int64_t(size_), total, percent});
}

}  // namespace

Result<Downloaded> download(const Context& context, const Download& wanted) { return Transfer(context, wanted).run(); }

}  // namespace pelora::http
