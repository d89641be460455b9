/*
 * Brings a release from the service into the cache. installBundle() fetches the archive into
 * memory, checks its size and hash against the manifest, unpacks it into a staging folder and
 * renames that into place; the markers change last, so a failure before that leaves them as they
 * were. Whether the manifest fits this shell is for the caller to judge first. Installs of the
 * same version share one staging folder and must not run at the same time.
 */
#include "shell/web/download.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/crypto.h"
#include "base/paths.h"
#include "base/secrets.h"
#include "base/zip_archive.h"
#include "http/client.h"
#include "shell/web/cache.h"

namespace pelora::shell {

namespace {

constexpr auto answerTime = 20s;

// A release has some hundred files and unpacks to some ten megabytes.
constexpr std::uint64_t mostBytes = 1 << 30;
constexpr std::size_t mostFiles = 50'000;

void removeFolder(const fs::path& folder) {
  std::error_code ignored;
  fs::remove_all(folder, ignored);
}

http::ClientRequest requestFor(const ShellSettings& settings, std::string url) {
  http::ClientRequest request;
  request.url = std::move(url);
  request.headers.set("User-Agent", settings.productName);
  request.headTime = request.quietTime = answerTime;
  request.redirects = 5;
  request.authorities = settings.authorities;
  return request;
}

// The release's archive, as its publisher made it.
Result<std::string> fetchArchive(const Context& context, const ShellSettings& settings,
                                 const BundleManifest& manifest) {
  int status = 0;
  std::uint64_t received = 0;
  std::string bytes;
  auto head = [&](const http::ClientResponse& answer) -> Result<> {
    status = answer.status;
    return {};
  };
  auto piece = [&](std::string_view more) -> Result<> {
    received += more.size();
    if (received > mostBytes) return fail(errors::tooLarge, "more than {} bytes", mostBytes);
    // What goes beyond the announced size is counted but not stored, so the error can give the
    // number received: with 100 bytes announced, pieces of 60 and 60 leave 60 stored and 120
    // received.
    if (received <= manifest.sizeBytes) bytes += more;
    return {};
  };
  auto answer = http::fetch(context, requestFor(settings, manifest.url), head, piece);
  // Looked at before the error: when the body of a refusal also breaks off, the status says more.
  if (status >= 300) return fail("bundle status: {}", status);
  if (!answer) return fail(answer.error().in(status == 0 ? "fetch bundle" : "read bundle bytes"));
  if (received != manifest.sizeBytes) {
    return fail("bundle size mismatch: expected {}, received {}", manifest.sizeBytes, received);
  }
  if (toHex(sha256(bytes)) != manifest.sha256) return fail("bundle SHA-256 mismatch");
  return bytes;
}

Result<> checkSize(const ZipArchive& archive) {
  std::uint64_t left = mostBytes;
  if (archive.entries().size() > mostFiles) return fail("more than {} entries", mostFiles);
  for (const auto& entry : archive.entries()) {
    // Subtracting from what is left can't overflow, as a sum of sizes could. This runs before
    // anything is written.
    if (entry.size > left) return fail("more than {} bytes", mostBytes);
    left -= entry.size;
  }
  return {};
}

Result<> writeEntry(ZipArchive::Content content, const fs::path& file) {
  Descriptor descriptor(::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (!descriptor) return fail(Error::ofSystem(errno).in("create"));
  std::vector<char> buffer(64 << 10);
  while (auto size = TRY_IN("read entry", content.read(buffer.data(), buffer.size()))) {
    TRY_IN("write", files::writeAll(descriptor.number(), {buffer.data(), size}));
  }
  return {};
}

// Makes `folder` a complete release, or removes it again.
Result<> unpack(std::string_view archive, const BundleManifest& manifest, const fs::path& folder) {
  // An interrupted attempt may have left files here, which would mix with the new ones.
  removeFolder(folder);
  TRY_IN("mkdir staging", files::makeFolders(folder));
  auto made = [&]() -> Result<> {
    TRY_IN("extract", extractBundleZip(archive, folder));
    TRY_IN("extracted bundle is invalid", validateBundleTree(folder));
    // Comes last, so that it also replaces a file of this name from the archive;
    // validateCachedBundle() later reads it to see if the release still fits.
    TRY_IN("write bundle metadata", files::replace(folder / bundleMetadataFile, json::encode(manifest)));
    return {};
  }();
  if (!made) removeFolder(folder);
  return made;
}

// Puts the complete release in `staging` into use. Until the last step the old one stays active.
Result<> activate(const fs::path& cache, const fs::path& staging, const std::string& version) {
  auto folder = cache / version, old = fs::path(staging) += ".old";
  removeFolder(old);
  // Before the renames, so that a crash doesn't leave the final name on files whose content never
  // reached the disk.
  files::writeToDisk(staging);
  std::error_code error, missing;
  // A full folder can't be renamed over, so one of the same version, such as a damaged one fetched
  // again, steps aside. When there is none, the error is ignored.
  fs::rename(folder, old, missing);  // pages may be using it: it is away for an instant only
  fs::rename(staging, folder, error);
  if (error) return fail("rename staging: {}", error.message());
  removeFolder(old);
  // In this order a stop in between leaves "active" on the old release, which is whole and still
  // in its place.
  if (auto active = readBundleMarker(cache, "active")) TRY(writeBundleMarker(cache, "previous", *active));
  return writeBundleMarker(cache, "active", version);
}

}  // namespace

Result<BundleManifest> fetchBundleManifest(const Context& context, const ShellSettings& settings) {
  auto answer = TRY_IN("fetch manifest", http::fetch(context, requestFor(settings, settings.bundleManifestURL)));
  if (answer.status >= 300) return fail("manifest status: {}", answer.status);
  return TRY_IN("parse manifest", readBundleManifest(answer.body));
}

Result<> installBundle(const Context& context, const ShellSettings& settings, const BundleManifest& manifest,
                       const fs::path& cache) {
  auto archive = TRY(fetchArchive(context, settings, manifest));
  // Inside the cache, so that the renames stay within one folder; the dot in front keeps
  // removeOtherBundles() away.
  auto staging = cache / fmt::format(".staging-{}", manifest.version);
  TRY(unpack(archive, manifest, staging));
  return activate(cache, staging, manifest.version);
}

Result<> extractBundleZip(std::string_view bytes, const fs::path& folder) {
  auto archive = TRY_IN("open zip", ZipArchive::inMemory(bytes));
  TRY_IN("open zip", checkSize(archive));
  for (std::size_t i = 0; i < archive.entries().size(); ++i) {
    auto content = TRY_IN(fmt::format("zip entry {}", i), archive.content(i));
    const auto& name = archive.entries()[i].name;
    if (!staysInside(name)) continue;
    auto place = folder / fs::path(name).lexically_normal();
    if (name.ends_with('/') || name.ends_with('\\')) {
      TRY_IN("mkdir", files::makeFolders(place));
    } else {
      // An archive need not list a folder before its files, or at all.
      TRY_IN("mkdir parent", files::makeFolders(place.parent_path()));
      TRY(writeEntry(std::move(content), place));
    }
  }
  return {};
}

}  // namespace pelora::shell
