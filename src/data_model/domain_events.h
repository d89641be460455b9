#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pelora::data_model {

// Something that happens in the service and that workflows can react to.
struct DomainEvent {
  std::string eventType, productType, subject, description;
};
const std::vector<DomainEvent>& domainEvents();

// The type with the version that follows it: ".v1" unless it names one.
std::string versionedType(std::string_view eventType);

}  // namespace pelora::data_model
