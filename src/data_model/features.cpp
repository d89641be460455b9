/*
 * Holds the tables of features, API key scopes and wiki permissions, and turns their short
 * notation into whole permission keys. buildAllFeatures() expands the keys of a definition with
 * listOf(), looks them up with findPermission() and copies what it finds into the feature.
 * allFeatures(), peloraViewerPermissionKeys() and peloraEditorPermissionKeys() build their results
 * in function-local statics at the first call and return the same objects from then on, so they
 * may be called in any order and from several threads. The scopes need no such step:
 * apiKeyScopeIndex() searches their table as it stands.
 */
#include "data_model/features.h"

#include <fmt/format.h>

#include "data_model/notation.h"

namespace pelora::data_model {

// The extern declaration in the header gives this constexpr table external linkage; without it,
// other source files could not link to it. The size of 14 stands in both places and has to change
// with the rows: too many rows don't compile, while too few leave entries with id 0 and empty
// texts at the end. Ids are written by hand and needn't follow the order of the rows, as 7 stands
// between 11 and 12. A key may belong to several features: workflow.activate is in 5 and 9,
// ticket.create in 3 and 13.
constexpr std::array<FeatureDefinition, 14> allFeatureDefinitions = {{
    {1, "base", "Base",
     "Base system features available to all users, including essential settings and user management.",
     R"(dashboard.{view, list}, dashboard-metric.{list, view, evaluate},
      user.{list, view, create, update, delete, password-reset}, user.session.list, user.telemetry.toggle,
      app.desktop.view, role.{list, view, create, update}, group.{list, view, create, update, delete}, permission.list,
      setting.{list, view, create}, setting.create.other, setting.update, setting.update.other,
      auth-config.{view, update}, session-policy.{view, update}, tenant.{list, view, create, update},
      tenant.config.{view, update}, tenant.view.self, tenant.update.self, tenant.billing.manage,
      ledger-account.{view, update}, contact-type.{list, view, create, update},
      quote.{list, view, create, update, approve}, quote.approve.other, sales-order.{list, view, create, update},
      invoice.{list, view, create, update}, quote.file.{upload, download, delete, list},
      invoice.file.{upload, download, delete, list}, sales-order.file.{upload, download, delete, list},
      document.{list, view, create, update, delete, bulk-update, bulk-delete, star, comment},
      document-space.{list, view, create, update, delete, export},
      document-status.{list, view, create, update, delete}, document-category.{list, view, create, update, delete},
      document-template.{list, view, create, update, delete}, wiki-lint.{view, run},
      product-documentation.{read, write, review, publish, feedback})"},
    {2, "inventory", "Inventory", "Inventory management and logistics features",
     R"(item.{list, view, create, update, import}, item-unit.import, location.{list, view, create, update},
      location-type.{list, view, create, update}, shipment.{list, view, create, receive, dispatch},
      shipment-carrier.{list, view, create, update}, item-stock-level.{list, view, create, update},
      item-unit.{list, view, create, update}, serial-pattern.{list, view, create, update},
      purchase-order.{list, view, create, update, approve, receive}, item-uom.{list, view, create, update},
      item-condition.{list, view, create, update}, vehicle-stock.{list, view}, msl.{list, view, create, update},
      purchase-order.file.{upload, download, delete, list}, item-audit.{list, view, create, update, delete, approve})"},
    {3, "tickets", "Tickets", "Ticket and work management. Track and manage work tasks and customer jobs.",
     R"(ticket.{list, view, view-all, create, update, schedule, set-status, reopen}, ticket.comment.add,
      ticket.{assign, action}, ticket.file.{upload, download, delete}, ticket.{delete, bulk-update, bulk-delete},
      ticket-type.{list, view, create, update}, ticket-priority.{list, view, create, update},
      ticket-status.{list, view, create, update}, ticket-status-flow.{view, create, update},
      ticket-fault.{list, view, create, update, import}, item-action.{list, view, create, update},
      form-field-type.{list, view, create, update}, form-template.{list, view, create, update},
      ticket-type-form-template.{list, view, create, update},
      ticket-resource-link.{list, view, create, update, delete}, ticket-link.{list, create, delete})"},
    {4, "reporting", "Reporting", "Create reports, custom dashboards, and data exports.",
     R"(report.{list, view, create, update, ai},
      reporting-model.{list, view, create, update, validate, publish, manage},
      analytical-report.{list, view, create, update, delete, publish, export},
      analytics-policy.{list, view, create, update, publish, simulate},
      analytical-dashboard.{list, view, create, update, delete, publish, export, manage},
      analytics-delivery.{list, view, create, update, delete, manage},
      analytics-review.{view, request, comment, decide}, data-journey.{list, view, create, update, delete},
      data-compute-usage.{view-workspace, view-cost, manage-budget}, data-warehouse.{use, advanced-sql, run-expensive},
      dashboard.{create, update, delete, manage}, dashboard-metric.{create, update, delete, publish})"},
    {5, "workflows", "Workflows", "Workflow and automation tools",
     R"(workflow.{list, view, create, update, execute, delete, monitor, debug, export-sensitive},
      workflow.{activate, test, live-test},
      data-connector.{list, view, create, update, delete},
      data-source.{list, view, create, update, delete, sync, test}, connector-definition.{list, import, activate},
      data-source.delegate, dataset.{list, view, create, update, delete, execute},
      dataset-schema.{list, view, create, update})"},
    {6, "integration-accounting", "Accounting Integration", "Integrations for financial systems",
     "accounting-integration.{view, update}"},
    {8, "crm", "CRM", "Customer Relationship Management - customers, contacts, contracts, zones, and activity tracking",
     R"(customer.{list, view, create, update, import}, location.import, contact.{list, view, create, update},
      contract.{list, view, create, update}, zone.{list, view, create, update},
      crm-activity.{list, view, create, update, delete}, crm-deal.{list, view, create, update, delete},
      crm-pipeline-stage.{create, update, delete}, crm-lead.{list, view, create, update, convert, delete},
      crm-template.{list, view, create, update, delete}, crm-tag.{list, view, create, update, delete})"},
    {9, "ai", "AI", "AI-powered tools including MCP server access and AI chat",
     R"(ai-config.{list, update}, data-connector.{list, view, create, update, delete},
      data-source.{list, view, create, update, delete, sync, test}, mcp.access, ai-chat.use,
      assistant-profile.{list, view, create, update, publish, share},
      assistant-automation.{list, view, create, update, execute}, workflow.{activate, test, live-test},
      dashboard.{create, update, delete, manage}, dashboard-metric.{create, update, delete, publish},
      assistant-run.{list, view, approve}, dataset.{list, view, create, update, delete, execute},
      dataset-schema.{list, view, create, update}, ai-usage.list, ai-activity.list,
      ai-skill.{list, view, create, update, delete, publish, manage-policy, audit},
      marketplace.{browse, publish, moderate}, chat.admin, code-agent.{operate, configure},
      code-agent.cap-policy.{view, update}, code-agent.{approve, local-loop}, project.autonomy,
      remote-desktop.{manage, operate}, aiproject.{list, view, create, update, delete},
      workitem.{list, view, create, update, delete}, tenant.ai-budget.{view, update}, tenant.ai-mode.{view, update})"},
    {10, "integrations", "Integrations",
     "External integrations including repository connections for component discovery",
     "prototype.{list, create, update, delete, chat}"},
    {11, "projects", "Projects",
     "Project management with Gantt chart planning, milestones, dependencies, and ticket integration",
     R"(project.{list, view, create, update, delete}, project.ticket.{add, remove, quick-create},
      project-status.{list, view, create, update}, project.milestone.{create, update, delete}, project.member.manage,
      project.gantt.view, project.dependency.manage)"},
    {7, "ecommerce", "E-Commerce", "Online shop with product catalog, shopping cart, checkout, and payment processing",
     R"(shop.config.{view, update}, shop.products.{list, view, update}, shop.categories.{list, create, update},
      shop.orders.{list, view, fulfill}, shop.shipping.{list, create, update},
      shop.coupons.{list, view, create, update, delete}, shop.abandoned.{list, view, manage},
      shop.reviews.{list, view, moderate, delete}, shop.themes.{list, view, create, update, delete},
      shop.dashboard.view)"},
    {12, "enterprise-sso", "Enterprise SSO",
     "SAML 2.0 single sign-on and SCIM 2.0 directory provisioning for enterprise identity providers",
     "enterprise-sso.{configure, scim}"},
    {13, "harness", "Product Engineering Harness",
     "Autonomous product-management + engineering harness: note capture, two-stage triage into tickets, the "
     "board-driven phase engine, and the scope-in / merge gates.",
     R"(note.{list, view, create, update, delete, triage}, board.config, automation.{manage, check-policy},
      ai-project.manage-all, code-agent.{approve, queue}, competitor.{list, view, create, update, delete},
      design.{generate, approve}, deploy.{connect, manage}, ticket.{list, view, create, update, set-status},
      ticket-type.{list, view, create, update}, ticket-priority.{list, view, create, update},
      ticket-status.{list, view, create, update}, ticket-status-flow.{view, create, update},
      ticket-link.{list, create, delete})"},
    {featureIDCloudAgents, "cloud-agents", "Cloud Agents",
     "Run autonomous board builds on hosted cloud agents. Not part of any licence tier: enabled per tenant, and "
     "metered per run.",
     ""},
}};

// The position of a row is what apiKeyScopeIndex() returns, so a row put between others moves the
// index of all behind it, while one at the end moves none. The row for write names search beside
// read, although read's own row names search too, so its list is complete without following
// read's. The four scopes that write each include a reading scope of their own group. No row
// includes semantic, so by this table not even write brings it along. As with the features, the
// size has to match the header.
constexpr std::array<APIKeyScope, 10> apiKeyScopeCatalogue = {{
    {"read", "Read and search documents", "List spaces, open documents you can see, keyword search", "Wiki documents",
     false, "search"},
    {"search", "Search documents", "Keyword search across documents you can see", "Wiki documents", false, ""},
    {"semantic", "Find similar documents", "Vector similarity for AI tools", "Wiki documents", false, ""},
    {"write", "Create and edit documents", "Create, append to and move documents as you", "Wiki documents", true,
     "read, search"},
    {"site:read", "View sites and pages", "List sites and templates, read pages, versions and assets",
     "Design Studio sites", false, ""},
    {"site:write", "Edit and publish sites", "Create sites, rewrite pages, share, publish and manage domains",
     "Design Studio sites", true, "site:read"},
    {"skills:read", "Read skills", "Sync published skills to Claude Code, Copilot and Codex", "AI skills", false, ""},
    {"skills:publish", "Publish skills", "Publish and unpublish skills for the whole workspace", "AI skills", true,
     "skills:read"},
    {"docs:read", "Read documentation and releases", "Product documentation metadata and release notes",
     "Product documentation", false, ""},
    {"docs:write", "Propose documentation changes", "Proposals still go through review before they publish",
     "Product documentation", true, "docs:read"},
}};

namespace {

// More than reading: viewers may also create and update data connectors and data sources, sync and
// test the latter, create, update and delete analytics deliveries, execute assistant automations
// and approve assistant runs. Of tickets they get the list but not the single ticket. A key added
// here reaches editors too, whose list begins with a copy of this one. The text is expanded but
// not looked up in the catalogue, so the spelling has to match the catalogue without a warning to
// tell of a difference.
constexpr std::string_view viewerKeys =
    R"(dashboard.{view, list}, dashboard-metric.{list, view, evaluate}, reporting-model.{list, view},
    analytical-report.{list, view, export}, analytical-dashboard.{list, view, export},
    analytics-delivery.{list, view, create, update, delete}, analytics-review.view, data-journey.{list, view},
    document.{list, view, star, comment}, document-space.{list, view}, document-status.{list, view},
    document-category.{list, view}, document-template.{list, view}, ticket.list, ticket-link.list, wiki-lint.view,
    user.{list, view}, role.{list, view}, group.{list, view}, data-connector.{list, view, create, update},
    data-source.{list, view, create, update, sync, test}, dataset.{list, view}, dataset-schema.{list, view},
    ai-chat.use, assistant-profile.{list, view}, assistant-automation.{list, view, execute},
    assistant-run.{list, view, approve}, user.session.list, user.telemetry.toggle, app.desktop.view,
    video-project.list)";

// Only what editors have beyond viewers. The two lists are joined without a check for duplicates,
// so a key that viewerKeys has already would come out twice; ticket.list stands there and
// ticket.create here. Editors may delete document templates, whereas for document spaces, statuses
// and categories delete is in neither list.
constexpr std::string_view furtherEditorKeys =
    R"(note.{list, view, create, update, delete, triage}, document.{create, update, delete, bulk-update, bulk-delete},
    document-space.{create, update, export}, document-status.{create, update}, document-category.{create, update},
    document-template.{create, update, delete}, ticket.{create, update, set-status}, ticket-link.{create, delete},
    data-connector.delete, data-source.delete, dataset.{create, update, delete, execute},
    reporting-model.{create, update, validate}, analytical-report.{create, update, delete},
    analytical-dashboard.{create, update, delete}, analytics-review.{request, comment},
    data-journey.{create, update, delete}, data-compute-usage.{view-workspace, view-cost},
    data-warehouse.{use, advanced-sql, run-expensive}, dataset-schema.{create, update}, wiki-lint.run,
    ai-skill.{list, view, create, update, publish}, assistant-profile.{create, update, publish, share},
    assistant-automation.{create, update}, video-project.operate)";

}  // namespace

// Makes new features at each call, in the order of the definitions, so a caller may change the
// result without touching that of allFeatures(). "accounting-integration.{view, update}" is
// expanded to two keys, which the catalogue has under 149 and 150, and the feature ends up with
// those two permissions in that order. An unknown key doesn't stop the work: the feature lacks
// that permission and gets the rest.
std::vector<Feature> buildAllFeatures(std::span<const FeatureDefinition> definitions) {
  std::vector<Feature> features;
  for (const auto& definition : definitions) {
    // The reference holds for this round only. The next emplace_back() may move all features to a
    // larger block of memory, so it must not be kept beyond the loop's body.
    auto& feature = features.emplace_back();
    feature.id = definition.id;
    feature.key = definition.key;
    feature.name = definition.name;
    feature.description = definition.description;
    // The temporary list lives until the loop ends. Nothing filters duplicates, so a key written
    // twice in one definition would give the feature the same permission twice.
    for (const auto& key : listOf(definition.permissionKeys)) {
      // The pointer is null for a key that the catalogue lacks, and otherwise points into the
      // catalogue itself, which is why the permission is copied and not moved.
      if (auto permission = findPermission(key)) {
        feature.permissions.push_back(*permission);
      } else {
        // Comes at each call that meets the key. For allFeatures() that is once, since its result
        // is kept.
        fmt::print(stderr, "WARNING: permission key '{}' not found for feature '{}'\n", key, feature.key);
      }
    }
  }
  return features;
}

const std::vector<Feature>& allFeatures() {
  // Takes the default argument, the whole table of definitions. The first call also fills the
  // permission catalogue by way of findPermission(); other threads that arrive meanwhile wait
  // until the list is complete.
  static const auto features = buildAllFeatures();
  return features;
}

const std::vector<std::string>& peloraViewerPermissionKeys() {
  // Expanded once and constant from then on, so the reference that is returned stays good until
  // the program ends. The order is that of the text: dashboard.view, dashboard.list,
  // dashboard-metric.list and so on.
  static const auto keys = listOf(viewerKeys);
  return keys;
}

const std::vector<std::string>& peloraEditorPermissionKeys() {
  // The lambda is called on the spot, so that the list can be put together in steps and still be
  // const afterwards.
  static const auto keys = [] {
    // Plain auto makes a copy here, although the function returns a reference; the viewer's own
    // list must stay as it is.
    auto all = peloraViewerPermissionKeys();
    // The keys can be moved out because the list from listOf() is a temporary that nobody else
    // sees. They go behind the viewer's, as the header promises, so the last one is
    // video-project.operate.
    for (auto& key : listOf(furtherEditorKeys)) all.push_back(std::move(key));
    return all;
  }();
  return keys;
}

// Gives the position in apiKeyScopeCatalogue: 0 for "read", 3 for "write", 9 for "docs:write". As
// 0 is a valid position, a caller has to test whether there is a value, not whether the number is
// zero. With ten rows a plain search is enough.
std::optional<std::size_t> apiKeyScopeIndex(std::string_view key) {
  for (std::size_t i = 0; i < apiKeyScopeCatalogue.size(); ++i) {
    // Compares the whole key and minds the case: "site" doesn't find "site:read", nor does "Read"
    // find "read".
    if (apiKeyScopeCatalogue[i].key == key) return i;
  }
  // An unknown scope, or an empty one, gives no value rather than an error, so it is up to the
  // caller to refuse it.
  return {};
}

}  // namespace pelora::data_model
