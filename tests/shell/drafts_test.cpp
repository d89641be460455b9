#include "shell/web/drafts.h"

#include <gmock/gmock.h>

#include "fakes/folder.h"
#include "shell/running_shell.h"

using testing::HasSubstr;
using testing::Not;

namespace pelora::shell {
namespace {

class StoredDrafts : public testing::Test {
 protected:
  std::string ofNextStart() const { return Drafts({.appData = folder.path()}).asModule(); }

  fakes::Folder folder;
  fs::path files = folder.path() / "drafts";
  Drafts drafts{{.appData = folder.path()}};
};

TEST_F(StoredDrafts, AreThereAtTheNextStart) {
  drafts.keep("draft/https://api.example.com/1/7/5", R"({"title":"Über \"uns\""})");
  drafts.keep("draft.6", R"({"title":"b"})");
  ASSERT_TRUE(drafts.store());
  EXPECT_EQ(ofNextStart(), R"(export default {"draft.6":{"title":"b"},
"draft/https://api.example.com/1/7/5":{"title":"Über \"uns\""},
};
)");
  drafts.keep("draft.6", "null");
  ASSERT_TRUE(drafts.store());
  EXPECT_THAT(ofNextStart(), Not(HasSubstr("draft.6")));

  // What others have done to a file harms no other draft, and nobody removes it.
  ASSERT_TRUE(files::create(files / "draft.7.json", "{\"title"));
  testing::internal::CaptureStderr();
  EXPECT_THAT(ofNextStart(), AllOf(HasSubstr("uns"), Not(HasSubstr("draft.7"))));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("draft.7.json"));
  EXPECT_TRUE(fs::exists(files / "draft.7.json"));
}

TEST_F(StoredDrafts, WaitForADiskThatRefusesThem) {
  drafts.keep("draft.5", "1");
  ASSERT_TRUE(drafts.store());
  const auto obstacle = files / "draft%2Fa%2F5.json/x";  // a folder that has the file's name
  ASSERT_TRUE(files::makeFolders(obstacle));
  drafts.keep("draft/a/5", "1");  // whose it is has become known
  drafts.keep("draft.5", "null");
  EXPECT_FALSE(drafts.store());
  EXPECT_THAT(ofNextStart(), HasSubstr("draft.5")) << "it must not go before it has its new name";
  drafts.keep("draft/a/5", "2");
  fs::remove_all(obstacle.parent_path());
  ASSERT_TRUE(drafts.store());
  EXPECT_EQ(ofNextStart(), "export default {\"draft/a/5\":2,\n};\n");
}

TEST_F(StoredDrafts, ComeFromThePage) {
  RunningShell running([this](auto& desktop) {
    desktop.desktop.place.appData = folder.path();
    desktop.desktop.whileClaiming = [this] {
      drafts.keep("draft.4", "1");
      EXPECT_TRUE(drafts.store());
    };
  });
  EXPECT_EQ(running.invoke("keep_draft", R"({"name":"draft.5","draft":{"title":"a"}})"), "null");
  EXPECT_EQ(running.invoke("keep_draft", R"({"name":"draft.6","draft":{}})", "quick-capture"), "null");
  EXPECT_EQ(running.invoke("keep_draft", R"({"name":"draft.6","draft":null})"), "null");
  auto ofNextPage = running.desktop.pages.request("/_nuxt/stored_drafts.js");
  EXPECT_EQ(running.invoke("store_drafts"), "null");
  EXPECT_EQ(ofNextPage.body, ofNextStart());
  EXPECT_EQ(ofNextStart(), "export default {\"draft.4\":1,\n\"draft.5\":{\"title\":\"a\"},\n};\n");
}

}  // namespace
}  // namespace pelora::shell
