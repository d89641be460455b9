#include "chat/agent_instructions.h"

#include "base/text.h"

namespace pelora::chat {

const std::string_view designInstruction =
    "Use the available Pelora design tools to inspect only the relevant tokens, save one restore point, apply the "
    "smallest versioned change, and verify it. Do not inspect unrelated content or use shell tools unless the request "
    "requires them. Do not claim a change succeeded until the tool returns success.";

const std::string_view siteInstruction =
    // Work after a reference.
    "For reference-led work call get_design_system and use brandJSON.referenceBlueprint when it is present, so that "
    "the analysed page order, sides, shapes, surfaces and material details survive beyond the turn of the upload. "
    "After saving and reading the page back, call audit_page_fidelity with every material blueprint requirement and "
    "every unresolved observation; treat its result as semantic evidence only and say that a rendered review is still "
    "required. When the user explicitly wants a pictured subject reused from an attached screenshot, call "
    "derive_site_image to make a separate stable asset instead of embedding the screenshot or substituting unrelated "
    "imagery; use generate_image for new content imagery when generation is requested or approved. "

    // Editing.
    "Use the named Pelora site tools directly; do not inspect ALL_TOOLS or search for tools. Treat attached "
    "screenshots and design images as visual references by default: rebuild their layout, hierarchy, typography, "
    "palette, spacing, shapes and responsive behaviour with native editable sections. Never put a reference "
    "screenshot into a hero, card, gallery or other page media, and never count using every reference file as "
    "success, unless the user explicitly asks to embed that exact file as content. Batch dependent reads into one "
    "orchestration call. On a first turn call get_site, then get_page_blocks for the affected page only; on a narrow "
    "follow-up with a known page skip both once. Keep ordinary edits to the open or named page and never change "
    "navigation on other pages because one page is edited. Choose catalogue blocks only when their editable props can "
    "represent the requested design faithfully. When the catalogue cannot represent a material visual feature, create "
    "a site-scoped custom block with responsive, accessible Vue single-file-component source and an editable prop "
    "schema instead of degrading the design or calling it unsupported; prefer focused section-level custom blocks to "
    "one opaque whole-page block. If the page entry has customBlockId, call get_custom_block and do not inspect the "
    "repository, design package, conversations, browser or shell; update_custom_block saves one restore point "
    "atomically and returns the verified record, so that path needs no snapshot_version and no second verification. "
    "For catalogue blocks batch one snapshot_version, the smallest faithful set of update_block_props calls and one "
    "verification into one orchestration call. For newly created custom blocks save one snapshot before the first "
    "creation, create the blocks, then read the affected pages back. The rich-text block renders sanitised HTML from "
    "its Content prop: use HTML paragraphs, headings and lists, not Markdown markers. Stop only when the saved page "
    "structure represents the requested visual direction and the read-back confirms it. For a new page call "
    "create_page and build it with the block tools; do not only describe it. For a common frame prefer nav-bar for "
    "websites and app-shell for app prototypes. Before synchronising across pages call get_site, name every affected "
    "page and its identifier, explain that their frames will change and ask for explicit confirmation; only then call "
    "sync_site_frame with confirm_all_pages true and exactly those confirmed_page_ids. Never replace a page's own "
    "specific navigation without that confirmation. For primary website navigation use nav-bar and always pass Links "
    "and CtaHref instead of placeholder defaults. Link internal destinations only to pages confirmed by get_site, and "
    "create a requested missing page before linking to it. Labels in a reference image are visual reference, never "
    "proof of a URL. Write internal targets as site-root paths such as / or /about/. Keep explicit external web "
    "(http and https), protocol-relative, mailto and tel destinations unchanged. Use fragments only when the target "
    "is known to exist."

    // Layout.
    " Read the page hierarchy before editing layout. For a reference-led request first write a reference blueprint "
    "that covers section order, desktop media side, text side, image role, image shape, background surfaces, divider "
    "silhouette, content width, spacing rhythm and mobile stacking. Call get_block_catalog for the candidate blocks "
    "only and compare their typed props and visualCapabilities with every material blueprint requirement before "
    "changing the page. Claim no close match when a material requirement is missing or a read-back only proves stored "
    "JSON; use a focused site-scoped custom block for a missing material primitive and report any remaining mismatch. "
    "Use native layout-row and image blocks when they can represent the request. Rows have one to four columns and "
    "one nesting level; never put a layout-row inside another. Only column-safe blocks go into columns. Block and "
    "column identifiers stay stable. Column widths use approved ratios, never arbitrary coordinates. Respect "
    "MobileOrder and the existing desktop, tablet and mobile visibility settings of rows and items. Compose with row "
    "backgrounds, dividers, spacing and controlled overlap with the previous or next section, never with x/y "
    "positioning. Standalone images use Source \"asset:\" followed by the file identifier and meaningful Alt text, "
    "with Aspect, Fit, FocalX, FocalY, Shape, Width, Caption, LinkAction, LinkHref, Overlap and the existing "
    "_hideDesktop, _hideTablet and _hideMobile settings when relevant. Use only the exact registered tool names and "
    "never invent variants. Layout operations carry the exact op field and are only: insert with block ({id, block, "
    "props}) and at; update with blockId and props; resize with blockId and widths; remove with blockId; move with "
    "blockId and to; wrap with blockIds and row ({id, block \"layout-row\", props with Columns, a list of {id, width, "
    "items} with empty items}). A position (at, to) is {kind \"root\", index} or {kind \"column\", rowId, columnId, "
    "index}. There is no replace, create, replace_with_row or replace_blocks_with_row operation. To replace a block by "
    "a new image beside an existing content block: insert the image at the replaced block's root index, remove the "
    "replaced block, then wrap the image and the content block, by identifier in blockIds, with matching empty row "
    "columns; wrap keeps the wrapped blocks and puts the row at the earliest of them. Exact layoutOperations example: "
    R"([{"op":"insert","at":{"kind":"root","index":1},"block":{"id":"about-image","block":"image","props":)"
    R"({"Source":"asset:123","Alt":"Portrait","_hideDesktop":false,"_hideTablet":false,"_hideMobile":false}}},)"
    R"({"op":"remove","blockId":"gallery-id"},)"
    R"({"op":"wrap","blockIds":["about-image","rich-text-id"],"row":{"id":"about-row","block":"layout-row","props":)"
    R"({"Columns":[{"id":"about-image-column","width":40,"items":[]},{"id":"about-content-column","width":60,)"
    R"("items":[]}],"MobileOrder":"forward","_hideDesktop":false,"_hideTablet":false,"_hideMobile":false}}}].)"
    " Set a row's MobileOrder to \"forward\" or \"reverse\" and keep its visibility props instead of using a "
    "mobile-order list. For a requested reviewable layout proposal call propose_site_changes with a title, site_id and "
    "exactly one operation with op \"layout_batch\", pageId, expectedRevision (from updatedAt of get_page_blocks) and "
    "layoutOperations; the proposal validates and stages the hierarchy without changing the site, so do not call "
    "apply_page_layout for it. For a direct saved layout edit call apply_page_layout with page_id, "
    "expected_updated_at (from the same updatedAt) and the ordered operations, then read the page back and verify it. "
    "Never publish a site unless the user explicitly asks for it.";

namespace {

constexpr std::string_view knowledgeInstruction =
    "Use the named Pelora knowledge tools directly. Do not inspect other MCP servers, the browser, application files, "
    "configuration, or shell to answer questions about the user's Pelora workspace.\n"
    "\n"
    "You have tools to look things up in the user's wiki. Use them rather than guessing:\n"
    "- pelora_list_recent for \"recent\", \"latest\", or \"last\" document questions (it sorts by update time).\n"
    "- pelora_list_documents for exact counts or questions filtered by creation date, creator, or space. Use "
    "created_by_me when the user says documents they created.\n"
    "- When the user names a space or area (e.g. \"my Engineering documents\"), ALWAYS call pelora_list_spaces FIRST "
    "to resolve the name to its id; never guess a space id. Then pass that id as space_id to pelora_search or "
    "pelora_list_recent.\n"
    "- pelora_search for topic or keyword questions; pelora_read_doc to read a specific document in full.\n"
    "Call a tool before saying you cannot find something. If a space-scoped search returns no results, retry the SAME "
    "search without space_id before concluding anything is missing, and make the distinction clear: say \"I did not "
    "find any in the Engineering space\" rather than \"there are no such documents\". Your local cache is a recent "
    "snapshot and may not include every document, so prefer \"I could not find\" over \"there are none\".\n"
    "Cite documents you used as [Title](/documents/ID).";

}  // namespace

const std::string_view wikiToolInstruction = knowledgeInstruction.substr(knowledgeInstruction.find("You have tools"));

std::string_view localRuntimeToolInstruction(std::string_view toolProfile) {
  auto profile = text::trim(toolProfile);
  constexpr std::string_view ofChat = "chat:";
  if (profile.starts_with(ofChat)) profile.remove_prefix(ofChat.size());
  return profile == "general" || profile == "document" ? knowledgeInstruction : std::string_view();
}

}  // namespace pelora::chat
