/*
 * Checks the constant tables of the data model: permissions, features, workflow steps, datasets,
 * domain events, text patterns and value lists. Totals catch entries that were lost or added,
 * chosen rows are compared in full, and references from one table into another are looked up, such
 * as the permission of a dataset or the step type of a workflow. A deliberate change to a table
 * therefore usually needs its numbers changed here too. The tests share no state beyond the
 * tables, which they leave as they are.
 */
#include <gmock/gmock.h>

#include <set>

#include "base/text.h"
#include "data_model/domain_events.h"
#include "data_model/features.h"
#include "data_model/patterns.h"
#include "data_model/permission_ids.h"
#include "data_model/report_datasets.h"
#include "data_model/service_settings.h"
#include "data_model/value_lists.h"
#include "data_model/workflow_steps.h"

namespace pelora::data_model {
namespace {

using testing::ElementsAre;

// Puts every checked member on one line, so that a single comparison with a row below covers them
// all.
std::string told(const Permission& permission) {
  return fmt::format("{} {}: {}. {}. page {}{}", permission.id, permission.key, permission.name, permission.description,
                     permission.pageID, permission.isGlobalOnly ? " global" : "");
}

TEST(Tables, HavePermissions) {
  // Sets keep distinct values, so a duplicate id or key would make their sizes fall short of the
  // number expected.
  std::set<int> ids;
  std::set<std::string> keys;
  int withoutPage = 0, global = 0, lastPage = 0;
  for (const auto& permission : allPermissions()) {
    ids.insert(permission.id);
    keys.insert(permission.key);
    withoutPage += permission.pageID == 0;
    global += permission.isGlobalOnly;
    lastPage = std::max(lastPage, permission.pageID);
  }
  EXPECT_EQ(ids.size(), 541u);
  EXPECT_EQ(keys.size(), 541u);
  // The set is sorted, so its last element is the highest id. It exceeds the count of 541, which
  // means that ids have gaps and cannot serve as positions in the table.
  EXPECT_EQ(*ids.rbegin(), 551);
  EXPECT_EQ(withoutPage, 47);
  EXPECT_EQ(global, 16);
  EXPECT_EQ(lastPage, 416);

  for (auto row : {
           "2 user.list: User List. This is a test permission. page 2",
           "4 user.create: User Create. Create user. page 4",
           "19 supplier.list: Suppliers List. List suppliers. page 14",
           "27 location-type.list: Location Type List. List location types. page 20",
           "138 tenant.list: Tenant List. List tenants. page 89 global",
           "246 crm-lead.update: CRM Lead Update. Update CRM lead. page 156",
           "267 document.list: Document List. List documents. page 267",
           "387 tenant.ai-budget.view: AI Budget View. View AI budget. page 90",
           "417 aiproject.list: AI Project List. List AI projects. page 408",
       }) {
    // Cuts the key out of the row: "2 user.list" stands before the colon, and its second word is
    // "user.list".
    auto key = text::split(text::split(row, ":")[0], " ")[1];
    auto permission = findPermission(key);
    // Ends the test here, since the next line dereferences the result.
    ASSERT_TRUE(permission) << row;
    EXPECT_EQ(told(*permission), row);
  }
  // Ties the constant to the table: both must name the same id.
  EXPECT_EQ(findPermission("data-warehouse.manage-retention-hold")->id, permissionIDDataWarehouseManageRetentionHold);
}

TEST(Tables, HaveFeatures) {
  std::string counts;
  for (const auto& [id, key, name, description, permissions] : allFeatures()) {
    counts += fmt::format("{} {} {}, ", id, key, permissions.size());
  }
  // The order is that of the table and not of the ids: 7 stands behind 11. A feature may have no
  // permissions, as cloud-agents shows.
  EXPECT_EQ(counts,
            "1 base 112, 2 inventory 65, 3 tickets 61, 4 reporting 62, 5 workflows 38, 6 integration-accounting 2, "
            "8 crm 47, 9 ai 88, 10 integrations 5, 11 projects 18, 7 ecommerce 32, 12 enterprise-sso 2, "
            "13 harness 44, 14 cloud-agents 0, ");

  const auto& editor = peloraEditorPermissionKeys();
  EXPECT_EQ(peloraViewerPermissionKeys().size(), 69u);
  EXPECT_EQ(editor.size(), 135u);
  // The viewer has 69 keys, so this is the first place beyond that number in the editor's list.
  EXPECT_EQ(editor[69], "note.list");
  for (const auto& key : editor) EXPECT_TRUE(findPermission(key)) << key;
  EXPECT_EQ(apiKeyScopeIndex("semantic"), 2u);
  EXPECT_EQ(apiKeyScopeIndex("docs:write"), 9u);
  // A scope must match as a whole; the part before the colon is not enough.
  EXPECT_EQ(apiKeyScopeIndex("docs"), std::nullopt);
}

TEST(Tables, LeaveOutPermissionsThatAreMissing) {
  // The braces stand for two keys, user.list and user.fly. The second has no permission, so
  // building warns about it and goes on with the first.
  const FeatureDefinition definition{1, "shop", "Shop", "", "user.{list, fly}"};
  // Capturing has to begin before the features are built and ends with the call that fetches the
  // text.
  testing::internal::CaptureStderr();
  auto features = buildAllFeatures({&definition, 1});
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "WARNING: permission key 'user.fly' not found for feature 'shop'\n");
  ASSERT_EQ(features.at(0).permissions.size(), 1u);
}

TEST(Tables, HaveWorkflowSteps) {
  const auto& steps = workflowStepCapabilities();
  ASSERT_EQ(steps.size(), 34u);
  EXPECT_EQ(workflowStepTypes().back(), "debug.assert");
  // An empty list of config keys is written as null, not as [].
  EXPECT_EQ(json::encode(steps[1]),
            R"({"Key":"trigger.webhook","Label":"Webhook trigger","Category":"trigger",)"
            R"("Description":"Start from an authenticated inbound webhook.","ConfigKeys":null,"SideEffect":false,)"
            R"("Implemented":true,"ProductTypes":["erp","pelora"],"SupportsSimple":true})");
  EXPECT_EQ(steps[29].category, "agent");

  // One number for each template, so the comparison below fixes how many templates there are as
  // well as the edges of each.
  std::vector<std::size_t> edges;
  for (const auto& workflow : builtinWorkflowTemplates()) {
    edges.push_back(workflow.edges.size());
    for (const auto& step : workflow.steps) {
      // The config is kept as text, so nothing but parsing shows whether it is valid JSON.
      EXPECT_TRUE(json::decode<json::Value>(step.config)) << step.config;
      EXPECT_THAT(workflowStepTypes(), testing::Contains(step.stepType));
    }
  }
  EXPECT_THAT(edges, ElementsAre(5, 2, 2, 4, 2));
  EXPECT_EQ(json::encode(builtinWorkflowTemplates()[2].edges),
            R"([{"SourceTempID":"trigger","TargetTempID":"approve","RunOn":"success"},)"
            R"({"SourceTempID":"approve","TargetTempID":"command","RunOn":"success"}])");
}

TEST(Tables, HaveDatasets) {
  auto registrations = reportableDatasetRegistrations();
  ASSERT_EQ(registrations.size(), 43u);
  EXPECT_EQ(reportDataSources().front(), "Location");
  EXPECT_EQ(reportDataSources().back(), "TicketTimeEntry");

  // What a slip in the notation would leave behind.
  const std::set<std::string> types = {"number", "string", "date", "boolean", "currency", "category"};
  // Both count datasets, not their entries: one with several filters adds 1.
  int withFilters = 0, eligible = 0;
  for (const auto& [dataset, permission, analyticsEligible] : registrations) {
    EXPECT_TRUE(findPermission(permission)) << permission;
    withFilters += !dataset->filters.empty();
    eligible += analyticsEligible;
    for (const auto& column : dataset->columns) EXPECT_TRUE(types.contains(column.dataType)) << column.field;
    for (const auto& chart : dataset->chartable) EXPECT_TRUE(types.contains(chart.dataType)) << chart.header;
    for (const auto& field : dataset->aggregation) EXPECT_TRUE(types.contains(field.dataType)) << field.header;
  }
  EXPECT_EQ(withFilters, 25);
  EXPECT_EQ(eligible, 41);

  const auto& deals = *registrations[6].dataset;
  // Joins three members to check them at once; the double slash is where apiPath ends and uiPath
  // begins.
  EXPECT_EQ(deals.displayName + deals.apiPath + deals.uiPath, "CRM Deals/crm-deal//crm/deals/");
  EXPECT_EQ(
      json::encode(deals.columns[1]),
      R"({"field":"Name","header":"Deal Name","sortable":true,"filterable":true,"dataType":"string","width":""})");
  EXPECT_EQ(deals.columns[3].header, "Probability (%)");
  EXPECT_FALSE(deals.columns[3].filterable);
  EXPECT_EQ(deals.columns[7].header, "Closed At");
  EXPECT_EQ(json::encode(deals.filters.at("Status")),
            R"({"field":"Status","matchMode":"equals","options":["open","won","lost"],"dataType":"string",)"
            R"("value":null})");
  // The same field can differ by use: Value is a number called "Pipeline Value" in charts, but a
  // currency called "Deal Value" in the aggregation below.
  EXPECT_EQ(json::encode(deals.chartable[2]),
            R"({"field":"Value","header":"Pipeline Value","chartTypes":["bar"],"dataType":"number",)"
            R"("aggregation":["sum","avg","count"]})");
  EXPECT_EQ(json::encode(deals.aggregation[1]), R"({"field":"Value","header":"Deal Value","dataType":"currency",)"
                                                R"("aggregations":["sum","avg","min","max"],"defaultAgg":"sum"})");
}

TEST(Tables, HaveDomainEvents) {
  const auto& events = domainEvents();
  ASSERT_EQ(events.size(), 73u);
  EXPECT_EQ(events.back().eventType, "workflow.execution.cancelled.v1");
  EXPECT_EQ(events[15].eventType, "erp.ticket.status_changed.v1");
  EXPECT_EQ(events[15].description, "An ERP ticket status changed through the domain action surface.");

  // A type keeps its version if it ends in ".v" and a number that does not start with 0; otherwise
  // ".v1" is added. So "x.v10" stays, while "x.v0", "x.v01" and "x.V2" each get a second ending.
  // Spaces around it are trimmed first, and a blank type stays empty instead of becoming ".v1".
  const std::pair<const char*, const char*> versions[] = {
      {" x ", "x.v1"},       {"x.v2", "x.v2"},    {"x.v10", "x.v10"}, {"x.v0", "x.v0.v1"},
      {"x.v01", "x.v01.v1"}, {"x.V2", "x.V2.v1"}, {" \t", ""},
  };
  for (const auto& [type, versioned] : versions) EXPECT_EQ(versionedType(type), versioned) << type;
}

// What the pattern finds in the text.
std::string find(const re2::RE2& pattern, std::string_view text) {
  // Asking for one submatch gives the whole match, not a group. It points into the text, hence the
  // copy on return.
  re2::StringPiece found;
  bool matches = pattern.Match(text, 0, text.size(), re2::RE2::UNANCHORED, &found, 1);
  return matches ? std::string(found) : "nothing";
}

TEST(Tables, KnowTheFormsOfTexts) {
  const auto& known = patterns();
  const std::string longest(128, 'a');
  // The search is unanchored, so where a longer text gives "nothing", the pattern itself must hold
  // to the ends: 128 letters are a stableID and 129 are none. The text "_a" separates three
  // similar patterns, of which just the dataset identifier takes a leading underscore.
  const struct {
    const re2::RE2& pattern;
    std::string text, found;
  } cases[] = {
      {known.mentionByID, "ask @[42:Ada Byron]!", "@[42:Ada Byron]"},
      {known.mentionSimple, "thanks @ada.b!", "@ada.b"},
      {known.nonTicketTypeCode, "A1 -B", " -"},
      {known.videoBrandHex, "#12abEF", "#12abEF"},
      {known.videoBrandHex, "#12abE", "nothing"},
      {known.stableID, longest, longest},
      {known.stableID, longest + "a", "nothing"},
      {known.stableID, "_a", "nothing"},
      {known.metricField, "_a", "nothing"},
      {known.reportableDatasetIdentifier, "_a", "_a"},
      {known.databaseKeywordSecret, "host=db Password='a b' port=1", "Password='a b'"},
      {known.databaseURLSecret, "at postgres://me:secret@db/x", "postgres://me:secret@"},
      {known.modelDateSuffix, "model-3-20260102", "-20260102"},
  };
  for (const auto& [pattern, text, found] : cases) EXPECT_EQ(find(pattern, text), found) << text;
}

TEST(Tables, HaveValueLists) {
  EXPECT_EQ(std::size(aiFeatures), 14u);
  EXPECT_EQ(std::size(aiProviders), 7u);
  EXPECT_TRUE(text::isOneOf("desktop", aiPreferenceSurfaces));
  EXPECT_FALSE(text::isOneOf("Danger", ticketSeverities));
  EXPECT_THAT(stageGateWritableScopes, ElementsAre("tenant", "type", "project", "project-type"));
  // The two namespaces each have a name for this error, and code that tests for one must recognise
  // the other.
  EXPECT_TRUE(Error("", cloud_agent::connectorNil).is(code_agent::connectorNil));
}

}  // namespace
}  // namespace pelora::data_model
