/*
 * Builds the catalogue of permissions from compact tables. makePermissions() expands the keys of
 * each row with listOf(), counts the ids on and splits a key at its last dot into resource and
 * action. From these it derives the name and the description, which a wording may replace, and the
 * page, which pageOf() finds in the map from pageOwners(). allPermissions() keeps the result in a
 * static that doesn't change afterwards, and findPermission() indexes that same vector by key, so
 * the pointers it returns stay valid while the program runs.
 */
#include "data_model/permissions.h"

#include <map>
#include <unordered_map>
#include <utility>

#include "base/text.h"
#include "data_model/notation.h"

namespace pelora::data_model {

namespace {

// The id of the first key; those after it count on.
struct Rows {
  // The place within the row decides the id: "user.{list, view, create, update}" from 2 on gives
  // user.list 2, user.view 3, user.create 4 and user.update 5. A key put between others would
  // renumber those behind it.
  int firstID;
  std::string_view keys;
};
// The ids are neither sorted nor complete: the row at 343 follows the one at 176, and 11 to 14 are
// absent. An id is therefore no index into allPermissions(). Nothing checks that rows keep clear
// of each other: a fifth key in the row at 2 would get 6, the id of role.list. That is why a
// further action for an old resource has a row of its own, as user.delete has at 393.
constexpr Rows catalogue[] = {
    {1, "dashboard.view"},
    {2, "user.{list, view, create, update}"},
    {6, "role.{list, view, create, update}"},
    {10, "permission.list"},
    {15, "item.{list, view, create, update}"},
    {19, "supplier.{list, view, create, update}"},
    {23, "location.{list, view, create, update}"},
    {27, "location-type.{list, view, create, update}"},
    {31, "shipment.{list, view, create, receive}"},
    {35, "ticket.{list, view, create, update}"},
    {39, "ticket-type.{list, view, create, update}"},
    {43, "ticket-status.{list, view, create, update}"},
    {47, "ticket-priority.{list, view, create, update}"},
    {51, "shipment-carrier.{list, view, create, update}"},
    {55, "item-stock-level.{list, view, create, update}"},
    {59, "ticket.set-status"},
    {60, "ticket-status-flow.{view, create, update}"},
    {63, "ticket.reopen"},
    {64, "item-unit.{list, view, create, update}"},
    {68, "setting.{list, view, create}"},
    {71, "setting.create.other"},
    {72, "setting.update"},
    {73, "setting.update.other"},
    {74, "shipment.dispatch"},
    {75, "ticket-fault.{list, view, create, update}"},
    {79, "serial-pattern.{list, view, create, update}"},
    {83, "quote.{list, view, create, update}"},
    {87, "sales-order.{list, view, create, update}"},
    {91, "invoice.{list, view, create, update}"},
    {95, "purchase-order.{list, view, create, update}"},
    {99, "item-uom.{list, view, create, update}"},
    {103, "customer.{list, view, create, update}"},
    {107, "contact-type.{list, view, create, update}"},
    {111, "contact.{list, view, create, update}"},
    {115, "ticket.action"},
    {116, "item-action.{list, view, create, update}"},
    {120, "ticket.assign"},
    {121, "ticket.file.{upload, download, delete}"},
    {124, "form-field-type.{list, view, create, update}"},
    {128, "form-template.{list, view, create, update}"},
    {132, "ticket-type-form-template.{list, view, create, update}"},
    {136, "quote.approve"},
    {137, "quote.approve.other"},
    {138, "tenant.{list, view, create, update}"},
    {142, "user.password-reset"},
    {143, "purchase-order.{approve, receive}"},
    {145, "auth-config.{view, update}"},
    {147, "ledger-account.{view, update}"},
    {149, "accounting-integration.{view, update}"},
    {151, "item-condition.{list, view, create, update}"},
    {155, "ticket.schedule"},
    {156, "contract.{list, view, create, update}"},
    {160, "zone.{list, view, create, update}"},
    {164, "customer.import"},
    {165, "msl.{list, view, create, update}"},
    {169, "ticket.view-all"},
    {170, "ticket.comment.add"},
    {171, "ticket-fault.import"},
    {172, "ticket.delete"},
    {173, "item-unit.import"},
    {174, "location.import"},
    {175, "item.import"},
    {176, "report.{list, view, create, update}"},
    {343, "quote.file.{upload, download, delete, list}"},
    {347, "invoice.file.{upload, download, delete, list}"},
    {351, "sales-order.file.{upload, download, delete, list}"},
    {355, "purchase-order.file.{upload, download, delete, list}"},
    {183, "report.ai"},
    {184, "workflow.{list, view, create, update, delete, execute}"},
    {228, "workflow.{monitor, debug}"},
    {190, "tenant.config.{view, update}"},
    {192, "data-connector.{list, view, create, update}"},
    {196, "data-source.{list, view, create, update}"},
    {200, "dataset.{list, view, create, update}"},
    {204, "dataset-schema.{list, view, create, update}"},
    {208, "data-connector.delete"},
    {209, "data-source.{delete, sync, test}"},
    {212, "dataset.{delete, execute}"},
    {214, "shop.config.{view, update}"},
    {216, "shop.products.{list, view, update}"},
    {219, "shop.categories.{list, create, update}"},
    {222, "shop.orders.{list, view, fulfill}"},
    {225, "shop.shipping.{list, create, update}"},
    {230, "crm-activity.{list, view, create, update, delete}"},
    {235, "crm-deal.{list, view, create, update, delete}"},
    {240, "crm-pipeline-stage.{create, update, delete}"},
    {243, "crm-lead.{list, view, create, update, convert, delete}"},
    {249, "crm-template.{list, view, create, update, delete}"},
    {254, "crm-tag.{list, view, create, update, delete}"},
    {259, "ticket-resource-link.{list, view, create, update, delete}"},
    {264, "mcp.access"},
    {265, "ai-chat.use"},
    {266, "ai-usage.list"},
    {267, "document.{list, view, create, update, delete}"},
    {272, "document-space.{list, view, create, update, delete}"},
    {277, "repo-connection.{list, view, create, update, delete}"},
    {282, "prototype.{list, create, update, delete, chat}"},
    {287, "document-category.{list, view, create, update, delete}"},
    {292, "document-status.{list, view, create, update, delete}"},
    {297, "document-template.{list, view, create, update, delete}"},
    {302, "project.{list, view, create, update, delete}"},
    {307, "project.ticket.{add, remove, quick-create}"},
    {310, "project-status.{list, view, create, update}"},
    {314, "project.milestone.{create, update, delete}"},
    {317, "project.member.manage"},
    {318, "project.gantt.view"},
    {319, "project.dependency.manage"},
    {320, "ticket-link.{list, create, delete}"},
    {323, "ticket.{check-in, check-out}"},
    {325, "vehicle-stock.{list, view}"},
    {327, "ai-activity.list"},
    {328, "ai-skill.{list, view, create, update, delete}"},
    {333, "chat.admin"},
    {336, "item-audit.{list, view, create, update, delete, approve}"},
    {359, "shop.coupons.{list, view, create, update, delete}"},
    {364, "shop.abandoned.{list, view, manage}"},
    {367, "shop.reviews.{list, view, moderate, delete}"},
    {371, "shop.themes.{list, view, create, update, delete}"},
    {376, "shop.dashboard.view"},
    {377, "code-agent.operate"},
    {378, "ai-config.{list, update}"},
    {380, "wiki-lint.{view, run}"},
    {382, "ticket.{bulk-update, bulk-delete}"},
    {384, "document.{bulk-update, bulk-delete, star}"},
    {387, "tenant.ai-budget.{view, update}"},
    {389, "user.session.list"},
    {390, "document-space.export"},
    {391, "user.telemetry.toggle"},
    {392, "app.desktop.view"},
    {393, "user.delete"},
    {394, "tenant.ai-mode.{view, update}"},
    {396, "tenant.view.self"},
    {397, "tenant.update.self"},
    {398, "ai-skill.{publish, manage-policy, audit}"},
    {401, "marketplace.{browse, publish, moderate}"},
    {404, "group.{list, view, create, update, delete}"},
    {409, "document.comment"},
    {410, "enterprise-sso.{configure, scim}"},
    {412, "tenant.billing.manage"},
    {413, "billing.admin.view"},
    {414, "session-policy.{view, update}"},
    {416, "code-agent.configure"},
    {417, "aiproject.{list, view, create, update, delete}"},
    {422, "workitem.{list, view, create, update, delete}"},
    {427, "code-agent.cap-policy.{view, update}"},
    {429, "code-agent.approve"},
    {430, "note.{list, view, create, update, delete, triage}"},
    {436, "automation.manage"},
    {437, "competitor.{list, view, create, update, delete}"},
    {442, "code-agent.queue"},
    {443, "automation.check-policy"},
    {444, "design.{generate, approve}"},
    {446, "ai-model.manage"},
    {447, "design-system.manage"},
    {448, "site.{list, edit, publish}"},
    {451, "custom-block.promote"},
    {452, "deploy.{connect, manage}"},
    {454, "remote-desktop.{manage, operate}"},
    {456, "assistant-profile.{list, view, create, update, publish, share}"},
    {462, "assistant-automation.{list, view, create, update, execute}"},
    {467, "assistant-run.{list, view, approve}"},
    {470, "connector-definition.{list, import, activate}"},
    {473, "data-source.delegate"},
    {474, "workflow.export-sensitive"},
    {475, "product-documentation.{read, write, review, publish, feedback}"},
    {480, "workflow.activate"},
    {481, "dashboard.{list, create, update, delete}"},
    {485, "dashboard-metric.{list, view, create, update, delete, evaluate, publish}"},
    {492, "workflow.{test, live-test}"},
    {494, "dashboard.manage"},
    {495, "video-project.{list, operate}"},
    {548, "board.config"},
    {549, "ai-project.manage-all"},
    {550, "code-agent.local-loop"},
    {551, "project.autonomy"},
    {497, "reporting-model.{list, view, create, update, validate, publish, manage}"},
    {504, "analytical-report.{list, view, create, update, delete, publish, export}"},
    {511, "analytics-policy.{list, view, create, update, publish, simulate}"},
    {522, "analytical-dashboard.{list, view, create, update, delete, publish, export, manage}"},
    {530, "analytics-delivery.{list, view, create, update, delete, manage}"},
    {536, "analytics-review.{view, request, comment, decide}"},
    {540, "data-compute-usage.{view-workspace, view-cost, manage-budget}"},
    {543, "data-warehouse.{use, advanced-sql, run-expensive, schedule-high-frequency, manage-retention-hold}"},
    {517, "data-journey.{list, view, create, update, delete}"},
};

// Written as whole keys, in the same notation as the catalogue. A resource isn't covered as a
// whole: tenant.{list, view, create, update} names four keys, and tenant.view.self isn't among
// them.
constexpr std::string_view globalOnly =
    "permission.list, setting.create.other, setting.update.other, contact-type.{list, view, create, update}, "
    "tenant.{list, view, create, update}, auth-config.{view, update}, ticket.delete, billing.admin.view, "
    "ai-model.manage";

// The application's pages, counted on from the first by `each` for every resource or single key. Where a
// resource has three, they are its list, one record and the form for a new one. A new resource goes to the
// end of its list: between others it would move the pages of all that follow.
struct Pages {
  // With 0 for each, all owners of the row share one page; with 1 they have a page apiece.
  // pageOwners() takes exactly 3 as the sign that a resource has list, record and form.
  int first, each;
  std::string_view owners;
};
// An owner is a resource or a whole key, and pageOf() tries the whole key first. So
// project.autonomy gets 0 from the first row, although project has page 274; without that entry it
// would fall back to 274. In the same way site.list gets 411, while site.edit and site.publish get
// 0. Page 0 is also the answer for a key without an owner.
constexpr Pages pages[] = {
    {0, 0, "project.autonomy, site.{edit, publish}, video-project.operate"},
    {1, 0,
     "dashboard, dashboard-metric, reporting-model, analytical-report, analytics-policy, analytical-dashboard, "
     "analytics-delivery, analytics-review, data-compute-usage, data-warehouse, data-journey"},
    {2, 3,
     "user, role, permission, item, supplier, location, location-type, shipment, ticket, ticket-type, ticket-status, "
     "ticket-priority, shipment-carrier, item-stock-level, ticket-status-flow, item-unit, setting, ticket-fault, "
     "serial-pattern, quote, sales-order, invoice, purchase-order, item-uom, customer, contact, item-action, "
     "form-template, ticket-type-form-template, tenant, auth-config, ledger-account, accounting-integration, "
     "item-condition, contract, zone, msl, report, workflow, data-connector, data-source, dataset, dataset-schema, "
     "shop.{config, products, categories, orders, shipping}, crm-activity, crm-deal, crm-pipeline-stage, crm-lead, "
     "crm-template, crm-tag, ticket-resource-link"},
    {267, 1,
     "document, document-space, repo-connection, prototype, document-category, document-status, document-template, "
     "project, project-status, ticket-link, vehicle-stock, ai-activity, ai-skill, chat, item-audit, mcp, ai-chat, "
     "ai-usage, shop.{coupons, abandoned, reviews, themes, dashboard}, ai-config, wiki-lint, app, marketplace, group, "
     "enterprise-sso, billing, session-policy"},
    {408, 1,
     "aiproject, workitem, ai-model, site, assistant-profile, assistant-automation, assistant-run, "
     "connector-definition, video-project"},
};

// Words and resources that aren't written as they stand in a key.
constexpr std::pair<std::string_view, std::string_view> spelled[] = {
    {"ai", "AI"},
    {"api", "API"},
    {"crm", "CRM"},
    {"mcp", "MCP"},
    {"msl", "MSL"},
    {"scim", "SCIM"},
    {"sql", "SQL"},
    {"sso", "SSO"},
    {"uom", "UOM"},
    {"aiproject", "AI project"},
    {"workitem", "work item"},
    {"code-agent", "cloud agent"},
    {"code-agent.cap-policy", "cloud agent cap policy"},
    {"item-audit", "inventory audit"},
    {"shop.abandoned", "shop abandoned carts"},
    {"tenant.ai-budget", "AI budget"},
    {"tenant.ai-mode", "AI mode"},
};

// Names and descriptions that the rules below would word differently; an empty one follows them.
struct Wording {
  // The key is compared as it stands, so the braces of listOf() don't work here and each key needs
  // an entry of its own.
  std::string_view key, name, description;
};
// For ticket.view-all the rules give the name "Ticket View All" and the description "View all
// ticket"; the entry keeps the first and replaces the second. For supplier.list it is the other
// way round: the name is replaced, and "List suppliers" comes from the rules.
constexpr Wording wordings[] = {
    {"dashboard.view", "", "The landing page for the application"},
    {"user.list", "", "This is a test permission"},
    {"user.password-reset", "", "Reset the password of a user"},
    {"user.session.list", "List Own Sessions", "List your own sessions"},
    {"user.telemetry.toggle", "Toggle Own Telemetry", "Turn your own telemetry on and off"},
    {"supplier.list", "Suppliers List", ""},
    {"setting.create.other", "Setting Create Others", "Create settings of others"},
    {"setting.update.other", "Setting Update Others", "Update settings of others"},
    {"ticket.view", "Ticket View Own", "View tickets created by or assigned to the current user"},
    {"ticket.view-all", "", "View every ticket"},
    {"ticket.set-status", "", "Set the status of a ticket"},
    {"ticket.action", "Ticket Use Actions", "Use item actions in a ticket"},
    {"ticket.check-in", "", "Check in at a ticket"},
    {"ticket.check-out", "", "Check out of a ticket"},
    {"quote.approve.other", "Quote Approve Others", "Approve quotes of others"},
    {"purchase-order.approve", "Purchase Order Approval", ""},
    {"tenant.view.self", "", "View your own tenant"},
    {"tenant.update.self", "", "Update your own tenant"},
    {"billing.admin.view", "", "View the billing of all tenants"},
    {"report.ai", "", "Create reports with AI"},
    {"workflow.monitor", "", "Monitor live workflow executions"},
    {"workflow.live-test", "", "Test workflows with live data"},
    {"workflow.export-sensitive", "Workflow Sensitive Data Export", "Export sensitive data from workflows"},
    {"vehicle-stock.list", "", "List vehicle stock"},
    {"item-audit.list", "List Inventory Audits", ""},
    {"item-audit.view", "View Inventory Audit", ""},
    {"item-audit.create", "Create Inventory Audit", ""},
    {"item-audit.update", "Update Inventory Audit", ""},
    {"item-audit.delete", "Delete Inventory Audit", ""},
    {"item-audit.approve", "Approve Inventory Audit", ""},
    {"shop.shipping.list", "", "List shop shipping methods"},
    {"mcp.access", "MCP API Access", "Use the MCP API"},
    {"chat.admin", "", "Administer chats"},
    {"ai-chat.use", "AI Chat", ""},
    {"ai-usage.list", "AI Usage", "View the use of AI"},
    {"ai-activity.list", "AI Activity Dashboard", "View what AI has done"},
    {"ai-skill.manage-policy", "", "Manage the policy for AI skills"},
    {"ai-project.manage-all", "Product Manage All", "Manage all products"},
    {"prototype.list", "Prototype: List", ""},
    {"prototype.create", "Prototype: Create", ""},
    {"prototype.update", "Prototype: Update", ""},
    {"prototype.delete", "Prototype: Delete", ""},
    {"prototype.chat", "Prototype: AI Chat", "Chat with AI about a prototype"},
    {"marketplace.publish", "", "Publish in the marketplace"},
    {"app.desktop.view", "Desktop App View", "Use the desktop application"},
    {"document.comment", "", "Comment on documents"},
    {"product-documentation.feedback", "", "Give feedback on product documentation"},
    {"enterprise-sso.scim", "", "Provision users over SCIM"},
    {"automation.check-policy", "", "Check the policy for automation"},
    {"board.config", "", "Configure boards"},
    {"project.autonomy", "", "Set how much a project does by itself"},
    {"deploy.connect", "", "Connect a place to deploy to"},
    {"deploy.manage", "", "Manage deployments"},
    {"code-agent.approve", "", "Approve the work of cloud agents"},
    {"code-agent.queue", "", "Queue work for cloud agents"},
    {"code-agent.local-loop", "Code Agent Local Loop",
     "Run board builds on your own desktop through the Pelora bridge and manage that device's build toggle"},
    {"video-project.list", "View video projects", ""},
    {"video-project.operate", "Operate video studio", "Work in the video studio"},
    {"analytics-review.comment", "", "Comment on analytics reviews"},
    {"analytics-review.decide", "", "Decide on analytics reviews"},
    {"data-compute-usage.view-workspace", "Data Compute Usage Workspace View", "View what the workspace computes"},
    {"data-compute-usage.view-cost", "Data Compute Usage Cost View", "View what computing costs"},
    {"data-compute-usage.manage-budget", "Data Compute Usage Budget Manage", "Manage the budget for computing"},
    {"data-warehouse.advanced-sql", "", "Write SQL for the data warehouse"},
    {"data-warehouse.run-expensive", "Data Warehouse Expensive Run", "Run expensive queries in the data warehouse"},
    {"data-warehouse.schedule-high-frequency", "Data Warehouse High Frequency Schedule",
     "Schedule frequent queries in the data warehouse"},
    {"data-warehouse.manage-retention-hold", "Data Warehouse Retention Hold Manage",
     "Keep data in the warehouse from being deleted"},
};

// Looks for the whole text in the table first, then cuts at the first dot or hyphen and treats
// both halves alike. "crm-lead" isn't listed, so it becomes "CRM" and "lead". Because the cut is
// at the first separator, "code-agent.cap-policy" would fall apart into "code" and
// "agent.cap-policy" and never meet the entry for "code-agent"; it therefore has an entry of its
// own.
std::string inWords(std::string_view key) {
  for (const auto& [plain, words] : spelled) {
    if (plain == key) return std::string(words);
  }
  auto end = key.find_first_of(".-");
  // The recursion ends here, with a single word that the table doesn't list.
  if (end == key.npos) return std::string(key);
  return inWords(key.substr(0, end)) + " " + inWords(key.substr(end + 1));
}

// Changes the letters a to z only, whatever the locale; capitals, digits and blanks come back as
// they are.
char upper(char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter; }

// "CRM lead" and "convert" are named "CRM Lead Convert".
std::string nameOf(const std::string& noun, const std::string& action) {
  auto name = noun + " " + action;
  // Starting as if a blank had come before gives the very first letter its capital too. Letters
  // inside a word are left alone, so "API" keeps its capitals.
  for (char before = ' '; auto& letter : name) {
    if (before == ' ') letter = upper(letter);
    before = letter;
  }
  return name;
}

// Leaves alone what is in the plural already.
std::string plural(std::string noun) {
  // Has to come before the test for a plain "s", which would return "ticket status" unchanged;
  // here it becomes "ticket statuses".
  if (noun.ends_with("us")) return noun + "es";
  if (noun.ends_with("s")) return noun;
  // "data journey" just takes an "s", while "analytics policy" goes on to the lines below and
  // becomes "analytics policies".
  if (!noun.ends_with("y") || noun.ends_with("ey")) return noun + "s";
  noun.back() = 'i';
  return noun + "es";
}

// "List location types", but "View location type".
std::string describe(std::string noun, const std::string& action) {
  // The action has been through inWords() already, so "bulk-update" arrives as "bulk update" and
  // is recognised by the blank. For a document that gives "Bulk update documents".
  if (action == "list" || action.starts_with("bulk ")) noun = plural(std::move(noun));
  auto text = action + " " + noun;
  // The text holds at least the blank between action and noun, so there is a first character. Only
  // that one changes: "list CRM leads" becomes "List CRM leads".
  text.front() = upper(text.front());
  return text;
}

// Where an owner's pages begin. With three of them, this is the list, the next the single record
// and the one after that the form.
struct Page {
  int first = 0;
  bool isFirstOfThree = false;
};
// Spreads the rows of the page table into a map from owner to first page. In the row that starts
// at 2 with steps of 3, user gets 2, role 5, permission 8 and ticket, the ninth, 26. The
// comparator std::less<> lets pageOf() search with a view, without making a string for each step.
std::map<std::string, Page, std::less<>> pageOwners() {
  std::map<std::string, Page, std::less<>> owners;
  for (const auto& [first, each, names] : pages) {
    auto page = first;
    for (auto& name : listOf(names)) {
      // A name that stood in two rows would keep the page of the later one.
      owners[std::move(name)] = {page, each == 3};
      page += each;
    }
  }
  return owners;
}

// Shortens the key from the right, dot by dot, until an owner fits. ticket.comment.add is tried
// whole, then as ticket.comment and then as ticket, whose pages begin at 26; the action is add, so
// the result is 27. ticket.list gives 26 and ticket.create 28. Hyphens don't count as steps:
// contact-type.list doesn't fall back to contact and gets 0.
int pageOf(std::string_view key, std::string_view action, const std::map<std::string, Page, std::less<>>& owners) {
  while (true) {
    if (auto found = owners.find(key); found != owners.end()) {
      auto [first, isFirstOfThree] = found->second;
      // An owner with a single page gives it for every action.
      if (!isFirstOfThree || action == "list") return first;
      // The action stays the one from the end of the full key, however much has been cut off.
      // Whatever is neither list nor create belongs to the single record.
      return action == "create" ? first + 2 : first + 1;
    }
    auto dot = key.rfind('.');
    // No dot is left, so neither the key nor anything above it has a page.
    if (dot == key.npos) return 0;
    key = key.substr(0, dot);
  }
}

// Keeps the order of the catalogue's rows, not that of the ids. Each key is compared with all
// wordings, which is affordable because allPermissions() calls this only once.
std::vector<Permission> makePermissions() {
  std::vector<Permission> permissions;
  const auto owners = pageOwners();
  const auto global = listOf(globalOnly);
  for (const auto& [firstID, keys] : catalogue) {
    // Counts in a copy, as the row itself is constant.
    auto id = firstID;
    for (const auto& key : listOf(keys)) {
      // The last dot divides the key: ticket.comment.add has the resource ticket.comment and the
      // action add. Every key in the catalogue needs a dot; without one, npos + 1 would wrap to 0
      // and both parts would be the whole key.
      auto dot = key.rfind('.');
      auto resource = std::string_view(key).substr(0, dot), action = std::string_view(key).substr(dot + 1);
      auto noun = inWords(resource), verb = inWords(action);
      // The values go in by position, so they depend on the order of the members in Permission.
      // The page and the global mark follow below.
      Permission permission{id++, key, nameOf(noun, verb), describe(noun, verb)};
      // There is no break after a match, so of two entries for one key the later would win,
      // separately for name and description.
      for (const auto& wording : wordings) {
        if (wording.key != key) continue;
        if (!wording.name.empty()) permission.name = wording.name;
        if (!wording.description.empty()) permission.description = wording.description;
      }
      // Goes by the key alone; a different wording doesn't move a permission to another page.
      permission.pageID = pageOf(key, action, owners);
      permission.isGlobalOnly = text::isOneOf(key, global);
      permissions.push_back(std::move(permission));
    }
  }
  return permissions;
}

}  // namespace

const std::vector<Permission>& allPermissions() {
  // Must stay constant once it is made: findPermission() keeps pointers to the elements, and a
  // change in the vector's size could leave them dangling.
  static const auto permissions = makePermissions();
  return permissions;
}

// Finds a permission by its exact key, or returns null, which callers have to test for. The
// permission belongs to the catalogue, so a caller who wants to change it needs a copy, as
// buildAllFeatures() makes.
const Permission* findPermission(std::string_view key) {
  // The vector of allPermissions() is completed while this map is being made, so at the end of the
  // program it is destroyed after the map that points into it.
  static const auto byKey = [] {
    std::unordered_map<std::string_view, const Permission*> map;
    // The loop variable has to be a reference: the address of a copy would be worthless after the
    // round. If a key stood in the catalogue twice, the later permission would be found.
    for (const auto& permission : allPermissions()) map[permission.key] = &permission;
    return map;
  }();
  auto found = byKey.find(key);
  return found == byKey.end() ? nullptr : found->second;
}

}  // namespace pelora::data_model
