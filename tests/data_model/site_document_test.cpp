/*
 * Pins the exact text encodeSite writes for a site's sections, the faults it refuses them with and
 * its limits, then checks flattenSections and the built-in templates. Most encoding tests start
 * from JSON: encode decodes it into sections and hands back either the written document or the
 * error's text, so one string comparison covers success and refusal alike. The limits test builds
 * its nodes in memory instead, because it needs exact depths, counts and sizes.
 */
#include "data_model/site_document.h"

#include <gtest/gtest.h>

#include "data_model/site_templates.h"

namespace pelora::data_model {
namespace {

std::string encode(std::string_view text) {
  auto sections = json::decode<std::vector<SectionNode>>(text);
  if (!sections) return "unreadable: " + sections.error().text();
  auto encoded = encodeSite(*sections);
  return encoded ? *encoded : encoded.error().text();
}

// The wrapping section takes the id "s", so a node given here may not use it unless the test wants
// a duplicate.
std::string encodeNodes(std::string_view nodes) {
  return encode(fmt::format(R"([{{"id":"s","children":{}}}])", nodes));
}

TEST(SiteDocument, IsWrittenInOneFixedForm) {
  EXPECT_EQ(encode("[]"), R"({"version":2,"sections":[]})");
  // Members come out in one order whatever order they came in, and the keys of props are sorted by
  // byte: "Content" stands before "b". Numbers are rewritten, 0.50 to 0.5 and 1e21 to 1e+21. A
  // rowHeight of 0 and a keepOnMobile of false are dropped, but an opacity of 0 stays. The image
  // comes out as a block without its gap and children, while the stack loses its block and props.
  EXPECT_EQ(
      encode(R"([
        {"grid":{"columns":24,"rowScale":1e-7,"rowHeight":0,"keepOnMobile":false}, "theme":"dark", "id":"s", "opacity":0,
         "background":{"fillOpacity":0.50, "kind":"color"}, "dividers":{"bottom":"wave"}, "mode":"grid"},
        {"id":"t", "children":[
          {"kind":"stack", "id":"u", "direction":{}, "gap":"md", "block":"faq", "props":{"a":1}, "children":[
            {"kind":"image", "id":"v", "block":"rich-text", "gap":"md", "children":[{"kind":"block","id":"gone"}],
             "props":{"b":[1.0,null,1e21], "Content":"<b>&</b>\u2028\u0001\n"}, "layout":{"z":1,"y":2}}]},
          {"kind":"stack", "id":"w"},
          {"kind":"block", "id":"x", "customBlockId":7}]}])"),
      R"({"version":2,"sections":[{"opacity":0,"id":"s","theme":"dark","background":{"kind":"color","fillOpacity":0.5},)"
      R"("dividers":{"bottom":"wave"},"mode":"grid","grid":{"columns":24,"rowScale":1e-7},"children":[]},)"
      R"({"id":"t","children":[{"kind":"stack","id":"u","direction":{},"gap":"md","children":[)"
      R"({"kind":"block","id":"v","block":"rich-text",)"
      R"("props":{"Content":"\u003cb\u003e\u0026\u003c/b\u003e\u2028\u0001\n","b":[1,null,1e+21]},)"
      R"("layout":{"y":2,"z":1}}]},{"kind":"stack","id":"w"},{"kind":"block","id":"x","customBlockId":7}]}]})");
}

TEST(SiteDocument, KeepsNormalFormsWithinPropertiesOnly) {
  // Spaces survive at the top: the PrimaryAction " page " and the block name " layout-row " stay
  // as given. Inside lists within props they are trimmed, so the slide's Action becomes "page" and
  // the column's item " faq " becomes "faq", which also gains empty props.
  EXPECT_EQ(
      encodeNodes(
          R"([{"kind":"block","id":"a","block":"hero","props":{"PrimaryAction":" page ","Slides":[{"Action":" page "}]}},
                            {"kind":"block","id":"b","block":" layout-row ","props":{"Columns":[{"id":"c","width":100,
                             "items":[{"id":"d","block":" faq "}]}]}}])"),
      R"({"version":2,"sections":[{"id":"s","children":[)"
      R"({"kind":"block","id":"a","block":"hero","props":{"PrimaryAction":" page ","Slides":[{"Action":"page"}]}},)"
      R"({"kind":"block","id":"b","block":" layout-row ","props":{"Columns":[{"id":"c",)"
      R"("items":[{"block":"faq","id":"d","props":{}}],"width":100}]}}]}]})");
}

TEST(SiteDocument, IsRefusedWithTheReason) {
  // Each row holds the members of one section without its braces, which the loop below adds. The
  // two row cases give a valid columns of 1, so that the range of columns is not what refuses
  // them.
  const std::pair<std::string_view, std::string_view> sections[] = {
      {R"("id":" ")", "section id must not be empty"},
      {R"("id":"s","opacity":1.5)", "section opacity must be between 0 and 1"},
      {R"("id":"s","theme":"blue")",
       R"(section theme "blue" is not one of lightest, light, soft, accent, bright, dark, darkest, inverse)"},
      {R"("id":"s","background":{"overlay":"x"})", R"(section background overlay "x" is not one of none, light, dark)"},
      {R"("id":"s","background":{"overlayOpacity":1000000})",
       "section background overlayOpacity 1e+06 must be between 0 and 1"},
      {R"("id":"s","dividers":{"size":"xl"})", R"(section divider size "xl" is not one of sm, md, lg)"},
      {R"("id":"s","grid":{"columns":25})", "section grid columns 25 must be between 1 and 24"},
      {R"("id":"s","grid":{"columns":1,"rowHeight":-1})", "section grid rowHeight -1 must not be negative"},
      {R"("id":"s","grid":{"columns":1,"rowScale":1})", "section grid rowScale 1 must be between 0 and 1 exclusive"},
  };
  for (auto [section, fault] : sections) EXPECT_EQ(encode(fmt::format("[{{{}}}]", section)), fault) << section;

  // The direction is put in as JSON and must bring its own quotes.
  auto inStack = [](std::string_view direction) {
    return encodeNodes(fmt::format(R"([{{"kind":"stack","id":"a","direction":{},"children":[
                                        {{"kind":"block","id":"b","block":"nav-bar"}}]}}])",
                                   direction));
  };
  EXPECT_EQ(inStack(R"("row")"), "nav-bar may not be nested inside a stack");
  // A written document begins with a brace and a refusal with a word, so the first character tells
  // them apart.
  EXPECT_TRUE(inStack(R"("contents")").starts_with('{'));
  EXPECT_EQ(encodeNodes(R"([{"kind":"block","id":"s","block":"faq"}])"), R"(duplicate node id "s")");
  EXPECT_EQ(encodeNodes(R"([{"kind":"block","id":"a","block":"nope"}])"),
            R"(block "nope" is not in manifest version 2)");
}

TEST(SiteDocument, HasItsLimits) {
  // Builds from the inside out: each round moves the stack so far into a new outer one. Counting
  // starts at 1 because the innermost already is a level.
  auto stacks = [](int levels) {
    Node node{.kind = "stack", .id = "0"};
    for (int i = 1; i < levels; ++i) {
      Node outer{.kind = "stack", .id = std::to_string(i)};
      outer.children.push_back(std::move(node));
      node = std::move(outer);
    }
    return node;
  };
  // Gives the size in digits or the error's text. It takes the nodes by value, so a test can go on
  // changing its own.
  auto encodeAll = [](std::vector<Node> nodes) {
    std::vector<SectionNode> sections(1);
    sections[0].id = "s";
    sections[0].children = std::move(nodes);
    auto text = encodeSite(sections);
    return text ? std::to_string(text->size()) : text.error().text();
  };
  // The section counts as a level too: eight stacks make nine and are refused, seven make eight
  // and pass.
  EXPECT_EQ(encodeAll({stacks(8)}), "site document nesting exceeds 8 levels");
  EXPECT_TRUE(std::isdigit(encodeAll({stacks(7)})[0]));

  std::vector<Node> blocks(251, Node{.kind = "block", .block = "faq"});
  // Copies of one node would share an id, and duplicates are refused.
  for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i].id = fmt::format("b{}", i);
  EXPECT_EQ(encodeAll(blocks), "site document exceeds 250 nodes");
  // With 250 blocks the document passes, so the section around them does not count as a node.
  blocks.pop_back();
  auto size = std::stoul(encodeAll(blocks));
  // Fills the document to exactly the limit. What is taken off besides the present size is the 17
  // bytes that an empty "t" adds; each x then adds one byte, since it needs no escape.
  blocks[0].props["t"] = std::string(1'048'576 - size - std::string_view(R"(,"props":{"t":""})").size(), 'x');
  EXPECT_EQ(encodeAll(blocks), "1048576");
  blocks[0].props["t"] = blocks[0].props["t"].get<std::string>() + "x";
  EXPECT_EQ(encodeAll(blocks), "site document exceeds 1048576 bytes");
}

TEST(SiteDocument, GivesBlocksTheLookOfTheirSection) {
  auto sections = json::decode<std::vector<SectionNode>>(R"([
    {"id":"s","theme":"bright","padY":"lg","children":[{"kind":"stack","id":"a","children":[
      {"kind":"block","id":"b","block":"faq","props":{"_padY":"sm","x":1},"layout":{"y":2}}]}]},
    {"id":"t","theme":"dark","children":[{"kind":"block","id":"c","customBlockId":7}]}])");
  ASSERT_TRUE(sections);
  // The stack vanishes and its block moves up to the top list. The section's look goes into props
  // that begin with an underscore: "bright" becomes "primary", and the section's padY "lg"
  // replaces the block's own "sm". The custom block gets nothing from its dark section.
  EXPECT_EQ(json::encode(flattenSections(*sections)),
            R"([{"block":"faq","id":"b","layout":{"y":2},"props":{"_background":"primary","_padY":"lg","x":1}},)"
            R"({"customBlockId":7,"id":"c","props":{}}])");
}

TEST(SiteTemplates, AreAllThere) {
  const auto& sites = builtinSiteTemplates();
  ASSERT_EQ(sites.size(), 7u);
  std::size_t pages = 0;
  for (const auto& site : sites) pages += site.pages.size();
  EXPECT_EQ(pages, 23u);

  const auto& store = sites[3];
  EXPECT_EQ(store.key, "heritage-store");
  EXPECT_EQ(store.slug, "heritage-store");
  EXPECT_EQ(store.templateVersion, 3);
  EXPECT_EQ(store.capabilities, std::vector<std::string>{"commerce"});
  EXPECT_TRUE(json::decode<json::Value>(store.themeJSON));
  EXPECT_EQ(store.pages[2].slug, "about-us");
  EXPECT_EQ(store.pages[2].sortOrder, 2);
  EXPECT_FALSE(store.pages[2].isHome);

  // Seventy characters reach just past the brace that opens the blocks' text, before its first
  // escaped quote.
  EXPECT_EQ(json::encode(sites[0].pages[0]).substr(0, 70),
            R"({"Title":"Home","Slug":"/","IsHome":true,"SortOrder":0,"BlocksJSON":"{)");
  EXPECT_EQ(sites[0].pages[0].blocksJSON,
            R"({"version":2,"sections":[{"id":"tpl-blog-home-sec-1","width":"full","padY":"none",)"
            R"("children":[{"kind":"block","id":"tpl-blog-home-1","block":"nav-bar"}]},)"
            R"({"id":"tpl-blog-home-sec-2","theme":"lightest","padY":"lg",)"
            R"("children":[{"kind":"block","id":"tpl-blog-home-2","block":"hero"}]},)"
            R"({"id":"tpl-blog-home-sec-3","padY":"lg",)"
            R"("children":[{"kind":"block","id":"tpl-blog-home-3","block":"blog-list"}]},)"
            R"({"id":"tpl-blog-home-sec-4","width":"full","padY":"none",)"
            R"("children":[{"kind":"block","id":"tpl-blog-home-4","block":"footer"}]}]})");
}

}  // namespace
}  // namespace pelora::data_model
