#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_value.h"

namespace pelora::data_model {

struct DataTableColumn {
  std::string field;  // a dotted path for a field of a related record
  std::string header;
  bool sortable = false, filterable = false;
  std::string dataType, width;

  void members(auto&& json) {
    json("field", field);
    json("header", header);
    json("sortable", sortable);
    json("filterable", filterable);
    json("dataType", dataType);
    json("width", width);
  }
};

struct DataTableFilter {
  std::string field, matchMode;
  std::optional<std::vector<std::string>> options;  // absent where any value will do
  std::string dataType;
  json::Value value;

  void members(auto&& json) {
    json("field", field);
    json("matchMode", matchMode);
    json("options", options);
    json("dataType", dataType);
    json("value", value);
  }
};
DataTableFilter filterBool(std::string_view field);
DataTableFilter filterEquals(std::string_view field, std::string_view dataType);
DataTableFilter filterEqualsOpts(std::string_view field, std::string_view options);  // as for listOf()
DataTableFilter filterContains(std::string_view field);

struct ChartableColumn {
  std::string field, header;
  std::vector<std::string> chartTypes;
  std::string dataType;
  std::vector<std::string> aggregation;

  void members(auto&& json) {
    json("field", field);
    json("header", header);
    json("chartTypes", chartTypes);
    json("dataType", dataType);
    json("aggregation", aggregation);
  }
};

struct AggregationField {
  std::string field, header, dataType;
  std::vector<std::string> aggregations;
  std::string defaultAgg;

  void members(auto&& json) {
    json("field", field);
    json("header", header);
    json("dataType", dataType);
    json("aggregations", aggregations);
    json("defaultAgg", defaultAgg);
  }
};

// What reports and tables can show of one kind of record. Five kinds have a name only: the service works
// out the rest.
struct ReportableDataset {
  std::string modelName, displayName, apiPath, uiPath;
  std::vector<DataTableColumn> columns;
  std::vector<std::string> defaultCols, exportCols;
  std::map<std::string, DataTableFilter> filters;  // by field
  std::vector<ChartableColumn> chartable;
  std::vector<AggregationField> aggregation;
};

struct ReportableDatasetRegistration {
  const ReportableDataset* dataset;
  std::string listPermission;  // needed to list its records
  bool analyticsEligible;
};
std::vector<ReportableDatasetRegistration> reportableDatasetRegistrations();

const std::vector<std::string>& reportDataSources();  // the model names of all

}  // namespace pelora::data_model
