#include "agents/providers/attachment_loader.h"

#include "base/crypto.h"
#include "base/secrets.h"
#include "bridge/cloud.h"
#include "http/file_serving.h"
#include "http/origins.h"
#include "http/url.h"

namespace pelora::agents {

namespace {

constexpr std::size_t longestAttachment = 32 << 20;

struct ManagedFileURLResponse {
  std::uint64_t id = 0;
  std::string name, contentType, url;

  void members(auto&& json) {
    json("ID", id);
    json("Name", name);
    json("ContentType", contentType);
    json("URL", url);
  }
};

Result<std::uint64_t> managedAttachmentFileID(std::string_view reference) {
  auto digits = text::trim(reference);
  for (std::string_view prefix : {"file:", "file-", "asset:"}) {
    if (digits.starts_with(prefix)) digits.remove_prefix(prefix.size());
  }
  auto id = text::toNumber<std::uint64_t>(digits).value_or(0);
  if (id == 0) return fail("attachment reference is invalid");
  return id;
}

// The service may name any place for its files, but only a service on this machine one without encryption.
Result<> validateManagedAttachmentURL(std::string_view text, std::string_view apiBase) {
  auto url = http::parseURL(text);
  if (!url || url->host.empty() || url->hasLogin) return fail("attachment URL is invalid");
  if (url->scheme == "https") return {};
  auto service = http::parseURL(apiBase);
  bool local = url->scheme == "http" && http::isLoopbackHost(url->host) && service && service->host == url->host;
  if (!local) return fail("attachment URL must use HTTPS");
  return {};
}

std::string_view managedAttachmentExtension(std::string_view mediaType) {
  static constexpr std::pair<std::string_view, std::string_view> extensions[] = {{"image/png", ".png"},
                                                                                 {"image/jpeg", ".jpg"},
                                                                                 {"image/gif", ".gif"},
                                                                                 {"image/webp", ".webp"},
                                                                                 {"application/pdf", ".pdf"}};
  for (const auto& [known, extension] : extensions) {
    if (text::sameIgnoringCase(mediaType, known)) return extension;
  }
  return ".bin";
}

bool fits(std::string_view kind, std::string_view mediaType) {
  if (kind == "image") return text::sameIgnoringCase(mediaType.substr(0, 6), "image/");
  return kind != "pdf" || text::sameIgnoringCase(mediaType, "application/pdf");
}

Result<ManagedFileURLResponse> askForURL(const Context& context, const CloudSession& session, std::uint64_t id) {
  auto request = session.request("GET", fmt::format("/file/{}/url", id));
  request.time = 60s;
  request.longestBody = 1 << 20;
  auto response = session.fetch(context, request);
  if (!response && !response.error().is(errors::signInExpired)) return fail("attachment metadata is unavailable");
  if (!response || response->status != 200) return fail("attachment metadata was rejected");
  auto file = json::decode<ManagedFileURLResponse>(response->body);
  if (!file || file->id != id || text::isBlank(file->url)) return fail("attachment metadata is invalid");
  return file;
}

Result<std::string> download(const Context& context, const std::string& url) {
  auto response = http::fetch(context, {.url = url, .time = 60s, .longestBody = longestAttachment});
  bool tooLong = !response && response.error().is(errors::tooLarge);
  if (!response && !tooLong) return fail("attachment download failed");
  if (!tooLong && response->status != 200) return fail("attachment download was rejected");
  if (tooLong || response->body.empty()) return fail("attachment exceeds the supported size");
  return std::move(response->body);
}

}  // namespace

Result<TurnFile> loadAttachment(const Context& context, Bridge& bridge, const fs::path& root, const Account& account,
                                const runtime::AttachmentRef& attachment) {
  auto id = TRY(managedAttachmentFileID(attachment.id));
  auto session = sessionOf(*bridge.config());
  if (session.account.service.empty() || session.token.empty()) {
    return fail("sign in to Pelora before using cloud attachments");
  }
  if (session.account != account) return fail("somebody else has signed in");
  auto file = TRY(askForURL(context, session, id));
  if (!attachment.contentType.empty() && !text::sameIgnoringCase(attachment.contentType, file.contentType)) {
    return fail("attachment metadata changed");
  }
  TRY(validateManagedAttachmentURL(file.url, session.account.service));

  TurnFile loaded{.mediaType = text::trimmed(file.contentType)};
  loaded.bytes = TRY(download(context, file.url));
  const auto found = http::mediaTypeOf({}, std::string_view(loaded.bytes).substr(0, 512));
  if (loaded.mediaType.empty()) loaded.mediaType = found;
  if (!fits(attachment.kind, loaded.mediaType)) return fail("attachment content type is invalid");
  if (attachment.kind == "image") {
    // Models refuse other pictures, and those that aren't of the type they are said to be: in every later turn, too,
    // since a picture stays in its conversation.
    bool isReadable = text::isOneOf(found, {"image/png", "image/jpeg", "image/gif", "image/webp"});
    if (!isReadable) return fail("This picture can't be read. Use PNG, JPEG, GIF or WebP.");
    loaded.mediaType = found;
  }

  auto name = toHex(sha256(fmt::format("{}:{}", id, loaded.mediaType)));
  const auto folder = root / "attachments";
  loaded.path = folder / name.append(managedAttachmentExtension(loaded.mediaType));
  if (!files::makeFolders(folder)) return fail("attachment staging directory is unavailable");
  // An agent may be reading the earlier copy.
  if (!files::replace(loaded.path, loaded.bytes)) return fail("attachment could not be staged");
  return loaded;
}

}  // namespace pelora::agents
