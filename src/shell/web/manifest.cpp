/*
 * Turns the JSON text of a web bundle's manifest into a record and decides whether this shell may
 * use the release it describes. Reading checks the form: which members are there, and how often.
 * Validation then compares the values with the shell's own version, protocol, capabilities and
 * manifest address, and stops at the first that doesn't fit, so its error names one reason. They
 * are separate calls: a manifest that could be read has not been validated yet.
 */
#include "shell/web/manifest.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "http/url.h"
#include "shell/updates/semantic_version.h"

namespace pelora::shell {

namespace {

template <class Record>
void readStrictly(json::Reader& reader, Record& record) {
  // The names met so far at this level. A nested record is read by a call of its own with its own
  // set, so a name may stand once in the manifest and once more inside its requirements.
  std::set<std::string, std::less<>> seen;
  reader.readObject([&](std::string_view name) {
    bool known = false;
    record.members([&]<class Value>(std::string_view member, Value& value) {
      if (member != name) return;
      known = true;
      if (!seen.emplace(name).second) return reader.fail(fmt::format("{} given twice", name));
      // Of all JSON values null alone begins with an n, so the next character is enough to tell.
      if (reader.peek() == 'n') return reader.fail(fmt::format("{} is null", name));
      if constexpr (std::is_same_v<Value, BundleRequirements>) {
        readStrictly(reader, value);
      } else {
        reader.read(value);
      }
    });
    // Unknown members are no error, but their value has to be consumed before the next name can be
    // read.
    if (!known) reader.skip();
  });
  record.members([&](std::string_view member, auto&) {
    if (!seen.contains(member) && member != "requiredNativeCapabilities")
      reader.fail(fmt::format("{} is missing", member));
  });
}

bool isSafeIdentifier(std::string_view version) {
  static constexpr std::string_view allowed = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz._-";
  // The version becomes the name of a folder. No slash is allowed, which keeps it to one path
  // component; the two dot names consist of allowed characters and need tests of their own.
  return !version.empty() && version != "." && version != ".." && version.find_first_not_of(allowed) == version.npos;
}

Result<> checkShellVersion(const std::string& minimum, const std::string& own) {
  auto version = TRY_IN(fmt::format("invalid desktop shell version {}", own), SemanticVersion::parse(own));
  // An equal version is enough: a minimum of 1.4.0 admits 1.4.0 and refuses 1.3.9.
  if (version < TRY_IN("invalid minimum shell version", SemanticVersion::parse(minimum))) {
    return fail("desktop {} or newer is required", minimum);
  }
  return {};
}

Result<> checkProtocol(std::uint32_t minimum, std::uint32_t maximum) {
  if (minimum < 1 || minimum > maximum) return fail("bundle shell protocol range is invalid");
  // The shell speaks one protocol, which has to lie within the range, both ends included: 2 to 4
  // suits a shell of 2, 3 or 4.
  if (minimum > shellProtocol || maximum < shellProtocol) {
    return fail("desktop shell protocol {}-{} does not overlap required {}-{}", shellProtocol, shellProtocol, minimum,
                maximum);
  }
  return {};
}

Result<> checkChannel(const std::string& address, const std::string& manifestAddress) {
  auto url = TRY_IN("bundle URL", http::parseURL(address));
  auto channel = TRY_IN("manifest URL", http::parseURL(manifestAddress));
  if (url.scheme != "https" || url.host != channel.host || !url.target.starts_with("/desktop-bundle/v2/")) {
    return fail("bundle URL is outside the trusted v2 channel");
  }
  return {};
}

}  // namespace

Result<BundleManifest> readBundleManifest(std::string_view text) {
  BundleManifest manifest;
  json::Reader reader(text);
  readStrictly(reader, manifest);
  if (reader.peek() != 0) reader.fail("unexpected text after the manifest");
  TRY(reader.finish());
  return manifest;
}

Result<> validateBundleManifest(const BundleManifest& manifest, const ShellSettings& settings) {
  const auto& needs = manifest.requirements;
  if (manifest.schemaVersion != bundleManifestSchema) {
    return fail("unsupported bundle manifest schema {}", manifest.schemaVersion);
  }
  if (!isSafeIdentifier(manifest.version)) return fail("bundle version is not a safe cache identifier");
  TRY(checkShellVersion(needs.minimumShellVersion, settings.version));
  TRY(checkProtocol(needs.minimumShellProtocol, needs.maximumShellProtocol));
  for (const auto& needed : needs.requiredNativeCapabilities) {
    if (std::find(nativeCapabilities.begin(), nativeCapabilities.end(), needed) == nativeCapabilities.end()) {
      return fail("desktop capability is unavailable: {}", needed);
    }
  }
  if (text::isBlank(manifest.released) || text::isBlank(manifest.sourceRevision)) {
    return fail("bundle release metadata is incomplete");
  }
  if (manifest.sizeBytes == 0) return fail("bundle size must be positive");
  if (manifest.sha256.size() != 64 || manifest.sha256.find_first_not_of("0123456789abcdef") != std::string::npos) {
    return fail("bundle SHA-256 must be 64 lower-case hexadecimal characters");
  }
  return checkChannel(manifest.url, settings.bundleManifestURL);
}

}  // namespace pelora::shell
