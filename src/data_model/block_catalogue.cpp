#include "data_model/block_catalogue.h"

#include "base/text.h"
#include "data_model/notation.h"

namespace pelora::data_model {

namespace {

// `kind` is the category, then "top-level-only" where the block may stand nowhere else, then what it is
// capable of. `props` are the properties that an editor offers, in its order. One with a type, or with
// the texts it allows, is checked; a bare name takes any value. The text is a note for editors.
struct BlockType {
  std::string_view key, kind, name, description, props, visualCapabilities = "";
};

constexpr BlockType blockTypes[] = {
    {"nav-bar", "website top-level-only", "Navigation bar", "Top navigation with brand, links and a call to action",
     "Logo image, SiteName string, Links array, CtaLabel string, CtaAction string, CtaHref string, "
     "BackgroundColor color, TextColor color, Sticky boolean, Border boolean `false removes the line under the bar`, "
     "Width contained|full `full runs the bar edge to edge with a 4vw inset`, LinksAlign start|center|end, "
     "BrandSize md|lg, Dropdowns chevron|plain `plain hides the folder chevron`",
     "custom-background custom-text-colour sticky-navigation"},
    {"hero", "website", "Hero", "Large opening section with headline, actions and media",
     "Eyebrow string, Title string, Subtitle string, PrimaryLabel string, PrimaryAction string, PrimaryHref string, "
     "SecondaryLabel string, SecondaryAction string, SecondaryHref string, Image image, ImageFit crop|natural, "
     "ImageShape rounded|arch|organic|pentagon|circle|square "
     "`pentagon produces the supported five-sided media silhouette`, "
     "Layout image-right|image-left|centered|full-bleed, Slides array, AutoRotate boolean, RotationSeconds number, "
     "ShowNavigation boolean",
     "image-left image-right pentagon-image organic-image full-bleed-media"},
    {"feature-grid", "website", "Feature grid", "Grid of features with icon, title and description",
     "Title, Subtitle, Columns, MobileColumns, Gap, Features"},
    {"testimonials", "website", "Testimonials", "Customer quotes with name, role and avatar", "Title, Items"},
    {"pricing-table", "website", "Pricing table", "Plans, features and call-to-action buttons",
     "Title, Subtitle, Plans"},
    {"shop-grid", "website commerce", "Product grid", "Manual or connected product catalogue cards",
     "Source, Title, Subtitle, Columns, MobileColumns, Gap, ImageShape, Style, Category, FeaturedOnly, Sort, Limit, "
     "CtaLabel, ShowPrice, ShowDescription, Items, ImageRatio, Width"},
    {"shop-products", "website commerce", "Live products",
     "Live commerce products resolved from the connected catalogue",
     "Title, Subtitle, Category, FeaturedOnly, Sort, Limit, Display, Columns, MobileColumns, Gap, ShowAddToCart, "
     "ShowBadges, ViewAllLabel"},
    {"shop-catalogue", "website top-level-only commerce", "Shop catalogue",
     "Searchable and filterable commerce catalogue page",
     "Title, Subtitle, ShowSearch, ShowAvailability, ShowCategories, ShowSort, PageSize, Columns, MobileColumns, Gap, "
     "ShowAddToCart, ShowBadges"},
    {"cta-band", "website", "Call to action", "Focused conversion message with primary action",
     "Title, Subtitle, ButtonLabel, ButtonAction, ButtonHref, Style"},
    {"footer", "website top-level-only", "Footer", "Site footer with brand, links and legal copy",
     "SiteName, Tagline, Columns, Social, Copyright, Logo, LogoPosition, LogoSize, LogoHeight, LogoGap, BrandSize, "
     "Alignment"},
    {"blog-list", "website content", "Blog list", "Connected content cards for articles or updates",
     "Title, Layout, Posts"},
    {"blog-post-header", "website content", "Article header", "Article title, metadata and feature image",
     "Title, Subtitle, Author, Date, Tag, HeroImage"},
    {"story-feature", "website", "Story feature", "Editorial image and text section for a brand story",
     "Eyebrow string, Title string, Body string, ButtonLabel string, ButtonAction string, ButtonHref string, "
     "ButtonIcon string, SecondaryLabel string, SecondaryAction string, SecondaryHref string, SecondaryIcon string, "
     "Image image, ImageAlt string, Layout image-right|image-left|overlap-card|image-background, "
     "ImageShape rounded|arch|organic|pentagon|square, Panel plain|card",
     "image-left image-right organic-image pentagon-image overlap-card image-background"},
    {"decorative-text", "website", "Decorative text", "Large typographic statement or pull quote",
     "Text string, Shape wave|arc|straight, Repeat boolean, Tone text|primary|secondary|accent, "
     "Motion none|scroll `scroll runs the text as a continuous marquee; honours reduced-motion`, "
     "Speed number `Seconds per marquee loop, 5 to 120`, "
     "TextStyle heading-1|heading-2|heading-3|body `Sizes the text from the site type scale`, "
     "Wavelength number `Pixels per wave, 200 to 3000; wave shape only`, "
     "Amplitude number `Wave height in pixels, 0 to 400; wave shape only`, "
     "Direction left|right `Marquee travel direction`",
     "curved-text wavy-text"},
    {"image-gallery", "website", "Image gallery", "Responsive gallery of managed images",
     "Title, Columns, MobileColumns, Gap, Images, Layout, Ratio, Lightbox, HoverTitle, Width"},
    {"video", "website", "Video", "Embedded or hosted video with supporting copy",
     "Source, YouTubeURL, Video, Caption, Aspect"},
    {"subscribe", "website capture", "Subscribe", "Email subscription form with configurable copy",
     "Title, Subtitle, Placeholder, ButtonLabel, SuccessMessage, Disclaimer"},
    {"rich-text", "website", "Rich text", "Formatted headings, paragraphs, lists and links", "Content, Width"},
    {"faq", "website", "FAQ", "Expandable questions and answers", "Title, Items"},
    {"logo-cloud", "website", "Logo cloud", "Collection of customer, partner or publication logos", "Title, Logos"},
    {"contact", "website capture", "Contact form", "Contact details and a message form",
     "Eyebrow, Title, Subtitle, Email, Phone, Address, ShowForm, NameLabel, NamePlaceholder, EmailLabel, "
     "EmailPlaceholder, MessageLabel, MessagePlaceholder, ButtonLabel, EmailButtonLabel, FallbackLabel, SuccessTitle, "
     "SuccessMessage, Layout, FormStyle"},
    {"app-shell", "app top-level-only", "App shell", "Application navigation and content frame",
     "AppName, NavItems, ActiveItem, ShowTopbar, UserName, BodyHint"},
    {"data-table", "app", "Data table", "Structured rows with headings and actions",
     "Title, Columns, Rows, Dense, ShowActions"},
    {"form-panel", "app", "Form panel", "Grouped application form fields and actions",
     "Title, Description, Fields, SubmitLabel"},
    {"card-grid", "app", "Card grid", "Grid of application records or resources",
     "Title, Columns, MobileColumns, Gap, Cards"},
    {"stat-row", "app", "Stat row", "Row of key metrics with change indicators", "Stats"},
    {"dialog-mock", "app", "Dialog mock", "In-flow dialog panel with confirm and cancel actions",
     "Title, Body, ConfirmLabel, CancelLabel"},
    {"layout-row", "website top-level-only", "Row and columns",
     "Responsive row with one to four columns of ordered content",
     "Columns array, MobileOrder forward|reverse, ContentWidth narrow|standard|wide|full, "
     "Background none|theme|custom|image, BackgroundColor color, BackgroundImage image, FullBleed boolean, "
     "Padding none|small|medium|large|xlarge, Gap none|small|medium|large, "
     "VerticalAlignment top|center|bottom|stretch, Radius none|small|medium|large, Border boolean, BorderColor color, "
     "TopDivider none|straight|wave|curve|angle, BottomDivider none|straight|wave|curve|angle, Overlap object",
     "responsive-columns custom-background background-image full-bleed-surface shape-divider straight-divider "
     "wave-divider curve-divider angle-divider controlled-overlap"},
    {"image", "website", "Image", "Single image with responsive crop, shape, caption and link controls",
     "Source image, Alt string, Aspect original|square|portrait|landscape|wide, Fit cover|contain, FocalX number, "
     "FocalY number, Zoom number, MobileFraming object, Shape square|rounded|circle|arch|organic|pentagon, "
     "Width fill|intrinsic, Caption string, LinkAction string, LinkHref string, Overlap object",
     "responsive-crop focal-point circle-image arch-image organic-image pentagon-image"},
    {"heading", "website", "Heading", "Standalone heading for composed page layouts",
     "Text string, Level h1|h2|h3|h4|h5|h6, Alignment left|center|right, Overlap object, Color color",
     "semantic-heading-level text-alignment controlled-overlap"},
    {"button", "website", "Button", "Standalone call-to-action button",
     "Label string, Action string, Href string, Icon string, Style primary|secondary|text, "
     "Alignment left|center|right, Overlap object",
     "button-style button-alignment icon controlled-overlap"},
    {"form", "website capture", "Form", "A form with your own fields, whose submissions are stored and emailed",
     "FormKey string `Identifies this form so its submissions have their own inbox`, Title string, Intro string, "
     "Fields array `The fields shown to the visitor`, ButtonLabel string, SuccessTitle string, SuccessMessage string, "
     "FormStyle card|plain, NotifyEmail string "
     "`Where a notification is sent, comma-separated, up to five addresses; submissions are stored regardless`",
     "custom-background"},
    {"contact-form", "website capture", "Contact form", "Standalone message form for placement beside custom content",
     "Email, NameLabel, NamePlaceholder, EmailLabel, EmailPlaceholder, MessageLabel, MessagePlaceholder, ButtonLabel, "
     "FallbackLabel, SuccessTitle, SuccessMessage, FormStyle, Overlap"},
    {"divider", "website", "Divider", "Decorative or structural divider between content items",
     "Style straight|dashed|dotted, Width short|medium|full, Color color, Overlap object",
     "straight-divider dashed-divider dotted-divider controlled-overlap"},
    {"spacer", "website", "Spacer", "Responsive vertical space between content items", "Size small|medium|large|xlarge",
     "responsive-spacing"},
    {"icon", "website", "Icon", "A single icon at a chosen size and colour",
     "Name string `Font Awesome name without the fa- prefix`, Size sm|md|lg|xl, Color color, Align left|center|right",
     "icon-size icon-colour"},
    // Items come second in the editor, but are checked last.
    {"list", "website", "List", "Bulleted or numbered list of short items",
     "Style bulleted|numbered|checks, Items, Marker color, Items array", "bulleted-list numbered-list check-list"},
    {"embed", "website", "Embed", "Embedded content from a supported provider",
     "Provider youtube|vimeo|maps|spotify|soundcloud `Only allowlisted providers are embeddable`, URL string, "
     "Ratio 16x9|4x3|1x1, Title string `Accessible title for the embedded frame`",
     "responsive-embed"},
    {"social-links", "website", "Social links", "Icon links to social profiles and email",
     "Social array `Items of Network and Href; unknown networks and unsafe links are dropped`, Size sm|md|lg, "
     "Alignment left|center|right"},
};

void addProp(Definition& block, const Entry& prop) {
  if (!text::isOneOf(prop.name, block.editableProps)) block.editableProps.push_back(prop.name);
  auto type = prop.words[0];
  if (type.empty()) return;
  auto allowed = text::split(type, "|");
  if (allowed.size() == 1) {
    block.propDefinitions.push_back({prop.name, type, {}, prop.text});
  } else {
    block.propDefinitions.push_back({prop.name, "string", std::move(allowed), prop.text});
  }
}

Definition expand(const BlockType& type) {
  auto kind = text::split(type.kind, " ");
  Definition block{.key = type.key, .name = type.name, .description = type.description, .category = kind[0]};
  for (auto word = kind.begin() + 1; word != kind.end(); ++word) {
    if (*word == topLevelOnly) {
      block.placement = topLevelOnly;
    } else {
      block.capabilities.push_back(*word);
    }
  }
  for (const auto& prop : entriesOf(type.props)) addProp(block, prop);
  if (!type.visualCapabilities.empty()) block.visualCapabilities = text::split(type.visualCapabilities, " ");
  return block;
}

const Definition* find(std::string_view key) {
  for (const auto& block : definitions()) {
    if (block.key == key) return &block;
  }
  return nullptr;
}

}  // namespace

const std::vector<Definition>& definitions() {
  static const auto all = [] {
    std::vector<Definition> blocks;
    for (const auto& type : blockTypes) blocks.push_back(expand(type));
    return blocks;
  }();
  return all;
}

bool isKnownBlock(std::string_view key) { return find(key) != nullptr; }

Placement defaultPlacement(std::string_view key) {
  auto block = find(key);
  return block ? block->placement : columnSafe;
}

const std::vector<PropDefinition>& blockPropDefinitions(std::string_view key) {
  static const std::vector<PropDefinition> none;
  auto block = find(key);
  return block ? block->propDefinitions : none;
}

Result<> validateSemanticActions(json::Value& value) {
  if (value.is_array()) {
    for (auto& item : value) TRY(validateSemanticActions(item));
  }
  if (!value.is_object()) return {};
  for (auto& [key, member] : value.get_ref<Object&>()) {
    if (!key.ends_with("Action")) {
      TRY(validateSemanticActions(member));
      continue;
    }
    auto text = member.get_ptr<const std::string*>();
    if (!text) return fail("{} is not a known semantic action", key);
    std::string action(text::trim(*text));
    if (!action.empty() && !text::isOneOf(action, knownSemanticActionKeys))
      return fail("{} is not a known semantic action", key);
    member = std::move(action);
  }
  return {};
}

}  // namespace pelora::data_model
