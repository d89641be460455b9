// Stands in for the service with a small wiki, so that the bridge can be tried without an account.
#include <cstdio>

#include "base/json.h"
#include "base/product_settings.h"
#include "base/times.h"
#include "bridge/stop_signals.h"
#include "fakes/cloud_skills.h"
#include "markup/markdown_to_editor.h"

using namespace pelora;

namespace {

constexpr int sampleUser = 1;  // looks after the product space

// As the bridge's configuration and its /auth route take it.
struct SignIn {
  std::string apiBase;
  std::string accessToken = fakes::Cloud::usualToken;
  std::uint64_t tenantID = 1, userID = sampleUser;

  void members(auto&& json) {
    json("api_base", apiBase);
    json("access_token", accessToken);
    json("tenant_id", tenantID);
    json("user_id", userID);
  }
};

// Stands above all others: people write something, and look for it the next time.
fakes::CloudDocument welcome() {
  auto now = Time::now().text();
  return {.id = 1,
          .title = "This is a sample wiki",
          .body = markup::markdownToEditor("The company is made up, and nothing you do here reaches anybody. Search, "
                                           "read, write, and let an agent look things up.\n\nWhat you write is gone "
                                           "when you start `./run` again: the sample begins anew each time."),
          .summary = "Try what you like. What you write here is gone at the next start.",
          .createdAt = now,
          .updatedAt = now};
}

}  // namespace

int main() {
  Context context;
  StopSignals signals(context);
  auto wiki = fakes::readSampleWiki(SAMPLE_WIKI);
  if (!wiki) {
    fmt::print(stderr, "sample wiki: {}\n", wiki.error().text());
    return 1;
  }
  wiki->documents.push_back(welcome());
  fakes::Cloud cloud;
  cloud.signIn(fakes::Cloud::usualToken, sampleUser);
  cloud.setSpaces(wiki->spaces);
  cloud.setDocuments(wiki->documents);
  // The bridge reports a missing ruleset as a failure; an empty one changes nothing.
  cloud.setConfiguration(product::cloud::permissionRuleset, 0, "");
  fakes::CloudSkills skills(cloud);
  skills.set({{1, "tone", "Tone", "How we write", "Write short sentences. Address the reader.", "always_on"},
              {2, "release-notes", "Release notes", "What belongs into release notes",
               "Name what users can do now, the most useful first. Leave out what only developers see."}});
  fmt::print("{}\n{}\n", cloud.apiBase(), json::encode(SignIn{cloud.apiBase()}));
  (void)std::fflush(stdout);

  Waiter waiter(context);
  while (waiter.wait()) {
  }
}
