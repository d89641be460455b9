/*
 * Checks that replacePaths finds absolute paths within prose, links, quotes and shell commands,
 * and puts the callback's result in their place. Here the callback sets angle brackets around a
 * path, so that a case shows where it begins and ends.
 */
#include "base/paths_in_text.h"

#include <gtest/gtest.h>

#include "base/product_settings.h"
#include "base/text.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

TEST(PathsInText, EndWhereTheirNamesEnd) {
  fakes::Folder there;
  const auto found = there.path().string(), shell = text::replaceAll(found, " ", "\\ ");
  // Because this folder exists, the path runs on to "(2024)" before " and others"; "/new 1" exists
  // nowhere and ends at the blank.
  ASSERT_TRUE(fs::create_directory(there.path() / "My notes (2024)"));
  // Not created, but passed as known, so its blanks and parentheses belong to it, also when
  // written with %20 or backslashes. The callback gets it decoded.
  const std::string known = "/srv/Müller & Söhne (2024)";
  const std::pair<std::string, std::string> cases[] = {
      {"see " + known + "/a b, `" + known + "`", "see <" + known + "/a> b, `<" + known + ">`"},
      {"[a](/srv/M%C3%BCller%20&%20S%c3%b6hne%20(2024)/a) /srv/Müller\\ \\&\\ Söhne\\ \\(2024\\)/b",
       "[a](<" + known + "/a)> <" + known + "/b>"},
      {"[/srv/a](/srv/a)", "[</srv/a]>(</srv/a)>"},
      {"[a](<" + known + "/a>)", "[a](<<" + known + "/a>>)"},
      {found + "/My notes (2024) and others", "<" + found + "/My notes (2024)> and others"},
      {"(" + found + "/My notes (2024)), **" + found + "**", "(<" + found + "/My notes (2024)),> **<" + found + ">**"},
      {"in '" + found + "', " + found + "/new 1", "in '<" + found + ">', <" + found + "/new> 1"},
      {"ls " + shell + "/x y/z", "ls <" + shell + "/x> y/z"},
      {"'" + product::homeFolder().string() + "' is home", "'<" + product::homeFolder().string() + ">' is home"},
      {"-I/usr/include PATH=/bin:/x file:///etc/hosts >/dev/null",
       "-I</usr/include> PATH=</bin>:</x> file://</etc/hosts> ></dev/null>"},
      {"https://host/a, src/a.cpp, a-b/c, ./d 1 / 2 // or */ C:\\", ""},
  };
  // An empty expectation means that the text stays as it is, as with web addresses and relative
  // paths.
  for (const auto& [text, expected] : cases) {
    auto shown = replacePaths(text, {known}, [](std::string_view path) { return fmt::format("<{}>", path); });
    EXPECT_EQ(shown, expected.empty() ? text : expected);
  }
}

}  // namespace
}  // namespace pelora
