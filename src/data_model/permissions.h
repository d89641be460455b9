#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::data_model {

// What a role, a workspace or a feature can grant.
struct Permission {
  int id = 0;
  std::string key, name, description;
  int pageID = 0;  // the page of the application that it belongs to; 0 for none
  bool isGlobalOnly = false;
};

// In the order in which the service walks through them, which is not that of their ids.
const std::vector<Permission>& allPermissions();

const Permission* findPermission(std::string_view key);  // null for an unknown one

}  // namespace pelora::data_model
