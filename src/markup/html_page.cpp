#include "markup/html_page.h"

#include <csetjmp>
#include <ctime>

#include "base/text.h"

namespace pelora::markup {

namespace {

// The parser takes quadratic time and memory for some kinds of nesting that no real page has. Real
// pages of 2 MiB need a tenth of this.
constexpr double longestSeconds = 2;
constexpr std::size_t mostMemory = std::size_t(512) << 20;

double processorSeconds() {
  timespec time{};
  ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

// Gives the parser its memory, which is how it can be stopped: it is C, keeps nothing but this memory
// and may be left by a jump.
struct Allowance {
  std::pmr::monotonic_buffer_resource* memory;
  double until = processorSeconds() + longestSeconds;
  std::size_t used = 0;
  unsigned calls = 0;
  std::jmp_buf stop;

  static void* allocate(void* self, std::size_t size) {
    auto& allowance = *static_cast<Allowance*>(self);
    allowance.used += size;
    bool exhausted =
        allowance.used > mostMemory || (++allowance.calls % 256 == 0 && processorSeconds() > allowance.until);
    if (exhausted) std::longjmp(allowance.stop, 1);
    return allowance.memory->allocate(size);
  }
};

const GumboNode* parseWithin(Allowance& allowance, std::string_view html) {
  auto options = kGumboDefaultOptions;
  options.allocator = Allowance::allocate;
  options.deallocator = [](void*, void*) {};
  options.userdata = &allowance;
  options.max_errors = 0;
  if (setjmp(allowance.stop) != 0) return nullptr;
  return gumbo_parse_with_options(&options, html.data(), html.size())->document;
}

}  // namespace

Result<HTMLPage> HTMLPage::parse(std::string_view html) {
  HTMLPage page;
  page.memory_ = std::make_unique<std::pmr::monotonic_buffer_resource>(html.size() * 4 + 4096);
  Allowance allowance{.memory = page.memory_.get(), .stop = {}};
  page.root_ = parseWithin(allowance, html);
  if (!page.root_) return fail(errors::tooLarge, "the page is nested too deep to be read");
  return page;
}

bool isElement(const GumboNode* node) { return node->type == GUMBO_NODE_ELEMENT || node->type == GUMBO_NODE_TEMPLATE; }

GumboTag tagOf(const GumboNode* node) { return isElement(node) ? node->v.element.tag : GUMBO_TAG_LAST; }

bool isTextNode(const GumboNode* node) {
  return node->type == GUMBO_NODE_TEXT || node->type == GUMBO_NODE_WHITESPACE || node->type == GUMBO_NODE_CDATA;
}

std::string_view attributeOf(const GumboNode* node, const char* name) {
  auto attribute = isElement(node) ? gumbo_get_attribute(&node->v.element.attributes, name) : nullptr;
  return attribute ? std::string_view(attribute->value) : std::string_view();
}

bool hasAttribute(const GumboNode* node, const char* name) {
  return isElement(node) && gumbo_get_attribute(&node->v.element.attributes, name);
}

bool hasClass(const GumboNode* node, std::string_view name) {
  for (auto part : text::split(attributeOf(node, "class"), " ")) {
    if (text::trim(part) == name) return true;
  }
  return false;
}

std::string textOf(const GumboNode* node) {
  std::string text;
  auto add = [&](const GumboNode* part) {
    if (isTextNode(part)) text += part->v.text.text;
    auto tag = tagOf(part);
    return tag != GUMBO_TAG_SCRIPT && tag != GUMBO_TAG_STYLE;
  };
  walk(node, add, [](auto) {});
  return text;
}

std::string decodeEntity(std::string_view entity) {
  // A page begins with its first letter: a blank alone would be none of its text.
  auto page = HTMLPage::parse('x' + std::string(entity));
  return page ? textOf(page->root()).substr(1) : std::string(entity);
}

}  // namespace pelora::markup
