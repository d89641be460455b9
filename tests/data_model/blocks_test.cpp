/*
 * Checks the rules for the blocks of a page and the catalogue behind them. `validateWithPlacement`
 * does two things with a list: it reports a fault as text, and it writes normal forms into the
 * blocks. The table tests send JSON through `read` and `faultOf` and compare the wording of the
 * fault; others keep the list, to see what was changed or to validate it twice.
 */
#include <gtest/gtest.h>

#include "data_model/block_layout.h"

namespace pelora::data_model {
namespace {

std::vector<Object> read(std::string_view blocks) {
  // The blocks are copied out of the parsed array, which ends with the loop, so a test owns them
  // and sees what validation writes into them.
  std::vector<Object> list;
  for (auto& block : json::Value::parse(blocks)) list.push_back(block.get_ref<Object&>());
  return list;
}

// What is wrong with a page of these blocks; empty for a good one.
std::string faultOf(std::string_view blocks) {
  auto list = read(blocks);
  auto valid = validateWithPlacement(list);
  return valid ? "" : valid.error().text();
}

std::string faultOfBlock(std::string_view key, std::string_view props) {
  // `props` is inserted as it is, so a case may hold any JSON value, and the faults name block
  // "a".
  return faultOf(fmt::format(R"([{{"id":"a","block":"{}","props":{}}}])", key, props));
}

struct Case {
  std::string_view key, props, fault;
};

TEST(Blocks, HaveAllTheirTypes) {
  auto typed = std::count_if(definitions().begin(), definitions().end(),
                             [](const auto& block) { return !block.propDefinitions.empty(); });
  EXPECT_EQ(definitions().size(), 39u);
  EXPECT_EQ(typed, 15);
  EXPECT_EQ(std::size(knownSemanticActionKeys), 15u);

  // The order of the catalogue is checked too: the list stands at index 36, and further down a
  // property of the decorative text at index 7. `editableProps` has an order of its own, with
  // Items before Marker.
  const auto& list = definitions()[36];
  EXPECT_EQ(list.key, "list");
  EXPECT_EQ(fmt::format("{} {} {} {}", list.name, list.category, list.placement, list.description),
            "List website column-safe Bulleted or numbered list of short items");
  EXPECT_EQ(fmt::format("{}", fmt::join(list.editableProps, " ")), "Style Items Marker");
  EXPECT_EQ(fmt::format("{}", fmt::join(list.visualCapabilities, " ")), "bulleted-list numbered-list check-list");
  std::string props;
  for (const auto& prop : list.propDefinitions) {
    props += fmt::format("{} {} [{}] ", prop.key, prop.type, fmt::join(prop.allowed, " "));
  }
  EXPECT_EQ(props, "Style string [bulleted numbered checks] Marker color [] Items array [] ");
  EXPECT_EQ(blockPropDefinitions("decorative-text")[7].description, "Pixels per wave, 200 to 3000; wave shape only");
}

TEST(Blocks, AreRefusedWithTheReason) {
  // Blocks without an id get one from their position, so the footer becomes "blk-legacy-2" and
  // collides with the id that the third block brings. Outer blanks don't count, which makes "a " a
  // duplicate of "a" and " " no block at all. A custom id must be a whole number in range: 7.0
  // passes, while 2.5, 2^64 − 1 and -1e300 don't.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"([{"block":"hero"},{"block":"footer"},{"id":"blk-legacy-2","block":"faq"}])",
       R"(duplicate node id "blk-legacy-2")"},
      {R"([{"id":"a ","customBlockId":7},{"id":"a","block":" hero "}])", R"(duplicate node id "a")"},
      {R"([{"id":"a","block":"Hero"}])", R"(block "Hero" is not in manifest version 2)"},
      {R"([{"id":"a","block":"hero","customBlockId":7}])", R"(block "a" must reference one built-in or custom block)"},
      {R"([{"id":"a","block":" ","customBlockId":7.0}])", ""},
      {R"([{"id":"a","customBlockId":2.5}])", R"(block "a" must reference one built-in or custom block)"},
      {R"([{"id":"a","customBlockId":18446744073709551615}])",
       R"(block "a" must reference one built-in or custom block)"},
      {R"([{"id":"a","customBlockId":-1e300}])", R"(block "a" must reference one built-in or custom block)"},
      {R"([{"id":"a","block":"hero","props":[]}])", R"(block "a" props must be an object)"},
  };
  for (auto [blocks, fault] : cases) EXPECT_EQ(faultOf(blocks), fault) << blocks;
}

// Null counts as not given for a typed property such as Sticky, but it is refused for Overlap and
// for `_hideTablet` and `_opacity`. The faq takes a number as its Title, yet its underscore
// properties are checked.
TEST(Blocks, HaveTheirPropertiesChecked) {
  // Action names are trimmed but compared with their case, may be empty, and are checked inside
  // nested lists as well. The smallest width is itself allowed: 5 passes and 4.99 doesn't. A group
  // of one key is refused, and so is a key that stands in two groups, as "a" does in the last
  // case.
  const Case cases[] = {
      {"nav-bar", R"({"Width":"full","Sticky":null})", ""},
      {"nav-bar", R"({"Width":"wide"})", "nav-bar Width must be one of [contained full]"},
      {"nav-bar", R"({"Sticky":"true"})", "nav-bar Sticky must be boolean"},
      {"faq", R"({"Title":5})", ""},
      {"faq", R"({"_hideTablet":null})", "_hideTablet must be a boolean"},
      {"faq", R"({"_opacity":null})", "_opacity must be between 0 and 1"},
      {"faq", R"({"_backgroundOpacity":1,"_opacity":"0.5"})", "_opacity must be between 0 and 1"},
      {"faq", R"({"_pageSpecific":1})", "_pageSpecific must be a boolean"},
      {"heading", R"({"Overlap":null})", "Overlap must be an object"},
      {"heading", R"({"Overlap":{"direction":"up"}})", "Overlap.direction must be one of none, previous, next"},
      {"heading", R"({"Overlap":{"direction":"none","depth":"small","layer":"front"}})",
       "Overlap.retainOnMobile must be a boolean"},
      {"hero", R"({"PrimaryAction":" shop.home ","Slides":[{"Action":""}]})", ""},
      {"hero", R"({"PrimaryAction":"Shop.Home"})", "PrimaryAction is not a known semantic action"},
      {"hero", R"({"Slides":[{"Links":[{"CtaAction":null}]}]})", "CtaAction is not a known semantic action"},
      {"image", R"({"Source":" HTTPS://a.org/b.png"})", ""},
      {"image", R"({"Source":"Asset:5"})", "image Source must use http, https or an asset reference"},

      {"faq", R"({"_elementLayouts":[]})", "_elementLayouts must contain at most 256 elements"},
      {"faq", R"({"_elementLayouts":{"__proto__":{}}})", "_elementLayouts has an invalid element key"},
      {"faq", R"({"_elementLayouts":{"a":5}})", "_elementLayouts element must be an object"},
      {"faq", R"({"_elementLayouts":{"a":{"Desktop":{}}}})", "unsupported element layout device Desktop"},
      {"faq", R"({"_elementLayouts":{"a":{"mobile":{"width":5,"scaleX":20,"inline":true}}}})", ""},
      {"faq", R"({"_elementLayouts":{"a":{"mobile":{"width":4.99}}}})", "invalid element geometry width"},
      {"faq", R"({"_elementLayouts":{"a":{"mobile":{"rotate":1}}}})", "invalid element geometry rotate"},
      {"faq", R"({"_elementStyles":{"a":{"color":"red\n"}}})", "color must be a short style value"},
      {"faq", R"({"_elementStyles":{"a":{"opacity":2}}})", "opacity must be between 0 and 1"},
      {"faq", R"({"_elementStyles":{"a":{"margin":"0"}}})", "unsupported element style margin"},
      {"faq", R"({"_elementGroups":[{"ID":"a","keys":["a","b"]},{"id":"b","keys":["c","d"]}]})", ""},
      {"faq", R"({"_elementGroups":{}})", "element groups must be an array of at most 256 groups"},
      {"faq", R"({"_elementGroups":[{"id":"a","keys":["a"]}]})", "invalid element group"},
      {"faq", R"({"_elementGroups":[{"id":"a","keys":["a","b"]},{"id":"b","keys":["c","a"]}]})",
       "element groups must have unique valid keys"},
  };
  for (auto [key, props, fault] : cases) {
    // Faults read `block "a": …`, except for the image's, which have no colon.
    auto expected = fault.empty() ? "" : fmt::format(R"(block "a"{} {})", fault.starts_with("image") ? "" : ":", fault);
    EXPECT_EQ(faultOfBlock(key, props), expected) << props;
  }
}

TEST(Blocks, StandInRowsOfColumns) {
  // A wrong Padding is caught by the catalogue's types, as the wording `block "a":` shows; null
  // passes there and is refused by the row's own check. Widths of 33.333, 33.333 and 33.334 make
  // 100, while 99.9 is too little. A block in a column must bring its id, whereas one at the top
  // level is given one.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"("Columns":[{"id":"b","width":33.333,"items":[]},{"id":"c","width":33.333,"items":[]},
                     {"id":"d","width":33.334,"items":[]}])",
       ""},
      {R"("Padding":"huge")", R"(block "a": layout-row Padding must be one of [none small medium large xlarge])"},
      {R"("Padding":null)", R"(layout row "a": Padding must be one of none, small, medium, large, xlarge)"},
      {R"("Border":null)", R"(layout row "a": Border must be a boolean)"},
      {R"("BorderColor":null)", R"(layout row "a": BorderColor must be a string)"},
      {R"("Columns":[])", R"(layout row "a" must contain between 1 and 4 columns)"},
      {R"("Columns":["b"])", R"(layout row "a" must contain between 1 and 4 columns)"},
      {R"("Columns":[{"width":100,"items":[]}])", R"(layout row "a": column id is required)"},
      {R"("Columns":[{"id":"b","width":"50","items":[]}])",
       R"(layout row "a" column "b" width must be greater than 0 and at most 100)"},
      {R"("Columns":[{"id":"b","width":100}])", R"(layout row "a" column "b" items must be an array)"},
      {R"("Columns":[{"id":"b","width":99.9,"items":[]}])", R"(layout row "a" column widths must total 100)"},
      {R"("Columns":[{"id":"b","width":100,"items":[{"block":"faq"}]}])", "block id is required"},
      {R"("Columns":[{"id":"b","width":100,"items":[{"id":"c","block":"nav-bar"}]}])",
       R"(block "c" (nav-bar) can only be placed at the top level)"},
      {R"("RowAction":"buy","Columns":[{"id":"b","width":100,"items":[]}])",
       R"(layout row "a": RowAction is not a known semantic action)"},
  };
  for (auto [props, fault] : cases) EXPECT_EQ(faultOfBlock("layout-row", fmt::format("{{{}}}", props)), fault) << props;
}

TEST(Blocks, StandWhereTheCallerAllowsThem) {
  auto blocks = read(R"([{"id":"a","block":"layout-row","props":{"Columns":[{"id":"b","width":100,"items":[
                          {"id":"c","block":"footer"},{"id":"d","block":"layout-row"}]}]}}])");
  // This callback allows each block in a column, so the footer passes and the nested row is
  // reached, which is refused all the same. With no callback the catalogue decides, and the
  // footer, which stands first, is the fault.
  auto valid = validateWithPlacement(blocks, [](std::string_view) { return columnSafe; });
  ASSERT_FALSE(valid);
  EXPECT_EQ(valid.error().text(), R"(layout row "d" cannot be nested)");
  auto byCatalogue = validateWithPlacement(blocks, nullptr);
  ASSERT_FALSE(byCatalogue);
  EXPECT_EQ(byCatalogue.error().text(), R"(block "c" (footer) can only be placed at the top level)");
}

TEST(Blocks, AreLeftInTheirNormalForm) {
  auto blocks = read(R"([{"block":" button ","props":{"Action":" page "}},{"customBlockId":7.0},
    {"block":"layout-row","props":{"RowAction":" page ","Columns":[{"id":" c ","width":100,"items":[
      {"id":"d","block":" button ","props":{"Action":" page "}}]}]}}])");
  ASSERT_TRUE(validateWithPlacement(blocks));
  // The names of the blocks and the buttons' Action lose their blanks, 7.0 becomes 7, and missing
  // ids and props are filled in. The column's id and RowAction pass the check but stay as they
  // were sent, blanks included.
  EXPECT_EQ(json::encode(blocks),
            R"([{"block":"button","id":"blk-legacy-1","props":{"Action":"page"}},)"
            R"({"customBlockId":7,"id":"blk-legacy-2","props":{}},)"
            R"({"block":"layout-row","id":"blk-legacy-3","props":{"Columns":[{"id":" c ","items":[)"
            R"({"block":"button","id":"d","props":{"Action":"page"}}],"width":100}],"RowAction":" page "}}])");
}

TEST(Blocks, AreCountedWithTheirColumns) {
  // 249 plain blocks, the row and its column make 251 nodes, one more than allowed, though the
  // list has just 250 entries. The count is exceeded within the row, so the fault names it, by its
  // position.
  std::vector<Object> blocks(maxBlocks - 1, Object{{"block", "faq"}});
  blocks.push_back(read(R"([{"block":"layout-row","props":{"Columns":[{"id":"c","width":100,"items":[]}]}}])")[0]);
  auto tooMany = validateWithPlacement(blocks);
  ASSERT_FALSE(tooMany);
  EXPECT_EQ(tooMany.error().text(), "layout row \"blk-legacy-250\": block document exceeds 250 nodes");
  // One block less gives 248 + 1 + 1 = 250 nodes, which is just allowed.
  blocks.erase(blocks.begin());
  EXPECT_TRUE(validateWithPlacement(blocks));
}

}  // namespace
}  // namespace pelora::data_model
