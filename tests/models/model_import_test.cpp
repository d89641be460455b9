/*
 * Imports model files from one temporary folder into another and checks the ids they get, what
 * then lies in the target folder, and the errors. import() folds id and error into one string, so
 * that a table can hold either. found() gives names together with contents, which shows a replaced
 * file or a leftover as well as a missing one.
 */
#include "models/model_import.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "fakes/folder.h"
#include "models/model_folders.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

namespace pelora::models {
namespace {

class ModelImportTest : public testing::Test {
 protected:
  fs::path put(const std::string& name, std::string_view text) {
    auto file = own.path() / name;
    EXPECT_TRUE(files::makeFolders(file.parent_path()));
    EXPECT_TRUE(files::replace(file, text));
    fs::last_write_time(file, fs::file_time_type::clock::now() - 1h);  // nobody writes it any more
    return file;
  }
  // The id, or the error.
  std::string import(const fs::path& model, const fs::path& projector = {}) {
    auto id = importModel(Context(), folder, model, projector);
    return id ? *id : id.error().text();
  }
  std::vector<std::string> found() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder)) {
      names.push_back(entry.path().filename().string() + "=" + files::read(entry.path()).value_or("?"));
    }
    return names;
  }

  fakes::Folder own, other;
  // Nothing here creates this folder, so the first import has to. Until then found() would throw,
  // as there is nothing to iterate over.
  const fs::path folder = other.path() / "models" / "imported";
};

TEST_F(ModelImportTest, TheFileNamesTheModel) {
  // Letters become small, and a run of other characters becomes one hyphen, with none left at the
  // ends: the bytes of "öß" give one, " (" another, and ")" goes. An underscore stays. If nothing
  // remains, as with "+++", the id is "imported".
  const std::pair<const char*, const char*> names[] = {
      {"My Model.GGUF", "my-model"},
      {"Llama_3.1-8B.gguf", "llama_3-1-8b"},
      {"+++.gguf", "imported"},
      {"--Größe (neu).gguf", "gr-e-neu"},
  };
  for (const auto& [file, id] : names) EXPECT_EQ(import(put(file, "GGUF")), id);
}

TEST_F(ModelImportTest, NoImportReplacesAnotherModel) {
  EXPECT_EQ(import(put("a.gguf", "GGUF first")), "a");
  auto second = import(put("b/a.gguf", "GGUF second"), put("eyes", "GGUF eyes"));
  EXPECT_THAT(second, MatchesRegex("a-[0-9a-f]{6}"));
  EXPECT_THAT(found(), UnorderedElementsAre("a.gguf=GGUF first", second + ".gguf=GGUF second",
                                            second + ".mmproj.gguf=GGUF eyes"));

  // The same source path with new contents gets the same id again, so the suffix does not depend
  // on what the file contains.
  EXPECT_EQ(import(put("b/a.gguf", "GGUF third")), second);
  EXPECT_THAT(found(), UnorderedElementsAre("a.gguf=GGUF first", second + ".gguf=GGUF third"))
      << "its projector was another's";
}

TEST_F(ModelImportTest, AFailureLeavesAllAsItWas) {
  EXPECT_EQ(import(put("a.gguf", "GGUF first")), "a");
  EXPECT_THAT(import(put("b/a.gguf", "GGUF second")), HasSubstr("a-"));
  auto before = found();
  Context ended;
  ended.cancel();
  // The id is one that is already imported, so a cancelled import that had begun to write would
  // show in found().
  EXPECT_FALSE(importModel(ended, folder, own.path() / "b/a.gguf"));
  auto pipe = own.path() / "pipe.gguf";
  // Opening a pipe to read waits for a writer, and here there is none. The import must refuse it
  // by its type, or the test would hang.
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  auto huge = put("huge.gguf", "GGUF");
  // One TiB more than is free, so the size alone must lead to the refusal.
  fs::resize_file(huge, files::freeDiskBytesAt(own.path()) + (std::uint64_t(1) << 40));  // takes no room itself
  const std::tuple<fs::path, fs::path, const char*> cases[] = {
      {"", "", "import: empty model path"},
      {put("a.bin", ""), "", "import: model file must end in .gguf, got a.bin"},
      {own.path() / "none.gguf", "", "import: stat model: no such file or directory"},
      {put("c.gguf/file", "").parent_path(), "", "c.gguf is a directory"},
      {own.path() / "b/a.gguf", own.path() / "none", "import: stat mmproj: no such file or directory"},
      {own.path() / "b/a.gguf", own.path(), "is a directory"},
      {pipe, "", "pipe.gguf is not a regular file"},
      {own.path() / "b/a.gguf", pipe, "pipe.gguf is not a regular file"},
      {put("page.gguf", "<html>"), "", "import: page.gguf is not a GGUF model"},
      {own.path() / "b/a.gguf", own.path() / "page.gguf", "import: page.gguf is not a GGUF model"},
      {huge, "", "MiB free on the disk"},
  };
  for (const auto& [model, projector, error] : cases) EXPECT_THAT(import(model, projector), HasSubstr(error));
  EXPECT_EQ(found(), before);
}

}  // namespace
}  // namespace pelora::models
