#pragma once

#include <string>
#include <string_view>

namespace pelora::markup {

// What a reader sees of a web page, as Markdown: its main part, where the page marks one, without
// scripts and menus. Links are made absolute with the address that the page came from. Stops soon
// after `enough` bytes.
std::string htmlToMarkdown(std::string_view html, const std::string& pageAddress,
                           std::size_t enough = std::size_t(16) << 20);

}  // namespace pelora::markup
