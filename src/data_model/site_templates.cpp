/*
 * Builds the ready-made sites from literals and hands them out as one list that lasts as long as
 * the program. A function for each site describes its pages as bands of blocks. withPages() then
 * orders the pages, and tplSections() turns the bands of a page into SectionNodes with ids of
 * their own and has encodeSite() make the stored text. The shops take a longer way through
 * storefront() and storefrontPages(), which give them the same navigation bar and the same three
 * pages besides the home page. A page that encodeSite() refuses keeps the whole list from being
 * made.
 */
#include "data_model/site_templates.h"

#include <stdexcept>

#include "data_model/site_document.h"

namespace pelora::data_model {

namespace {

// A block before it has an id. tplSections() gives it one and makes it a Node, so a template names
// just the key and the props it sets itself; empty props are left out of the stored text.
struct SiteTemplateBlock {
  std::string key;
  Object props;

  // Not explicit, so that a bare "hero" in a list of blocks, or frame("nav-bar"), becomes a block
  // without props. The key has to stay a const char*: from a std::string parameter the literal
  // would need two user-defined conversions in a row, which C++ doesn't allow, and those calls
  // would no longer compile.
  SiteTemplateBlock(const char* key, Object props = {}) : key(key), props(std::move(props)) {}
};

using Blocks = std::vector<SiteTemplateBlock>;

// A section as wide as the page.
struct TplBand {
  // Empty means not set: SectionNode writes these three with OmitEmpty, so the stored section then
  // has no such member. frame() and band() fill the struct by position, so the order of the fields
  // counts.
  std::string theme, padY, width;
  Blocks blocks;
};

// The title does more than show: in lower case it becomes part of the ids of the page's sections
// and blocks. Two pages of one site therefore need titles that differ in more than case, and a new
// title changes those ids.
struct TplPage {
  std::string title, slug;
  std::vector<TplBand> bands;
};

// Edge to edge, as bars and footers are.
TplBand frame(SiteTemplateBlock block) { return {"", "none", "full", {std::move(block)}}; }

// Leaves the width unset, where frame() asks for "full". An empty theme is left out too, so
// band("", ...) stores no more than the padding and the blocks.
TplBand band(const char* theme, Blocks blocks, const char* padY = "lg") { return {theme, padY, "", std::move(blocks)}; }

// Takes the bands by value because it moves the props out of them. For the prefix "tpl-blog-home"
// the four bands become tpl-blog-home-sec-1 to -sec-4, and their blocks tpl-blog-home-1 to -4.
std::string tplSections(const std::string& prefix, std::vector<TplBand> bands) {
  std::vector<SectionNode> sections;
  // Counts through the whole page and doesn't start again with a band, or the first blocks of two
  // bands would get the same id.
  int blocks = 0;
  for (auto& band : bands) {
    // The size is read before the section is added, hence the + 1 to number from 1.
    SectionNode section{.id = fmt::format("{}-sec-{}", prefix, sections.size() + 1), .theme = band.theme};
    section.width = band.width;
    section.padY = band.padY;
    for (auto& block : band.blocks) {
      Node node{.kind = "block", .id = fmt::format("{}-{}", prefix, ++blocks), .block = block.key};
      node.props = std::move(block.props);
      section.children.push_back(std::move(node));
    }
    sections.push_back(std::move(section));
  }
  // Changes the sections while it encodes them, which does no harm here because they aren't used
  // again.
  auto text = encodeSite(sections);
  // The input is built into the program, so a refusal means that a template above or below is
  // wrong, not that a user did something. The exception leaves through builtinSiteTemplates(), and
  // its text names the prefix, which tells the site and the page.
  if (!text) throw std::logic_error(fmt::format("invalid built-in template {}: {}", prefix, text.error().text()));
  return std::move(*text);
}

// The first page is the site's home.
SiteTemplate withPages(SiteTemplate site, std::vector<TplPage> pages) {
  // The key serves as the slug as well, so the functions that make the sites leave the slug alone.
  site.slug = site.key;
  for (auto& page : pages) {
    auto prefix = fmt::format("tpl-{}-{}", site.key, text::lower(page.title));
    // Read before the page is added: the first page gets 0 and with it isHome, the next ones 1, 2
    // and so on. Moving another page to the front of the list makes that one the home page.
    int order = int(site.pages.size());
    site.pages.push_back({page.title, page.slug, order == 0, order, tplSections(prefix, std::move(page.bands))});
  }
  return site;
}

// The bands of one dashboard page: the shell with its menu from edge to edge, then the body in a
// band with less padding than usual. Both pages get the same menu and differ in activeItem, for
// which dashboard() passes the label of one of the two items. A page added there needs an item
// here to be reached from the menu.
std::vector<TplBand> tplDashboardBlocks(const char* activeItem, Blocks body) {
  auto item = [](const char* icon, const char* label, const char* address) {
    return json::Value{{"Icon", icon}, {"Label", label}, {"Href", address}};
  };
  Object shell{{"AppName", "Console"}, {"ActiveItem", activeItem}, {"ShowTopbar", true}};
  shell["NavItems"] = json::Value::array({item("🏠", "Main", "/"), item("📝", "Form", "/form/")});
  return {frame({"app-shell", std::move(shell)}), band("lightest", std::move(body), "md")};
}

// Filled by position with three strings of one type, so the compiler won't notice two that are
// swapped. The text becomes the Subtitle in hero() but the Body in storyFeature().
struct Copy {
  const char *eyebrow, *title, *text;
};

// An empty Link{} has null pointers. hero() takes that as no second button; storyFeature() and
// ctaBand() make no such test, so they need a filled one, as does the primary link of hero().
struct Link {
  const char *label, *action;
};

SiteTemplateBlock hero(Copy copy, Link primary, Link secondary, const char* layout, const char* imageShape) {
  Object props{{"Eyebrow", copy.eyebrow},         {"Title", copy.title},
               {"Subtitle", copy.text},           {"PrimaryLabel", primary.label},
               {"PrimaryAction", primary.action}, {"Layout", layout},
               {"ImageShape", imageShape}};
  // Without a second link both props are absent, not null or empty. The about page of the shops
  // relies on this by passing {}.
  if (secondary.label) {
    props["SecondaryLabel"] = secondary.label;
    props["SecondaryAction"] = secondary.action;
  }
  return {"hero", std::move(props)};
}

// The limit is a number but the columns are a string, as the prop is stored. The callers ask for
// twice as many products as columns, 8 with "4" or 10 with "5", which makes two full rows; change
// the two together to keep that.
SiteTemplateBlock shopProducts(const char* title, const char* subtitle, int limit, const char* columns,
                               const char* viewAll) {
  return {"shop-products",
          {{"Title", title},
           {"Subtitle", subtitle},
           {"Sort", "newest"},
           {"Limit", limit},
           {"Columns", columns},
           {"ShowAddToCart", true},
           {"ShowBadges", true},
           {"ViewAllLabel", viewAll}}};
}

// The layout, image shape and panel are passed on as plain strings, so a wrong word isn't caught
// by the compiler; the first check it can meet is encodeSite().
SiteTemplateBlock storyFeature(Copy copy, Link button, const char* layout, const char* imageShape, const char* panel) {
  return {"story-feature",
          {{"Eyebrow", copy.eyebrow},
           {"Title", copy.title},
           {"Body", copy.text},
           {"ButtonLabel", button.label},
           {"ButtonAction", button.action},
           {"Layout", layout},
           {"ImageShape", imageShape},
           {"Panel", panel}}};
}

// The style is the button band's own setting and apart from the theme of the band around it, which
// the caller picks with band().
SiteTemplateBlock ctaBand(const char* title, const char* subtitle, Link button, const char* style) {
  return {"cta-band",
          {{"Title", title},
           {"Subtitle", subtitle},
           {"ButtonLabel", button.label},
           {"ButtonAction", button.action},
           {"Style", style}}};
}

// Called anew for each shop page, so every page stores its own copy of the bar and a change here
// reaches them all when the list is next made. The addresses end in the slugs that
// storefrontPages() gives, such as about-us and contact, and have to change with them.
TplBand storefrontNavigation() {
  auto link = [](const char* label, const char* action, const char* address) {
    return json::Value{{"Label", label}, {"Action", action}, {"Href", address}};
  };
  auto links = json::Value::array(
      {link("Home", "shop.home", "/shop"), link("Products", "shop.products", "/shop/products"),
       link("About", "shop.about", "/shop/pages/about-us"), link("Contact", "shop.contact", "/shop/contact")});
  return frame({"nav-bar", {{"SiteName", "Your store"}, {"Links", links}, {"CtaLabel", ""}, {"Sticky", true}}});
}

// The action names are the ones that storefrontNavigation() uses for the same two pages, so a
// renamed action has to be changed in both places.
constexpr Link browseProducts{"Browse products", "shop.products"}, contactUs{"Contact us", "shop.contact"};

// Takes the home page's own bands and adds the other pages. The navigation goes in front of them
// here, so a shop mustn't bring its own or it would have two. It also takes the first number: the
// hero of heritage-store's home page is tpl-heritage-store-home-2.
std::vector<TplPage> storefrontPages(std::vector<TplBand> home) {
  home.insert(home.begin(), storefrontNavigation());
  SiteTemplateBlock catalogue{"shop-catalogue",
                              {{"Title", "Products"},
                               {"Subtitle", "Search, filter and find what you are looking for."},
                               {"ShowSearch", true},
                               {"ShowAvailability", true},
                               {"ShowCategories", true},
                               {"ShowSort", true},
                               {"PageSize", 12},
                               {"Gap", "md"},
                               {"ShowAddToCart", true},
                               {"ShowBadges", true}}};
  // Four bands but five blocks, since the third holds two. The rich text is thus block 4 in
  // section 3, and the closing call to action block 5 in section 4.
  std::vector<TplBand> about{
      storefrontNavigation(),
      band("lightest", {hero({"About us", "The people behind the store", "Who we are and what we care about."},
                             browseProducts, {}, "image-right", "arch")}),
      band("",
           {storyFeature({"Our story", "How it started", "Tell your customers why you opened the store."}, contactUs,
                         "image-left", "rounded", "plain"),
            {"rich-text",
             {{"Content", "<h2>What we stand for</h2><p>Good products, honest prices and help when you need it.</p>"},
              {"Width", "normal"}}}}),
      band("bright",
           {ctaBand("Ready to look around?", "See everything that is in the store today.", browseProducts, "solid")}),
  };
  // The wording of the form is set here in full, whereas marketing() uses the same block by its
  // key alone and so stores no props for it.
  SiteTemplateBlock contact{"contact",
                            {{"Eyebrow", "Get in touch"},
                             {"Title", "Contact us"},
                             {"Subtitle", "Ask about a product, an order or anything else."},
                             {"Email", ""},
                             {"Phone", ""},
                             {"Address", ""},
                             {"ShowForm", true},
                             {"NameLabel", "Name"},
                             {"NamePlaceholder", "Your name"},
                             {"EmailLabel", "Email"},
                             {"EmailPlaceholder", "you@example.com"},
                             {"MessageLabel", "Message"},
                             {"MessagePlaceholder", "How can we help?"},
                             {"ButtonLabel", "Send message"},
                             {"EmailButtonLabel", "Email us"},
                             {"FallbackLabel", "Prefer email?"},
                             {"SuccessTitle", "Message sent"},
                             {"SuccessMessage", "Thank you, we will get back to you soon."},
                             {"Layout", "split"},
                             {"FormStyle", "card"}}};
  return {{"Home", "/", std::move(home)},
          {"Products", "products", {storefrontNavigation(), band("", {catalogue})}},
          {"About", "about-us", std::move(about)},
          {"Contact", "contact", {storefrontNavigation(), band("lightest", {contact})}}};
}

// What the four shops share: version, type, category, capability and the pages besides the home
// page. A shop itself brings its key, texts, theme and home bands. The theme is kept as text and
// isn't parsed here, so an edit has to leave it valid JSON.
SiteTemplate storefront(const char* key, const char* name, const char* description, const char* theme,
                        std::vector<TplBand> home) {
  SiteTemplate site{key, 3, name, description, "storefront", "Retail"};
  site.capabilities = {"commerce"};
  site.themeJSON = theme;
  return withPages(std::move(site), storefrontPages(std::move(home)));
}

// Uses bare keys throughout, so no wording is stored with the blocks. The navigation and footer
// are repeated on each page because a page is stored whole and takes nothing from another.
SiteTemplate blog() {
  SiteTemplate site{"blog", 2, "Blog", "A simple blog with a home feed, post layout, and about page"};
  site.siteType = "website";
  site.category = "Editorial";
  site.capabilities = {"content"};
  return withPages(
      std::move(site),
      {{"Home", "/", {frame("nav-bar"), band("lightest", {"hero"}), band("", {"blog-list"}), frame("footer")}},
       {"Post", "post", {frame("nav-bar"), band("", {"blog-post-header", "rich-text"}), frame("footer")}},
       {"About", "about", {frame("nav-bar"), band("", {"rich-text"}), frame("footer")}}});
}

SiteTemplate marketing() {
  SiteTemplate site{"marketing", 2, "Marketing", "A marketing landing site with a full home page and contact page"};
  site.siteType = "website";
  site.category = "Business";
  site.capabilities = {"capture"};
  // Seven bands with nine blocks. Two blocks in one band share its theme and padding, as
  // pricing-table and faq do, which become blocks 6 and 7 of section 5.
  std::vector<TplBand> home{
      frame("nav-bar"),
      band("lightest", {"hero", "logo-cloud"}),
      band("", {"feature-grid"}),
      band("soft", {"testimonials"}),
      band("", {"pricing-table", "faq"}),
      band("bright", {"cta-band"}),
      frame("footer"),
  };
  return withPages(std::move(site),
                   {{"Home", "/", std::move(home)},
                    {"Contact", "contact", {frame("nav-bar"), band("lightest", {"contact"}), frame("footer")}}});
}

// The titles match the labels of the menu items in tplDashboardBlocks(), and the slugs match their
// addresses; a change to one needs the other.
SiteTemplate dashboard() {
  SiteTemplate site{"dashboard", 2, "Dashboard", "An app prototype with a dashboard view and a form view"};
  site.siteType = "app-prototype";
  site.category = "Application";
  return withPages(std::move(site), {{"Main", "/", tplDashboardBlocks("Main", {"stat-row", "data-table"})},
                                     {"Form", "form", tplDashboardBlocks("Form", {"form-panel"})}});
}

// The pieces of the theme are adjacent raw strings, which the compiler joins with nothing in
// between. A comma between two members must therefore stand inside one of the pieces.
SiteTemplate heritageStore() {
  return storefront(
      "heritage-store", "Heritage Store",
      "An editorial storefront with a story-led hero, live catalogue, and clear shopping actions",
      R"({"color":{"primary":"#A9682A","secondary":"#30261D","accent":"#D5A24B","background":"#F7F2E9",)"
      R"("surface":"#FFFDF9","text":"#211A14","textMuted":"#72665B","border":"#DED4C8"},)"
      R"("typography":{"fontFamily":"Inter","headingFamily":"Cormorant Garamond","baseSize":16,"scale":1.25,)"
      R"("headingWeight":600,"bodyWeight":400,"lineHeight":1.6},)"
      R"("radius":{"sm":3,"md":7,"lg":14,"full":9999},"shadow":{"level":"soft"}})",
      {band("lightest", {hero({"Made to last", "Things worth keeping",
                               "A considered collection, chosen for its quality and made with care."},
                              browseProducts, {"Our story", "shop.about"}, "image-right", "arch")}),
       band("", {shopProducts("The collection", "Each piece has earned its place.", 8, "4", "View all products")}),
       band("darkest", {storyFeature({"Our story", "Craft before fashion",
                                      "We work with makers who know their trade and stand behind what they make."},
                                     {"Read our story", "shop.about"}, "image-background", "square", "card")}),
       band("accent", {ctaBand("Looking for something particular?", "Tell us, and we will help you find it.", contactUs,
                               "outline")})});
}

// Puts the story before the products, unlike the other shops that have one on the home page. The
// subtitle of the products speaks of six pieces, so it has to change with the limit of 6.
SiteTemplate editorialRetail() {
  return storefront(
      "editorial-retail", "Editorial Retail",
      "A spacious magazine-inspired storefront for collections with a strong point of view",
      R"({"color":{"primary":"#BB3E2D","secondary":"#183042","accent":"#E4B44C","background":"#F5F0E8",)"
      R"("surface":"#FFFDF8","text":"#17212A","textMuted":"#65717A","border":"#D8D0C5"},)"
      R"("typography":{"fontFamily":"Source Sans 3","headingFamily":"DM Serif Display","baseSize":17,"scale":1.3,)"
      R"("headingWeight":400,"bodyWeight":400,"lineHeight":1.65},)"
      R"("radius":{"sm":0,"md":2,"lg":4,"full":9999},"shadow":{"level":"none"}})",
      {band("", {hero({"The new season", "Chosen, not just stocked", "A collection with a clear point of view."},
                      {"Explore the collection", "shop.products"}, {"About the collection", "shop.about"}, "image-left",
                      "square")}),
       band("lightest", {storyFeature({"The edit", "Why these pieces", "Less of everything, and all of it right."},
                                      {"Read the story", "shop.about"}, "image-right", "rounded", "plain")}),
       band("", {shopProducts("In this edition", "Six pieces that set the tone.", 6, "3", "See the full collection")}),
       band("darkest", {ctaBand("Have something in mind?", "We are glad to talk it through.",
                                {"Start a conversation", "shop.contact"}, "solid")})});
}

// Has no story on its home page; the last band pairs a feature grid with the call to action
// instead. The grid is written as a key with its props, which the constructor of SiteTemplateBlock
// takes directly.
SiteTemplate catalogueFirst() {
  return storefront(
      "catalogue-first", "Catalogue First",
      "A direct product-led storefront that makes a broad live catalogue easy to enter",
      R"({"color":{"primary":"#155F73","secondary":"#23333A","accent":"#D9822B","background":"#F3F6F6",)"
      R"("surface":"#FFFFFF","text":"#17272D","textMuted":"#64767C","border":"#D4DEE0"},)"
      R"("typography":{"fontFamily":"Manrope","headingFamily":"Manrope","baseSize":16,"scale":1.2,)"
      R"("headingWeight":750,"bodyWeight":400,"lineHeight":1.55},)"
      R"("radius":{"sm":4,"md":8,"lg":12,"full":9999},"shadow":{"level":"soft"}})",
      {band("soft", {hero({"In stock now", "Find it fast", "The whole range, live and ready to order."},
                          {"Browse all products", "shop.products"}, {"Ask for help", "shop.contact"}, "image-right",
                          "square")}),
       band("", {shopProducts("New in the range", "Fresh from the catalogue.", 10, "5", "Browse every product")}),
       band("lightest", {{"feature-grid", {{"Title", "Why order here"}, {"Columns", "3"}}},
                         ctaBand("Can't find it?", "Our team knows the range by heart.",
                                 {"Contact the team", "shop.contact"}, "outline")})});
}

SiteTemplate boutiqueStore() {
  auto products = shopProducts("This week's favourites", "A few things we love.", 6, "3", "View the whole range");
  // shopProducts() has no parameter for this, so it is added to the finished block. That has to
  // happen before the block is moved into its band below.
  products.props["FeaturedOnly"] = true;
  return storefront(
      "boutique-store", "Boutique Store",
      "A warm, intimate storefront for small ranges, makers, and high-touch service",
      R"({"color":{"primary":"#6D435A","secondary":"#3E3339","accent":"#C99065","background":"#F8F1F0",)"
      R"("surface":"#FFFCFB","text":"#2E2429","textMuted":"#796A71","border":"#E4D6D6"},)"
      R"("typography":{"fontFamily":"Lato","headingFamily":"Fraunces","baseSize":16,"scale":1.26,)"
      R"("headingWeight":600,"bodyWeight":400,"lineHeight":1.65},)"
      R"("radius":{"sm":8,"md":16,"lg":28,"full":9999},"shadow":{"level":"medium"}})",
      {band("lightest", {hero({"Welcome in", "Small by choice", "A little collection, and people who know each piece."},
                              {"Shop the collection", "shop.products"}, {"Meet the team", "shop.about"}, "image-right",
                              "organic")}),
       band("", {std::move(products)}),
       band("soft", {storyFeature({"Who we are", "A shop with a face", "We pick, pack and answer ourselves."},
                                  {"Our story", "shop.about"}, "image-left", "arch", "card")}),
       band("accent", {ctaBand("Need a hand?", "Ask for advice, a gift or something made to measure.",
                               {"Get in touch", "shop.contact"}, "solid")})});
}

}  // namespace

// The static list is made once, even if several threads ask at the same time, and the reference
// stays good until the program ends. If making it throws, nothing is kept and the next call tries
// again from the start.
const std::vector<SiteTemplate>& builtinSiteTemplates() {
  static const std::vector<SiteTemplate> all{
      blog(), marketing(), dashboard(), heritageStore(), editorialRetail(), catalogueFirst(), boutiqueStore()};
  return all;
}

}  // namespace pelora::data_model
