/*
 * Turns the compact text tables of the dataset catalogue into the structures that describe what
 * reports may show. Each definition is cut into entries of a name, a text and three words, and
 * small makers read the words by position, so their order in the catalogue matters. The datasets
 * are built once, on the first call, and live as long as the program; later calls only copy a list
 * that points to them.
 */
#include "data_model/report_datasets.h"

#include <deque>

#include "base/text.h"
#include "data_model/dataset_catalogue.h"
#include "data_model/notation.h"

namespace pelora::data_model {

namespace {

// The title, or the field in words: "CreatedAt" is "Created At".
std::string headerOf(const Entry& entry) {
  if (!entry.text.empty()) return std::string(entry.text);
  std::string header;
  for (char letter : entry.name) {
    // A space goes in only where a capital follows something that is not one, so a run of capitals
    // stays whole: "userID" becomes "user ID", while "APIKey" stays as it is.
    if (std::isupper(letter) && !header.empty() && !std::isupper(header.back())) header += ' ';
    header += letter;
  }
  return header;
}

std::vector<std::string> choices(std::string_view joined) {
  auto parts = text::split(joined, "/");
  return {parts.begin(), parts.end()};
}

DataTableColumn makeColumn(const Entry& entry) {
  // The flags are read by their ends: "s" is sortable, "f" filterable and "sf" both. The width
  // stays empty.
  auto [type, flags, none] = entry.words;
  return {std::string(entry.name), headerOf(entry), flags.starts_with("s"), flags.ends_with("f"), std::string(type)};
}

ChartableColumn makeChart(const Entry& entry) {
  auto [types, dataType, aggregation] = entry.words;
  return {std::string(entry.name), headerOf(entry), choices(types), std::string(dataType), choices(aggregation)};
}

AggregationField makeAggregation(const Entry& entry) {
  auto [type, joined, none] = entry.words;
  auto aggregations = choices(joined);
  // The first choice doubles as the default, so "sum/avg" defaults to "sum" and there must be at
  // least one.
  return {std::string(entry.name), headerOf(entry), std::string(type), aggregations, aggregations.front()};
}

ReportableDataset makeDataset(const DatasetDefinition& definition, const Entry& head) {
  ReportableDataset dataset;
  dataset.modelName = head.name;
  dataset.displayName = head.text;
  dataset.apiPath = head.words[1];
  dataset.uiPath = head.words[2];
  for (const auto& entry : entriesOf(definition.columns)) dataset.columns.push_back(makeColumn(entry));
  dataset.defaultCols = listOf(definition.defaultCols);
  dataset.exportCols = listOf(definition.exportCols);
  // A later filter on the same field replaces an earlier one.
  for (const auto& filter : definition.filters) dataset.filters[filter.field] = filter;
  for (const auto& entry : entriesOf(definition.charts)) dataset.chartable.push_back(makeChart(entry));
  for (const auto& entry : entriesOf(definition.aggregation)) dataset.aggregation.push_back(makeAggregation(entry));
  return dataset;
}

DataTableFilter makeFilter(std::string_view field, std::string_view matchMode, std::string_view dataType) {
  DataTableFilter filter;
  filter.field = field;
  filter.matchMode = matchMode;
  filter.dataType = dataType;
  return filter;
}

}  // namespace

std::vector<ReportableDatasetRegistration> reportableDatasetRegistrations() {
  static const auto registrations = [] {
    static std::deque<ReportableDataset> datasets;  // stay where they are while more are added
    std::vector<ReportableDatasetRegistration> all;
    for (const auto& definition : datasetDefinitions()) {
      // The first entry speaks for the dataset as a whole: its words are the list permission, the
      // API path and the UI path.
      auto head = entriesOf(definition.dataset).front();
      datasets.push_back(makeDataset(definition, head));
      all.push_back({&datasets.back(), std::string(head.words[0]), definition.analyticsEligible});
    }
    return all;
  }();
  // The list is copied, but its pointers lead to the same static datasets, so they stay valid
  // after the copy is gone.
  return registrations;
}

const std::vector<std::string>& reportDataSources() {
  static const auto names = [] {
    std::vector<std::string> all;
    for (const auto& registration : reportableDatasetRegistrations()) all.push_back(registration.dataset->modelName);
    return all;
  }();
  return names;
}

DataTableFilter filterBool(std::string_view field) { return makeFilter(field, "equals", "boolean"); }

DataTableFilter filterEquals(std::string_view field, std::string_view dataType) {
  return makeFilter(field, "equals", dataType);
}

DataTableFilter filterEqualsOpts(std::string_view field, std::string_view options) {
  auto filter = makeFilter(field, "equals", "string");
  // The other filter functions leave the options absent.
  filter.options = listOf(options);
  return filter;
}

DataTableFilter filterContains(std::string_view field) { return makeFilter(field, "contains", "string"); }

}  // namespace pelora::data_model
