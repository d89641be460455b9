/*
 * Checks a page made of sections, stacks and blocks, and encodes it as JSON text. encodeSite()
 * runs the steps in a fixed order: it normalizes the tree, counts its nodes, validates sections
 * and ids, flattens the blocks into one list for their own validation, carries normal forms back
 * into the tree and encodes that. Later steps lean on the first, after which a node is either a
 * stack or a block and the depth is bounded. The caller's tree is changed in place, even when a
 * later step fails.
 */
#include "data_model/site_document.h"

#include <cmath>
#include <set>
#include <span>

#include "base/text.h"
#include "data_model/block_layout.h"

namespace pelora::data_model {

namespace {

constexpr int maxSectionDepth = 8;
constexpr int maxGridColumns = 24;
constexpr std::size_t maxDocumentBytes = 1'048'576;

using Values = std::span<const std::string_view>;

constexpr std::string_view sectionThemeValues[] = {"lightest", "light", "soft",    "accent",
                                                   "bright",   "dark",  "darkest", "inverse"};
constexpr std::string_view sectionModeValues[] = {"stack", "grid"};
constexpr std::string_view sectionMinHeightValues[] = {"auto", "sm", "md", "lg", "screen"};
constexpr std::string_view sectionWidthValues[] = {"narrow", "normal", "wide", "full"};
constexpr std::string_view sectionPadYValues[] = {"none", "sm", "md", "lg", "xl"};
constexpr std::string_view sectionGutterValues[] = {"none", "sm", "md", "lg"};
constexpr std::string_view sectionRadiusValues[] = {"none", "sm", "md", "lg"};
constexpr std::string_view sectionAlignValues[] = {"left", "center", "right"};
constexpr std::string_view backgroundKindValues[] = {"none", "color", "image", "video", "gradient"};
constexpr std::string_view backgroundOverlayValues[] = {"none", "light", "dark"};
constexpr std::string_view sectionDividerValues[] = {"none", "straight", "wave", "curve", "angle"};
constexpr std::string_view sectionDividerSizeValues[] = {"sm", "md", "lg"};

// Calls `visit` for each block below `nodes`, in the page's order.
void eachBlock(auto& nodes, const auto& visit) {
  for (auto& node : nodes) {
    if (node.kind == "stack") {
      eachBlock(node.children, visit);
    } else {
      visit(node);
    }
  }
}

Result<> normalizeNodes(std::vector<Node>& nodes, int depth) {
  // The top nodes of a section are level 1. A stack on level 8 calls this with 9 and fails even
  // when it has no children, so the deepest level can hold blocks only.
  if (depth > maxSectionDepth) return fail("site document nesting exceeds {} levels", maxSectionDepth);
  for (auto& node : nodes) {
    // Each kind loses the fields that belong to the other, and whatever is not a stack becomes a
    // block, so later code has just two kinds to tell apart.
    if (node.kind == "stack") {
      node.block.reset();
      node.customBlockID.reset();
      node.props.clear();
      TRY(normalizeNodes(node.children, depth + 1));
    } else {
      node.kind = "block";
      node.direction = nullptr;
      for (auto text : {&node.gap, &node.align, &node.justify}) text->clear();
      node.children.clear();
    }
  }
  return {};
}

std::size_t countNodes(const std::vector<Node>& nodes) {
  // Stacks count as well as blocks: a stack with three blocks makes four.
  auto count = nodes.size();
  for (const auto& node : nodes) count += countNodes(node.children);
  return count;
}

Result<> oneOf(std::string_view label, std::string_view value, Values allowed) {
  // An empty value passes, as a field that was not set.
  if (value.empty() || text::isOneOf(value, allowed)) return {};
  return fail("section {} {} is not one of {}", label, text::quote(value), fmt::join(allowed, ", "));
}

// An absent value passes, and both ends are allowed. NaN fails, since both comparisons are false
// for it.
bool isShare(const std::optional<double>& value) { return !value || (*value >= 0 && *value <= 1); }

// In its fewest digits, with an exponent where the plain form would be long.
std::string shortest(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number > 0 ? "+Inf" : "-Inf";
  auto size = std::abs(number);
  // 0.0001 and 999999 print plainly, while 1000000 becomes "1e+06".
  bool plain = size == 0 || (size >= 1e-4 && size < 1e6);
  char digits[32];
  auto form = plain ? std::chars_format::fixed : std::chars_format::scientific;
  // to_chars() writes no terminating null, so the string is bounded by the end pointer that it
  // returns.
  return {digits, std::to_chars(digits, std::end(digits), number, form).ptr};
}

Result<> validateBackground(const SectionBackground& background) {
  if (!isShare(background.fillOpacity)) return fail("section background fillOpacity must be between 0 and 1");
  TRY(oneOf("background kind", background.kind, backgroundKindValues));
  TRY(oneOf("background overlay", background.overlay, backgroundOverlayValues));
  if (isShare(background.overlayOpacity)) return {};
  return fail("section background overlayOpacity {} must be between 0 and 1", shortest(*background.overlayOpacity));
}

Result<> validateGrid(const SectionGrid& grid) {
  if (grid.columns < 1 || grid.columns > maxGridColumns) {
    return fail("section grid columns {} must be between 1 and {}", grid.columns, maxGridColumns);
  }
  if (grid.rowHeight < 0) return fail("section grid rowHeight {} must not be negative", grid.rowHeight);
  // Written as a negated range so that NaN is refused too; 0 and 1 themselves are out.
  if (grid.rowScale && !(*grid.rowScale > 0 && *grid.rowScale < 1)) {
    return fail("section grid rowScale {} must be between 0 and 1 exclusive", shortest(*grid.rowScale));
  }
  return oneOf("grid gap", grid.gap, sectionGutterValues);
}

Result<> validateSectionFields(const SectionNode& section) {
  if (!isShare(section.opacity)) return fail("section opacity must be between 0 and 1");
  TRY(oneOf("theme", section.theme, sectionThemeValues));
  TRY(oneOf("mode", section.mode, sectionModeValues));
  TRY(oneOf("minHeight", section.minHeight, sectionMinHeightValues));
  TRY(oneOf("width", section.width, sectionWidthValues));
  TRY(oneOf("padY", section.padY, sectionPadYValues));
  TRY(oneOf("gutter", section.gutter, sectionGutterValues));
  TRY(oneOf("radius", section.radius, sectionRadiusValues));
  TRY(oneOf("align", section.align, sectionAlignValues));
  if (section.background) TRY(validateBackground(*section.background));
  if (section.dividers) {
    TRY(oneOf("divider top", section.dividers->top, sectionDividerValues));
    TRY(oneOf("divider bottom", section.dividers->bottom, sectionDividerValues));
    TRY(oneOf("divider size", section.dividers->size, sectionDividerSizeValues));
  }
  return section.grid ? validateGrid(*section.grid) : Result<>();
}

// Sections, stacks and blocks share one set of ids.
using SeenIDs = std::set<std::string_view>;

Result<> claim(SeenIDs& seen, std::string_view id, std::string_view label) {
  if (text::isBlank(id)) return fail("{} id must not be empty", label);
  if (id.size() > 128) return fail("{} id {} exceeds 128 characters", label, text::quote(id));
  // The set holds views into the tree's own strings, so the ids must not be altered while it is in
  // use.
  if (!seen.insert(id).second) return fail("duplicate node id {}", text::quote(id));
  return {};
}

Result<> validateNodes(const std::vector<Node>& nodes, bool nested, SeenIDs& seen) {
  for (const auto& node : nodes) {
    TRY(claim(seen, node.id, node.kind));
    if (node.kind == "stack") {
      // A "contents" stack passes on the mark it was given, while one with another direction, or
      // with none, makes everything below it nested. Once set, the mark stays, even through a
      // "contents" stack further down.
      TRY(validateNodes(node.children, nested || node.direction != json::Value("contents"), seen));
    } else if (nested && node.block && defaultPlacement(*node.block) == topLevelOnly) {
      return fail("{} may not be nested inside a stack", *node.block);
    }
  }
  return {};
}

Result<> validateSectionTree(const std::vector<SectionNode>& sections) {
  // One set serves the whole page, so an id used again in another section is a duplicate.
  SeenIDs seen;
  for (const auto& section : sections) {
    TRY(claim(seen, section.id, "section"));
    TRY(validateSectionFields(section));
    TRY(validateNodes(section.children, false, seen));
  }
  return {};
}

// The name that blocks know a section's theme by.
std::string_view themeLegacyBackground(std::string_view theme) {
  if (theme == "accent") return "accent";
  if (theme == "bright") return "primary";
  if (theme == "darkest") return "contrast";
  if (theme == "lightest") return "surface";
  // Other themes, such as "dark", give no name, and flatten() then leaves the block's own
  // "_background" as it was.
  return "";
}

Object flatten(const SectionNode& section, const Node& node) {
  // A copy, because the section's settings override block properties of the same name and must not
  // reach the stored tree.
  auto props = node.props;
  auto set = [&](const char* key, std::string_view value) {
    if (!value.empty()) props[key] = value;
  };
  set("_padY", section.padY);
  set("_width", section.width);
  set("_gutter", section.gutter);
  set("_radius", section.radius);
  set("_align", section.align);
  set("_background", themeLegacyBackground(section.theme));

  Object block;
  block["id"] = node.id;
  block["props"] = std::move(props);
  if (!node.layout.empty()) block["layout"] = node.layout;
  if (node.block) block["block"] = *node.block;
  if (node.customBlockID) block["customBlockId"] = *node.customBlockID;
  return block;
}

// Of the normal form that a block got by its validation, the page keeps what lies within its properties;
// the properties themselves stay as they were written.
void keepNormalForm(Node& node, Object& validated) {
  auto& props = validated["props"].get_ref<Object&>();
  for (auto& [key, value] : node.props) {
    // A key that validation dropped comes back as a fresh null, which is not structured, so the
    // written value stays. A list is replaced by its normal list, while a plain string keeps its
    // written form even if validation changed it. Keys that flatten() added are not visited unless
    // the node had them itself.
    auto& normal = props[key];
    if (value.is_structured() && normal.is_structured()) value = std::move(normal);
  }
}

}  // namespace

std::vector<Object> flattenSections(const std::vector<SectionNode>& sections) {
  std::vector<Object> blocks;
  for (const auto& section : sections) {
    eachBlock(section.children, [&](const Node& node) { blocks.push_back(flatten(section, node)); });
  }
  return blocks;
}

Result<std::string> encodeSite(std::vector<SectionNode>& sections) {
  std::size_t nodes = 0;
  for (auto& section : sections) {
    TRY(normalizeNodes(section.children, 1));
    nodes += countNodes(section.children);
  }
  if (nodes > maxBlocks) return fail("site document exceeds {} nodes", maxBlocks);
  TRY(validateSectionTree(sections));

  auto blocks = flattenSections(sections);
  TRY(validateWithPlacement(blocks));
  // The walk below visits blocks in the same order as flattenSections(), so each meets its own
  // entry only if validation has kept the length and order of the list.
  auto validated = blocks.begin();
  for (auto& section : sections) {
    eachBlock(section.children, [&](Node& node) { keepNormalForm(node, *validated++); });
  }

  auto text = json::encode(SiteDocument{.sections = sections});
  // Measured after the normal forms are in, as they can change the length. Exactly 1,048,576 bytes
  // still passes.
  if (text.size() > maxDocumentBytes) return fail("site document exceeds {} bytes", maxDocumentBytes);
  return text;
}

}  // namespace pelora::data_model
