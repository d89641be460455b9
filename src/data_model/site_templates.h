#pragma once

#include <string>
#include <vector>

// The ready-made sites that the site builder offers.
namespace pelora::data_model {

struct SiteTemplatePage {
  std::string title, slug;
  bool isHome = false;
  int sortOrder = 0;
  std::string blocksJSON;  // as encodeSite() gives it

  void members(auto&& json) {
    json("Title", title);
    json("Slug", slug);
    json("IsHome", isHome);
    json("SortOrder", sortOrder);
    json("BlocksJSON", blocksJSON);
  }
};

struct SiteTemplate {
  std::string key;
  int templateVersion = 0;
  std::string name, description;
  std::string siteType;  // website, app-prototype or storefront
  std::string category, slug;
  std::vector<std::string> capabilities;
  std::string themeJSON;  // colours, fonts and shapes; empty for the site builder's own
  std::vector<SiteTemplatePage> pages;
};

// Made when first asked for.
const std::vector<SiteTemplate>& builtinSiteTemplates();

}  // namespace pelora::data_model
