/*
 * Sends one finished render to a signed address with a PUT, streamed from an open descriptor. The
 * first two public functions check text alone and can run before any file is touched.
 * uploadVideoRender then opens the file, judges what it opened, sends it and finally compares its
 * status with the one taken at the start.
 */
#include "studio/workspace/publish.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/paths.h"
#include "base/text.h"
#include "bridge/cloud.h"
#include "http/client.h"
#include "http/url.h"

namespace pelora::studio {

namespace {

// `status` is taken at opening; its size is what the upload announces, and hasChanged compares
// against it.
struct RenderedVideo {
  Descriptor descriptor;
  struct stat status {};

  // Asks the descriptor, not the path, so it watches the very file being sent. The nanoseconds
  // catch a rewrite to the same size within one second. A failed fstat counts as a change.
  bool hasChanged() const {
    struct stat now {};
    return ::fstat(descriptor.number(), &now) != 0 || now.st_size != status.st_size ||
           now.st_mtim.tv_sec != status.st_mtim.tv_sec || now.st_mtim.tv_nsec != status.st_mtim.tv_nsec;
  }
};

// Judged once it is open: until then an agent could put a link in its place.
Result<RenderedVideo> openRender(const fs::path& workspace, const fs::path& file) {
  // Without O_NONBLOCK, opening a FIFO that has no writer would hang here before the check for a
  // regular file.
  RenderedVideo render{Descriptor(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC))};
  const auto& descriptor = render.descriptor;
  if (!descriptor) return fail("open render: {}", Error::ofSystem(errno).text());
  if (::fstat(descriptor.number(), &render.status) != 0 || !S_ISREG(render.status.st_mode)) {
    return fail("render is not a regular file");
  }
  std::error_code gone;
  // The kernel names the file really opened, links resolved, so the workspace must be canonical
  // too. If renders/a.mp4 links to /srv/b.mp4, this yields /srv/b.mp4, which is refused.
  auto opened = fs::read_symlink(fmt::format("/proc/self/fd/{}", descriptor.number()), gone);
  if (!isWithin(opened, fs::canonical(workspace, gone) / "renders")) {
    return fail("only files under renders/ can be published");
  }
  if (render.status.st_size == 0) return fail("render is empty");
  return render;
}

}  // namespace

// Compares whole parts with "..": renders/../media/a.mp4 is refused, renders/a..b.mp4 passes. So
// is renders/ alone, which names no file.
bool videoPublishRelativeAllowed(std::string_view file) {
  constexpr std::string_view renders = "renders/";
  auto path = text::withSlashes(text::trim(file));
  auto parts = text::split(path, "/");
  return path.starts_with(renders) && path.size() > renders.size() && !text::isOneOf("..", parts);
}

Result<> validateVideoPublishTarget(std::string_view url, std::string_view domain) {
  auto target = http::parseURL(text::trim(url));
  if (!target) return fail("upload URL is not a valid URL");
  if (target->scheme != "https") return fail("upload URL must be https");
  // The leading dot of `domain` matters: with .example.com, a.example.com passes but
  // badexample.com doesn't.
  if (!target->host.ends_with(domain)) return fail("upload URL must point at object storage");
  return {};
}

Result<std::uint64_t> uploadVideoRender(const Context& context, const fs::path& workspace, const fs::path& file,
                                        std::string_view uploadURL, std::string_view contentType) {
  auto render = TRY(openRender(workspace, file));
  auto size = std::uint64_t(render.status.st_size);
  // Each call goes on from the descriptor's own offset, and may return less than asked for; zero
  // means the end.
  auto read = [&](char* buffer, std::size_t room) -> Result<std::size_t> {
    auto count = ::read(render.descriptor.number(), buffer, room);
    if (count < 0) return fail(Error::ofSystem(errno));
    return std::size_t(count);
  };
  http::ClientRequest request{.method = "PUT",
                              .url = text::trimmed(uploadURL),
                              // A storage that refuses says so before it has got gigabytes.
                              .headers = {{"Content-Type", std::string(contentType)}, {"Expect", "100-continue"}},
                              .upload = read,
                              .uploadSize = size,
                              .time = 2h,
                              .longestBody = 1 << 20};
  auto reply = TRY_IN("upload render", http::fetch(context, request));
  if (!reply.succeeded()) {
    // The cut at 512 bytes may fall inside a character, so the text is repaired after it.
    auto reason = text::trim(std::string_view(reply.body).substr(0, 512));
    return fail("storage rejected the upload (HTTP {}): {}", reply.status, text::repair(reason));
  }
  TRY_IN("upload render", checkReply(reply));  // somebody on the way may want a sign-in
  // Can only be known at the end: the storage has taken the bytes by now, but they may mix two
  // states of the file.
  if (render.hasChanged()) return fail("the render changed while it was uploaded; publish it again");
  return size;
}

}  // namespace pelora::studio
