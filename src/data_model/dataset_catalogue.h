#pragma once

#include <string_view>
#include <vector>

#include "data_model/report_datasets.h"

namespace pelora::data_model {

// One data set in the short forms of notation.h. A field has a title only where its own name in words
// won't do.
struct DatasetDefinition {
  std::string_view dataset;                  // model, title, permission, path in the API, path of the page
  std::string_view columns;                  // field, title, type; s: can be sorted, f: can be filtered
  std::string_view defaultCols, exportCols;  // fields
  std::string_view charts;                   // field, title, kinds of chart, type, what to calculate
  std::string_view aggregation;              // field, title, type, what to calculate, beginning with the default
  std::vector<DataTableFilter> filters;
  bool analyticsEligible = true;
};

// In the order of the registry.
std::vector<DatasetDefinition> datasetDefinitions();

}  // namespace pelora::data_model
