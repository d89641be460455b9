/*
 * Checks how a list of folders becomes the list of installed models, and how a model is found by
 * its id and its files removed. The fixture fills a temporary folder with files of a chosen size,
 * and listed() turns each model found into one line, so that a test compares a whole listing, its
 * order included.
 */
#include "models/model_folders.h"

#include <gmock/gmock.h>

#include "fakes/folder.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace pelora::models {
namespace {

class ModelFoldersTest : public testing::Test {
 protected:
  void put(const std::string& name, std::size_t size = 1) {
    auto file = folder.path() / name;
    ASSERT_TRUE(files::makeFolders(file.parent_path()));
    ASSERT_TRUE(files::replace(file, std::string(size, 'x')));
  }

  // Each as "id kind size source", with "+" for a projector.
  std::vector<std::string> listed() {
    std::vector<std::string> lines;
    auto models = listInstalled(folders);
    for (const auto& model : *models) {
      lines.push_back(fmt::format("{} {} {}{} {}", model.id, model.kind, model.sizeBytes,
                                  model.mmprojPath.empty() ? "" : "+", model.source));
    }
    return lines;
  }

  fakes::Folder folder;
  // The empty path and the missing folder must be passed over, since listed() takes the result
  // without asking for an error. The bundled folder stands before the one that contains it and so
  // wins for an id found in both.
  const std::vector<SourceDir> folders = {
      {}, {folder.path() / "bundled", "bundled"}, {folder.path() / "missing", "imported"}, {folder.path(), "registry"}};
};

TEST_F(ModelFoldersTest, AModelIsAFileNamedAfterItsId) {
  put("sees.gguf", 10);
  put("sees.mmproj.gguf", 5);
  put("lonely.mmproj.gguf");
  put("Upper.gguf");
  put("coming.gguf.partial");
  put("._sees.gguf");
  put("notes.txt");
  put("folder.gguf/inside.gguf");
  put("whisper.bin", 7);
  put("both.bin", 7);
  put("both.gguf", 3);
  fs::create_symlink(folder.path() / "sees.gguf", folder.path() / "elsewhere.gguf");
  fs::create_symlink("nowhere", folder.path() / "broken.gguf");
  // The 15 is 10 bytes of model plus 5 of projector, and a link counts with the 10 bytes of its
  // target. For "both" the .gguf file wins over the .bin one. Capitals sort first.
  EXPECT_THAT(listed(), ElementsAre("Upper llm 1 registry", "both llm 3 registry", "elsewhere llm 10 registry",
                                    "sees llm 15+ registry", "whisper speech 7 registry"));
}

TEST_F(ModelFoldersTest, TheFirstFolderCounts) {
  put("chat.gguf", 2);
  put("bundled/chat.gguf", 3);
  EXPECT_THAT(listed(), ElementsAre("chat llm 3 bundled"));
  put("file");
  // A path that is there but is no folder fails the whole listing, unlike a missing one.
  EXPECT_THAT(listInstalled({{folder.path(), "registry"}, {folder.path() / "file", "imported"}}).error().text(),
              HasSubstr("read " + (folder.path() / "file").string() + ": not a directory"));
}

TEST_F(ModelFoldersTest, OnlyInstalledLanguageModelsCanChat) {
  put("chat.gguf");
  put("ears.bin");
  Config config;
  config.localModelsDir = folder.path();
  EXPECT_EQ(findInstalledModel(config, "chat")->modelPath, folder.path() / "chat.gguf");
  const std::pair<const char*, const char*> refused[] = {
      {"", "empty model id"},
      {"ears", R"(model "ears" is not a chat model)"},
      {"other", R"(model "other" not installed; visit Setup → Local Models)"},
  };
  for (const auto& [id, error] : refused) EXPECT_EQ(findInstalledModel(config, id).error().text(), error);

  EXPECT_TRUE(removeFiles(folder.path() / "chat.gguf", {}));
  // The model is gone by now and the projector never was there, yet removing them succeeds.
  EXPECT_TRUE(removeFiles(folder.path() / "chat.gguf", folder.path() / "chat.mmproj.gguf"));
  EXPECT_FALSE(findInstalledModel(config, "chat"));
}

}  // namespace
}  // namespace pelora::models
