#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data_model/permissions.h"

namespace pelora::data_model {

// Permissions that the service switches on together, workspace by workspace.
struct FeatureDefinition {
  int id;
  std::string_view key, name, description;
  std::string_view permissionKeys;  // as for listOf()
};
inline constexpr int featureIDCloudAgents = 14;
extern const std::array<FeatureDefinition, 14> allFeatureDefinitions;

// A feature with permissions of its own, so that changing one leaves the catalogue as it is.
struct Feature {
  int id = 0;
  std::string key, name, description;
  std::vector<Permission> permissions;
};
const std::vector<Feature>& allFeatures();

// A key that the catalogue lacks is left out with a line on standard error.
std::vector<Feature> buildAllFeatures(std::span<const FeatureDefinition> definitions = allFeatureDefinitions);

// What people who read and people who write may do in the wiki product.
const std::vector<std::string>& peloraViewerPermissionKeys();
const std::vector<std::string>& peloraEditorPermissionKeys();  // the viewer's first

// What a key for the service's API may be used for.
struct APIKeyScope {
  std::string_view key, label, hint, group;
  bool writes;
  std::string_view implies;  // the scopes that it includes, as for listOf()
};
extern const std::array<APIKeyScope, 10> apiKeyScopeCatalogue;
std::optional<std::size_t> apiKeyScopeIndex(std::string_view key);

}  // namespace pelora::data_model
