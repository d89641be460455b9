#include "wiki/document_text.h"

#include <gtest/gtest.h>

namespace pelora::wiki {
namespace {

std::string edited(const std::string& text, DocumentEdit edit) {
  edit.version = versionOf(text);
  auto after = editedText(edit, text);
  return after ? *after : "error: " + after.error().text();
}

TEST(DocumentText, AddressesStayUnlessAPartOfThemIsNamed) {
  const std::string text =
      "The holiday [form](https://a.de/form?kind=holiday), ![holiday](</files/my holiday.png> \"holiday\")\n\n"
      "| holiday@a.de | https://a.de/holidayのholiday |\n";
  const std::tuple<const char*, const char*, std::string> cases[] = {
      {"holiday", "leave",
       "The leave [form](https://a.de/form?kind=holiday), ![leave](</files/my holiday.png> \"leave\")\n\n"
       "| holiday@a.de | https://a.de/holidayのleave |\n"},
      {"=holiday", "=leave", text::replaceAll(text, "=holiday", "=leave")},
      {"a.de", "b.org", text::replaceAll(text, "a.de", "b.org")},
      {"files", "pictures", text::replaceAll(text, "files", "pictures")},
      {"The holiday [form](https://a.de/form?kind=holiday)", "No form", "No form" + text.substr(text.find(", !["))},
  };
  for (const auto& [replaced, written, after] : cases) {
    EXPECT_EQ(edited(text, {.markdown = written, .replaced = replaced, .isEverywhere = true}), after) << replaced;
  }
}

}  // namespace
}  // namespace pelora::wiki
