/*
 * Checks that giveFolder puts a working directory of the conversation's own into a request that
 * names none, and that removeOld clears away such folders once they are empty and old. Both work
 * below the fixture's temporary data folder.
 */
#include "agents/turns/conversation_folders.h"

#include <set>

#include "fakes/folder.h"
#include "fakes/need.h"

namespace pelora::agents {
namespace {

using fakes::need;

struct ConversationFolders : testing::Test {
  // Takes a copy, since giveFolder writes the folder into the request: the caller's stays without
  // one, and a second call has to find the same folder again.
  fs::path folderOf(runtime::ExecutionRequest request) {
    need(giveFolder(request, config));
    return request.workingDirectory;
  }

  fakes::Folder data;
  const Config config{.localDataDir = data.path().string()};
};

TEST_F(ConversationFolders, BelongToOneConversationOfOneAccount) {
  std::set<fs::path> folders;
  for (const auto* service : {"https://a", "https://b"}) {
    for (std::uint64_t tenant : {1, 2}) {
      for (const auto* conversation : {"42", "../../42", "43"}) {
        const runtime::ExecutionRequest request{
            .tenantID = tenant, .userID = 1, .logicalConversationID = conversation, .service = service};
        auto folder = folderOf(request);
        EXPECT_EQ(folder.parent_path(), conversationFolders(config));
        EXPECT_EQ(folderOf(request), folder);
        folders.insert(folder);
      }
    }
  }
  // 2 services * 2 tenants * 3 conversations, with "../../42" still a direct child and apart from
  // "42".
  EXPECT_EQ(folders.size(), 12u);
  EXPECT_EQ(folderOf({.workingDirectory = "/home/ann/app"}), "/home/ann/app");
}

TEST_F(ConversationFolders, GoWhenNobodyHasUsedThemForADay) {
  auto empty = folderOf({.logicalConversationID = "1"}), used = folderOf({.logicalConversationID = "2"});
  need(files::replace(used / "notes.md", "Ours"));
  auto age = [&] {
    for (const auto& folder : {empty, used}) fs::last_write_time(folder, fs::last_write_time(folder) - 25h);
  };
  age();
  // Asking again must renew the folder's time, which age() has just set 25 hours back.
  folderOf({.logicalConversationID = "1"});
  removeOld(conversationFolders(config));
  EXPECT_TRUE(fs::exists(empty)) << "a turn works there";
  age();
  removeOld(conversationFolders(config));
  EXPECT_FALSE(fs::exists(empty));
  EXPECT_TRUE(fs::exists(used / "notes.md"));
}

}  // namespace
}  // namespace pelora::agents
