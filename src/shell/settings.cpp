#include "shell/settings.h"

#include <re2/re2.h>

#include "base/product_settings.h"
#include "base/version.h"

namespace pelora::shell {

namespace {

// Releases are signed with the key that belongs to this one; whoever publishes them puts theirs here.
constexpr char releaseKey[] =
    "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXk6IENFQjNFRjRGREIxRTUxQ0UKUldUT1VSN2JUKyt6emhNSXJ3M2ZTeWRQSzlx"
    "MGdoUHVyVHBiWTVCQU9CMWV3VTdGWTZ3MEdSdmoK";

}  // namespace

ShellSettings builtInSettings() {
  return {
      .version = version,
      .updateEndpoint = fmt::format("{}/desktop/latest/updater.json", product::serviceOrigin),
      .updatePublicKey = releaseKey,
      .bundleManifestURL = fmt::format("{}/desktop-bundle/v2/manifest.json", product::serviceOrigin),
  };
}

bool isOutsideLink(std::string_view address) {
  // A letter, digit or underscore of any script, then at least one character more.
  static const RE2 rule(R"(^(?:mailto:|tel:\+?|https?://)[\pL\pM\p{Nd}\p{Nl}\p{Pc}].)");
  return RE2::PartialMatch(address, rule);
}

}  // namespace pelora::shell
