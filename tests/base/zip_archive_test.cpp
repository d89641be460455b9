/*
 * Checks reading zip archives, from memory and from a file, made by a fake writer. contentOf reads
 * one entry to its end and passes on any failure, so the tests can compare contents of sound
 * archives and expect errors from damaged ones.
 */
#include "base/zip_archive.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/zip.h"

namespace pelora {
namespace {

Result<std::string> contentOf(const ZipArchive& archive, std::size_t entry) {
  auto content = TRY(archive.content(entry));
  std::string all;
  // So small that long entries take many reads: 100,000 bytes need at least 14,286. A read of 0
  // bytes is the end.
  char buffer[7];
  while (auto size = TRY(content.read(buffer, sizeof buffer))) all.append(buffer, size);
  return all;
}

TEST(ZipArchive, GivesEntriesInTheirOrder) {
  auto bytes = fakes::zipOf({{"b\\c.txt", "stored"}, {"a/", ""}, {"a/long", std::string(100'000, 'x')}});
  fakes::Folder folder;
  auto file = folder.path() / "archive.zip";
  ASSERT_TRUE(files::create(file, bytes));
  for (auto& archive : {ZipArchive::inMemory(bytes), ZipArchive::open(file)}) {
    ASSERT_TRUE(archive) << archive.error().text();
    ASSERT_EQ(archive->entries().size(), 3u);
    EXPECT_EQ(archive->entries()[0].name, "b\\c.txt");
    EXPECT_EQ(archive->entries()[2].size, 100'000u);
    EXPECT_EQ(contentOf(*archive, 0), "stored");
    EXPECT_EQ(contentOf(*archive, 2), std::string(100'000, 'x'));
  }
  EXPECT_FALSE(ZipArchive::open(folder.path() / "missing.zip"));
}

TEST(ZipArchive, RefusesWhatIsBroken) {
  auto whole = fakes::zipOf({{"file", std::string(1000, 'x')}});
  // Overwrites bytes of the entry's record in the central directory, counted from its signature.
  // By the zip format, 8 holds the flags, 10 the compression method, 16 the checksum and 24 the
  // unpacked size, lowest byte first; "\x0A\0\0\0" thus announces 10 bytes instead of 1000.
  auto withRecord = [&](std::size_t offset, std::string_view bytes) {  // what the directory says of the file
    return std::string(whole).replace(whole.find("PK\x01\x02") + offset, bytes.size(), bytes);
  };
  struct {
    const char* fault;
    std::string archive;
  } cases[] = {
      {"no archive", "<html>not found</html>"},
      {"empty", ""},
      {"cut off", whole.substr(0, whole.size() - 30)},
      {"directory gone", withRecord(0, "XXXX")},
      {"wrong checksum", withRecord(16, "\x01\x02\x03\x04")},
      {"longer than announced", withRecord(24, std::string_view("\x0A\0\0\0", 4))},
      {"encrypted", withRecord(8, std::string_view("\x01\0", 2))},
      {"unknown compression", withRecord(10, std::string_view("\x0C\0", 2))},
  };
  for (const auto& [fault, bytes] : cases) {
    // Opens and reads in one go, since some faults may not show before the content is read.
    auto content = [&]() -> Result<std::string> {
      auto archive = TRY(ZipArchive::inMemory(bytes));
      return contentOf(archive, 0);
    }();
    EXPECT_FALSE(content) << fault;
  }
}

}  // namespace
}  // namespace pelora
