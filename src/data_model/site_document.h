#pragma once

#include "data_model/block_catalogue.h"

// A page of the site builder as it is stored: sections, each a tree of blocks and of stacks that lay
// further nodes out.
namespace pelora::data_model {

struct Node {
  std::string kind, id;  // kind: stack or block
  std::optional<std::string> block;
  std::optional<std::int64_t> customBlockID;
  Object props;
  json::Value direction;  // null: absent. "contents" lays nothing out
  std::string gap, align, justify;
  std::vector<Node> children;
  Object layout;

  void members(auto&& json) {
    json("kind", kind);
    json("id", id);
    json("block", block, json::OmitEmpty);
    json("customBlockId", customBlockID, json::OmitEmpty);
    json("props", props, json::OmitEmpty);
    json("direction", direction, direction.is_null() ? json::OmitEmpty : json::Always);
    json("gap", gap, json::OmitEmpty);
    json("align", align, json::OmitEmpty);
    json("justify", justify, json::OmitEmpty);
    json("children", children, json::OmitEmpty);
    json("layout", layout, json::OmitEmpty);
  }
};

struct SectionBackground {
  std::string kind, color, image, video, overlay;
  std::optional<double> overlayOpacity, fillOpacity;

  void members(auto&& json) {
    json("kind", kind, json::OmitEmpty);
    json("color", color, json::OmitEmpty);
    json("image", image, json::OmitEmpty);
    json("video", video, json::OmitEmpty);
    json("overlay", overlay, json::OmitEmpty);
    json("overlayOpacity", overlayOpacity, json::OmitEmpty);
    json("fillOpacity", fillOpacity, json::OmitEmpty);
  }
};

struct SectionDividers {
  std::string top, bottom, size;

  void members(auto&& json) {
    json("top", top, json::OmitEmpty);
    json("bottom", bottom, json::OmitEmpty);
    json("size", size, json::OmitEmpty);
  }
};

struct SectionGrid {
  std::int64_t columns = 0, rowHeight = 0;
  std::optional<double> rowScale;
  std::string gap;
  bool keepOnMobile = false;

  void members(auto&& json) {
    json("columns", columns);
    json("rowHeight", rowHeight, json::OmitEmpty);
    json("rowScale", rowScale, json::OmitEmpty);
    json("gap", gap, json::OmitEmpty);
    json("keepOnMobile", keepOnMobile, json::OmitEmpty);
  }
};

struct SectionNode {
  std::optional<double> opacity;
  std::string id, theme;
  std::optional<SectionBackground> background;
  std::optional<SectionDividers> dividers;
  std::string minHeight, width, padY, gutter, radius, align, mode;
  std::optional<SectionGrid> grid;
  std::vector<Node> children;

  void members(auto&& json) {
    json("opacity", opacity, json::OmitEmpty);
    json("id", id);
    json("theme", theme, json::OmitEmpty);
    json("background", background, json::OmitEmpty);
    json("dividers", dividers, json::OmitEmpty);
    json("minHeight", minHeight, json::OmitEmpty);
    json("width", width, json::OmitEmpty);
    json("padY", padY, json::OmitEmpty);
    json("gutter", gutter, json::OmitEmpty);
    json("radius", radius, json::OmitEmpty);
    json("align", align, json::OmitEmpty);
    json("mode", mode, json::OmitEmpty);
    json("grid", grid, json::OmitEmpty);
    json("children", children);
  }
};

struct SiteDocument {
  int version = 2;
  std::vector<SectionNode> sections;

  void members(auto&& json) {
    json("version", version);
    json("sections", sections);
  }
};

// The page's stored text. Brings the sections into their normal form; after a failure they may be half
// way there.
Result<std::string> encodeSite(std::vector<SectionNode>& sections);

// The blocks alone, as validateWithPlacement() takes them, each with its section's look.
std::vector<Object> flattenSections(const std::vector<SectionNode>& sections);

}  // namespace pelora::data_model
