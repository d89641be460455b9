/*
 * Checks a page's blocks in order and rewrites them in place as it goes. validateWithPlacement
 * makes one ValidationState per call, whose set of ids spans the top-level blocks, the columns and
 * the blocks inside columns. Control runs from validateBlock through validateRow and
 * validateColumn back to validateBlock for each item, and goes no deeper because a nested row is
 * refused. The first fault ends the run, and rewrites made before it stay in the blocks, so a
 * caller who needs the page as it was must keep a copy.
 */
#include "data_model/block_layout.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "data_model/block_properties.h"

namespace pelora::data_model {

namespace {

// One run over one page.
class ValidationState {
 public:
  // An empty std::function is false in the condition, so the catalogue's own placement stands in
  // and resolve_ can be called without a check.
  explicit ValidationState(const PlacementResolver& resolve) : resolve_(resolve ? resolve : defaultPlacement) {}

  // The block is changed: its name loses the blanks around it, a custom block's number becomes an
  // integer and missing properties become an empty object.
  Result<> validateBlock(Object& block, bool nested);

 private:
  Result<> addID(const std::string& id, std::string_view label);
  Result<> validateRow(const std::string& quotedID, Object& props);
  Result<double> validateColumn(const std::string& quotedRow, Object& column);

  PlacementResolver resolve_;
  // Blocks and columns share this set, so a column can't have the id of a block, and its size is
  // the number of nodes seen so far.
  std::set<std::string> ids_;
};

// Empty for what is no text.
std::string trimmed(const Object& object, std::string_view key) {
  auto value = memberOf(object, key);
  return value && value->is_string() ? text::trimmed(value->get_ref<const std::string&>()) : "";
}

// A whole number may come as a float: 3.0 gives 3, while 3.5, 0 and -2 give nothing. The upper
// bound is tested before the conversion because casting a double of 2^63 or more to int64 is
// undefined.
std::optional<std::int64_t> positiveInteger(const json::Value* value) {
  if (!value || !value->is_number()) return {};
  if (value->is_number_float()) {
    auto number = value->get<double>();
    if (!(number > 0 && number < 0x1p63) || number != std::floor(number)) return {};
  }
  auto number = value->get<std::int64_t>();  // negative for one that is too large
  return number > 0 ? std::optional(number) : std::nullopt;
}

// Null unless the member is a list of objects only.
json::Value::array_t* objectSlice(Object& object, std::string_view key) {
  auto found = object.find(key);
  if (found == object.end() || !found->second.is_array()) return nullptr;
  auto& list = found->second.get_ref<json::Value::array_t&>();
  // An empty list passes too, as all_of is true for it. A column may thus have no items, whereas
  // validateRow tests for a row without columns itself.
  return std::all_of(list.begin(), list.end(), [](const auto& item) { return item.is_object(); }) ? &list : nullptr;
}

// A missing member, null and anything that isn't text fail alike. Callers for which the member is
// optional must look for it first.
Result<> requiredEnum(const Object& object, std::string_view key, const std::vector<std::string_view>& allowed) {
  auto value = memberOf(object, key);
  if (value && isOneOf(*value, allowed)) return {};
  return fail("{} must be one of {}", key, fmt::join(allowed, ", "));
}

// Only an absent member is optional here: null is no boolean and fails.
Result<> optionalBoolean(const Object& object, std::string_view key) {
  auto value = memberOf(object, key);
  return !value || value->is_boolean() ? Result<>() : fail("{} must be a boolean", key);
}

Result<> validateVisibility(const Object& props) {
  for (auto key : {"_hideDesktop", "_hideTablet", "_hideMobile"}) TRY(optionalBoolean(props, key));
  return {};
}

// The object may be left out, but once it is there all four of its settings are required. One with
// direction, depth and layer but no retainOnMobile fails.
Result<> validateOverlap(const Object& props) {
  auto value = memberOf(props, "Overlap");
  if (!value) return {};
  if (!value->is_object()) return fail("Overlap must be an object");
  static const std::pair<std::string_view, std::vector<std::string_view>> choices[] = {
      {"direction", {"none", "previous", "next"}},
      {"depth", {"small", "medium", "large"}},
      {"layer", {"front", "behind"}},
  };
  const auto& overlap = value->get_ref<const Object&>();
  for (const auto& [key, allowed] : choices) {
    // The key in the error gets its parent's name, as in "Overlap.depth must be one of small,
    // medium, large".
    if (auto known = requiredEnum(overlap, key, allowed); !known) return fail("Overlap.{}", known.error().text());
  }
  auto retain = memberOf(overlap, "retainOnMobile");
  if (!retain || !retain->is_boolean()) return fail("Overlap.retainOnMobile must be a boolean");
  return {};
}

// The catalogue lets null pass for any property. A row's settings must have a value where they are given.
Result<> validateRowSettings(const Object& props) {
  for (const auto& prop : blockPropDefinitions("layout-row")) {
    // memberOf gives a pointer for a null member as well, so null reaches requiredEnum and fails
    // there.
    if (!prop.allowed.empty() && memberOf(props, prop.key)) TRY(requiredEnum(props, prop.key, prop.allowed));
  }
  for (auto key : {"FullBleed", "Border"}) TRY(optionalBoolean(props, key));
  for (auto key : {"BackgroundColor", "BackgroundImage", "BorderColor"}) {
    auto value = memberOf(props, key);
    if (value && !value->is_string()) return fail("{} must be a string", key);
  }
  return {};
}

bool validImageSource(std::string_view source) {
  source = text::trim(source);
  if (source.empty()) return true;
  for (auto start : {"asset:", "/", "./", "../"}) {
    if (source.starts_with(start)) return true;
  }
  auto address = text::lower(source);
  return address.starts_with("http://") || address.starts_with("https://");
}

Result<> ValidationState::addID(const std::string& id, std::string_view label) {
  if (id.empty()) return fail("{} id is required", label);
  if (id.size() > 128) return fail("{} id exceeds 128 characters", label);
  // Inserting comes before counting, so the 250th node still passes and the 251st fails. A row
  // with four columns of two blocks each takes 1 + 4 + 8 = 13 nodes.
  if (!ids_.insert(id).second) return fail("duplicate node id {}", text::quote(id));
  if (ids_.size() > maxBlocks) return fail("block document exceeds {} nodes", maxBlocks);
  return {};
}

Result<> ValidationState::validateBlock(Object& block, bool nested) {
  // The trimmed id is what gets compared, so " a " and "a" are duplicates. The block itself keeps
  // its id as written.
  auto id = trimmed(block, "id");
  TRY(addID(id, "block"));
  auto where = "block " + text::quote(id);

  auto key = trimmed(block, "block");
  if (!key.empty()) {
    if (!isKnownBlock(key)) return fail("block {} is not in manifest version {}", text::quote(key), manifestVersion);
    block["block"] = key;
  }
  auto customID = positiveInteger(memberOf(block, "customBlockId"));
  // Exactly one of the two must be there: with both or neither the sides differ and the block
  // fails. A customBlockId that is no positive integer, such as 0, counts as absent.
  if (key.empty() != customID.has_value()) return fail("{} must reference one built-in or custom block", where);
  if (customID) block["customBlockId"] = *customID;
  // Custom blocks have no name to ask the resolver about, so they may stand in columns.
  if (nested && !key.empty() && resolve_(key) != columnSafe) {
    return fail("{} ({}) can only be placed at the top level", where, key);
  }

  // The index operator adds a null member where there is none, which the next line turns into an
  // object. Code after this may then rely on properties being there.
  auto& value = block["props"];
  if (value.is_null()) value = json::Value::object();
  if (!value.is_object()) return fail("{} props must be an object", where);
  auto& props = value.get_ref<Object&>();
  TRY_IN(where, validateVisibility(props));
  TRY_IN(where, validateOverlap(props));
  // Custom blocks end here, with visibility and overlap checked but no types or actions, as the
  // catalogue doesn't describe them.
  if (key.empty()) return {};
  TRY_IN(where, validateTypedProps(key, props));
  if (key == "layout-row") {
    // This holds whatever the resolver says about rows, and it is what bounds the recursion.
    if (nested) return fail("layout row {} cannot be nested", text::quote(id));
    return validateRow(text::quote(id), props);
  }
  // Rows have returned by now. The check goes to any depth, so on a row it would also reach into
  // the blocks of its columns.
  TRY_IN(where, validateSemanticActions(value));
  if (key == "image" && !validImageSource(trimmed(props, "Source"))) {
    return fail("{} image Source must use http, https or an asset reference", where);
  }
  return {};
}

Result<> ValidationState::validateRow(const std::string& quotedID, Object& props) {
  auto where = "layout row " + quotedID;
  TRY_IN(where, validateRowSettings(props));
  auto columns = objectSlice(props, "Columns");
  if (!columns || columns->empty() || columns->size() > 4)
    return fail("{} must contain between 1 and 4 columns", where);
  double width = 0;
  for (auto& column : *columns) width += TRY(validateColumn(where, column.get_ref<Object&>()));
  // The tolerance allows for rounded thirds, but only with enough digits: three times 33.3333 is
  // 99.9999 and passes, three times 33.33 is 99.99 and fails.
  if (std::abs(width - 100) > 0.001) return fail("{} column widths must total 100", where);

  // A row's own actions are checked, but stay as they were written.
  auto settings = json::Value::object();
  for (const auto& [key, value] : props) {
    // Columns is left out because validateBlock has already checked the actions of the blocks in
    // it.
    if (key != "Columns") settings[key] = value;
  }
  TRY_IN(where, validateSemanticActions(settings));
  return {};
}

// Gives the column's width.
Result<double> ValidationState::validateColumn(const std::string& row, Object& column) {
  auto id = trimmed(column, "id");
  // Columns get no substitute id, and neither do the blocks in them. Only validateWithPlacement
  // fills one in, for top-level blocks.
  TRY_IN(row, addID(id, "column"));
  auto where = fmt::format("{} column {}", row, text::quote(id));
  auto& width = column["width"];
  // Testing the type first matters: get<double> throws on text or on the null that the index
  // operator puts in for a missing width.
  if (!width.is_number() || !(width.get<double>() > 0 && width.get<double>() <= 100)) {
    return fail("{} width must be greater than 0 and at most 100", where);
  }
  auto items = objectSlice(column, "items");
  if (!items) return fail("{} items must be an array", where);
  for (auto& item : *items) TRY(validateBlock(item.get_ref<Object&>(), true));
  return width.get<double>();
}

}  // namespace

Result<> validateWithPlacement(std::vector<Object>& blocks, const PlacementResolver& resolve) {
  ValidationState state(resolve);
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    // An id that is missing, blank or no text is replaced by one from the block's position, so the
    // third block becomes "blk-legacy-3". If another block already bears that id, the run fails
    // with a duplicate.
    if (trimmed(blocks[i], "id").empty()) blocks[i]["id"] = fmt::format("blk-legacy-{}", i + 1);
    TRY(state.validateBlock(blocks[i], false));
  }
  return {};
}

}  // namespace pelora::data_model
