/*
 * Declares the datasets in a compact text notation: for each its name and paths, columns, default
 * and exported columns, charts, totals and filters. datasetDefinitions builds the whole list, and
 * the constants before it hold the values that its filters offer for fields with a fixed choice.
 * Those constants reach the definitions through filterEqualsOpts as one string with commas between
 * the values. Fields without such a list use filterEquals, filterContains or filterBool instead.
 * Nothing here parses the notation or checks a name against another, so a field must be spelled
 * alike in all the strings of its entry.
 */
#include "data_model/dataset_catalogue.h"

#include "data_model/workflow_steps.h"

namespace pelora::data_model {

namespace {

// What filters offer.
constexpr std::string_view crmActivityTypes = "call, meeting, email, note, task";
// Offered for EntityType of CRMActivity, which together with EntityID says what an activity
// belongs to. The values are in lower case, unlike the model names in datasetBuiltinTargetModels,
// so "contact" here and "Contact" there aren't interchangeable.
constexpr std::string_view crmActivityEntityTypes = "customer, contact, deal, ticket, contract";
// Offered for TaskStatus of CRMActivity. Values of two words are joined by an underscore, as in
// "in_progress". Shipments and orders also have a pending and a cancelled state but write them in
// capitals, so their lists can't be shared with this one.
constexpr std::string_view crmActivityTaskStatuses = "pending, in_progress, completed, cancelled";
// Offered for TaskPriority of CRMActivity only. Ticket priorities are a dataset of their own,
// TicketPriority, whose Severity is filtered as a free string and doesn't depend on this list.
constexpr std::string_view crmActivityTaskPriorities = "low, medium, high";
// Offered for Status of CRMDeal. The dataset also has the dates ClosedAt, WonAt and LostAt, and
// charts the won deals by WonAt and not by this status, so renaming a value here leaves that chart
// alone.
constexpr std::string_view crmDealStatuses = "open, won, lost";
// Offered for Source of CRMDeal. It looks like crmLeadSources but differs in one value each way:
// deals have "existing_customer" and leads have "social_media", while the other seven are the
// same. Merging the two would offer each dataset a source that its own list leaves out, and a
// source meant for both has to be added twice.
constexpr std::string_view crmDealSources =
    "referral, website, cold_call, email_campaign, trade_show, existing_customer, partner, other";
// Offered for Status of CRMLead. It shares no value with crmDealStatuses, although both datasets
// call the field Status, so each entry must be given its own list.
constexpr std::string_view crmLeadStatuses = "new, contacted, qualified, unqualified, converted";
// Offered for Source of CRMLead. The order differs from the deals' list only around the value that
// is its own, "social_media", which stands before "other".
constexpr std::string_view crmLeadSources =
    "referral, website, cold_call, email_campaign, trade_show, partner, social_media, other";
// Offered for ConnectorType of DataConnector. The compiler joins the adjacent literals into one
// string without adding anything between them, so each piece but the last must end with its own
// blank. The first piece breaks off within a name of two words, and its closing blank is what
// keeps those words apart. Several values contain a blank, "HTTP REST" for one, so the commas
// alone tell where a value ends, and a value can't contain a comma itself.
constexpr std::string_view dataConnectorTypes =
    "HTTP REST, MCP, GitHub, GitLab, Slack, Microsoft Teams, Jira, Linear, Gmail, Outlook, Google Calendar, Microsoft "
    "Calendar, Confluence, Figma, HubSpot, Google Sheets, Google Drive, Excel Online, Microsoft Graph, Notion, Box, "
    "Dropbox, Airtable, Asana, Trello, Salesforce, Zendesk, Freshdesk, SFTP, FTP, FTPS, Database, S3, CodeAgent, "
    "Vercel";
// Offered for SourceType of DataSource. This is a coarser choice than the type of the connector
// behind a source, which that dataset shows only by name, as Connector.Name. A new connector type
// therefore needs no change here.
constexpr std::string_view dataSourceTypes = "DATABASE, API, FILE, STREAM";
// Offered for SyncStatus of DataSource, which is also charted as a category. The time of the last
// sync is a separate column, LastSyncAt, and the source's IsActive has a filter of its own, so
// neither is expressed by a status.
constexpr std::string_view dataSourceSyncStatuses = "IDLE, SYNCING, SYNCED, ERROR";
// Offered for TargetModel of Dataset. The values are written like the model names that open the
// entries below, but the list isn't derived from them: "Form", "Report" and "Setting" have no
// entry of that name, and many entries, such as CRMDeal, aren't offered here. Adding a dataset
// below thus doesn't make it a target model.
constexpr std::string_view datasetBuiltinTargetModels =
    "Ticket, Item, User, Location, Contract, Contact, Shipment, Form, Report, Setting";
// Offered for Status of PurchaseOrder and used nowhere else here. Invoice, Quote, SalesOrder and
// ShopOrder have a Status too, but filter it with filterEquals as a plain string, so a value added
// here shows up for purchase orders alone.
constexpr std::string_view itemOrderStatuses =
    "DRAFT, SENT, PENDING, APPROVED, PAYMENT_ERROR, PAYMENT_REVIEW, OVERDUE, CANCELLED, PROCESSED, COMPLETE";
// Offered for Status of Shipment. "PENDING" and "CANCELLED" also occur among the order statuses,
// but the two lists are separate and a change to one doesn't carry over.
constexpr std::string_view shipmentStatuses = "PENDING, DISPATCHED, RECEIVED, DELAYED, CANCELLED";
// Offered for TriggerType of WorkflowExecution. The Status filter of the same entry takes
// workflowStatuses, which isn't one of the constants here, so a change to an execution's statuses
// isn't made in this list.
constexpr std::string_view workflowTriggers = "MANUAL, SCHEDULE, WEBHOOK, EVENT";

}  // namespace

// Each call builds the whole list anew and hands it over by value, so a caller that needs it often
// should keep the result. The dataset string gives the model's name, a title in quotes, a dotted
// name and two paths. None of these can be worked out from another: UserLicenceType goes with
// "user.list", TicketTimeEntry with "ticket.view" and the path "/tickets/". The first entries,
// from Location to Project, give just the model and the dotted name, and leave the other fields at
// their defaults.
std::vector<DatasetDefinition> datasetDefinitions() {
  // Semicolons part the columns, charts and totals, commas the plain lists of names, and slashes
  // the alternatives, as in "sum/avg/count". A label in quotes follows the field's name. Raw
  // strings keep their line breaks and indentation, so a reader of the notation meets those
  // between entries. Designated initializers must follow the order in which the fields are
  // declared, or the entry doesn't compile. The names in defaultCols also stand in columns, but
  // exportCols may go beyond them: CRMDeal exports LostReason, and Shipment exports FromLocationID
  // where its columns show FromLocation.Name.
  return {
      {.dataset = "Location location.list"},
      {.dataset = "Customer customer.list"},
      {.dataset = "Item item.list"},
      {.dataset = "Ticket ticket.list"},
      {.dataset = "Project project.list"},
      {.dataset = "CRMActivity 'CRM Activities' crm-activity.list /crm-activity/ /crm/activities/",
       .columns = R"(ID number sf; ActivityType 'Type' string sf; Subject string sf; EntityType 'Entity' string sf;
         EntityID number s; OccurredAt date sf; TaskStatus string sf; TaskPriority 'Priority' string sf;
         CallDirection string sf; CompletedAt date s; CreatedAt date s)",
       .defaultCols = "ActivityType, Subject, EntityType, OccurredAt, TaskStatus",
       .exportCols = R"(ID, ActivityType, Subject, Description, EntityType, EntityID, OccurredAt, CompletedAt,
         TaskStatus, TaskPriority, CallDirection, MeetingLocation, CreatedAt)",
       .charts = R"(ActivityType 'Activity Type' pie/bar category count;
         EntityType 'Entity Type' pie/bar category count; OccurredAt 'Activities Over Time' line/bar date count;
         TaskStatus 'Task Status' pie/bar category count)",
       .aggregation = "ID 'Activity Count' number count",
       .filters = {filterEqualsOpts("ActivityType", crmActivityTypes),
                   filterEqualsOpts("EntityType", crmActivityEntityTypes),
                   filterEqualsOpts("TaskStatus", crmActivityTaskStatuses),
                   filterEqualsOpts("TaskPriority", crmActivityTaskPriorities)}},
      {.dataset = "CRMDeal 'CRM Deals' crm-deal.list /crm-deal/ /crm/deals/",
       .columns = R"(ID number sf; Name 'Deal Name' string sf; Value currency s;
         Probability 'Probability (%)' number s; Status string sf; Source string sf;
         ExpectedCloseAt 'Expected Close' date s; ClosedAt date s; WonAt date s; LostAt date s; CreatedAt date s)",
       .defaultCols = "Name, Value, Status, Probability, ExpectedCloseAt",
       .exportCols = R"(ID, Name, Value, Probability, Status, Source, LostReason, ExpectedCloseAt, ClosedAt, WonAt,
         LostAt, CreatedAt)",
       .charts = R"(Status 'Deal Status' pie/bar category count; Source 'Deal Source' pie/bar category count;
         Value 'Pipeline Value' bar number sum/avg/count; CreatedAt 'Deals Created Over Time' line/bar date count;
         WonAt 'Deals Won Over Time' line/bar date count)",
       .aggregation = "ID 'Deal Count' number count; Value 'Deal Value' currency sum/avg/min/max",
       .filters = {filterEqualsOpts("Status", crmDealStatuses), filterEqualsOpts("Source", crmDealSources)}},
      {.dataset = "CRMLead 'CRM Leads' crm-lead.list /crm-lead/ /crm/leads/",
       .columns = R"(ID number sf; CompanyName 'Company' string sf; FirstName string sf; LastName string sf;
         Email string sf; Phone string s; JobTitle string s; Source string sf; Score number s; Status string sf;
         EstimatedValue 'Est. Value' currency s; ConvertedAt date s; CreatedAt date s)",
       .defaultCols = "CompanyName, FirstName, LastName, Email, Source, Score, Status, EstimatedValue",
       .exportCols = R"(ID, CompanyName, FirstName, LastName, Email, Phone, JobTitle, Website, Source, Score, Status,
         Notes, EstimatedValue, ConvertedAt, CreatedAt)",
       .charts = R"(Status 'Lead Status' pie/bar category count; Source 'Lead Source' pie/bar category count;
         EstimatedValue 'Estimated Value' bar number sum/avg/count; Score 'Lead Score' bar number avg/min/max;
         CreatedAt 'Leads Over Time' line/bar date count)",
       .aggregation = R"(ID 'Lead Count' number count; EstimatedValue 'Estimated Value' currency sum/avg/min/max;
         Score 'Lead Score' number avg/min/max)",
       .filters = {filterEqualsOpts("Status", crmLeadStatuses), filterEqualsOpts("Source", crmLeadSources)}},
      {.dataset = "Contact 'CRM Contacts' contact.list /contact/ /crm/contacts/",
       .columns = R"(ID number sf; FirstName string sf; LastName string sf; Email string sf; Phone string s;
         JobTitle string s; Role string s; IsActive 'Active' boolean sf; CreatedAt date s)",
       .defaultCols = "ID, FirstName, LastName, Email, Phone, JobTitle, IsActive",
       .charts = "IsActive 'Active Status' pie boolean count; CreatedAt 'Contacts Over Time' line/bar date count",
       .aggregation = "ID 'Contact Count' number count",
       .filters = {filterBool("IsActive")}},
      {.dataset = "Contract 'Contracts' contract.list /contract/ /crm/contracts/",
       .columns = R"(ID number sf; Name string sf; ShortName string sf; Status string sf; Value currency s;
         RecurringValue currency s; BillingCycle string sf; StartDate date s; EndDate date s; RenewalDate date s;
         HasAutoInvoicing 'Auto Invoicing' boolean sf; CreatedAt date s)",
       .defaultCols = "ID, Name, ShortName, Status, Value, BillingCycle, StartDate, EndDate",
       .charts = R"(Status 'Contract Status' pie/bar category count; Value 'Contract Value' bar number sum/avg/min/max;
         BillingCycle 'Billing Cycle' pie/bar category count; CreatedAt 'Contracts Over Time' line/bar date count)",
       .aggregation = R"(ID 'Contract Count' number count; Value 'Contract Value' currency sum/avg/min/max;
         RecurringValue 'Recurring Value' currency sum/avg)",
       .filters = {filterEquals("Status", "string"), filterEquals("BillingCycle", "string")}},
      {.dataset = "CRMTag 'CRM Tags' crm-tag.list /crm-tag/ /crm/tags/",
       .columns = "ID number sf; Name string sf; Category string sf; Color string s; CreatedAt date s",
       .defaultCols = "ID, Name, Category, Color, CreatedAt",
       .charts = "Category 'Tag Category' pie/bar category count; CreatedAt 'Tags Over Time' line/bar date count",
       .aggregation = "ID 'Tag Count' number count",
       .filters = {filterEquals("Category", "string")}},
      {.dataset =
           "CRMCommunicationTemplate 'CRM Communication Templates' crm-template.list /crm-template/ /crm/templates/",
       .columns = R"(ID number sf; Name string sf; Type string sf; Subject string sf; IsActive 'Active' boolean sf;
         CreatedAt date s)",
       .defaultCols = "ID, Name, Type, Subject, IsActive, CreatedAt",
       .charts = "Type 'Template Type' pie/bar category count; IsActive 'Active Status' pie boolean count",
       .aggregation = "ID 'Template Count' number count",
       .filters = {filterEquals("Type", "string"), filterBool("IsActive")}},
      {.dataset = "Permission 'Permissions' permission.list /permission/ /access-control/permissions/",
       .columns = "ID number sf; Key string sf; Name string sf; Description string sf",
       .defaultCols = "ID, Key, Name, Description",
       .aggregation = "ID 'Permission Count' number count",
       .analyticsEligible = false},
      {.dataset = "Role 'Roles' role.list /role/ /access-control/roles/",
       .columns = "ID number sf; Name string sf; Description string sf; CreatedAt date s",
       .defaultCols = "ID, Name, Description, CreatedAt",
       .aggregation = "ID 'Role Count' number count",
       .analyticsEligible = false},
      {.dataset =
           "UserLicenceType 'User Licence Types' user.list /user-licence-type/ /access-control/user-licence-type/",
       .columns = "ID number sf; Name string sf; ShortName string sf; Description string sf; Price currency s",
       .defaultCols = "Name, ShortName, Description, Price",
       .charts = "Price 'Licence Price' bar number avg/min/max",
       .aggregation = "ID 'Licence Type Count' number count; Price 'Price' currency avg/min/max"},
      {.dataset = "User 'Users' user.list /user/ /access-control/users/",
       .columns = R"(ID number sf; FirstName string sf; LastName string sf; Email string sf;
         UserLicenceType.Name 'Licence Type' string s; CreatedAt date s)",
       .defaultCols = "ID, FirstName, LastName, Email, UserLicenceType.Name, CreatedAt",
       .exportCols = "ID, FirstName, LastName, Email, CreatedAt",
       .charts = "CreatedAt 'Users Over Time' line/bar date count",
       .aggregation = "ID 'User Count' number count"},
      {.dataset = "DataConnector 'Data Connectors' data-connector.list /data-connector/ /data/connectors/",
       .columns = R"(ID number sf; Name string sf; Description string; ConnectorType 'Type' string sf; Host string s;
         BaseURL string; CreatedAt date s)",
       .defaultCols = "ID, Name, ConnectorType, Host, CreatedAt",
       .charts = R"(ConnectorType 'Connectors by Type' pie/bar category count;
         CreatedAt 'Connectors Over Time' line/bar date count)",
       .aggregation = "ID 'Connector Count' number count",
       .filters = {filterEqualsOpts("ConnectorType", dataConnectorTypes)}},
      {.dataset = "Dataset 'Datasets' dataset.list /dataset/ /data/datasets/",
       .columns = R"(ID number sf; Name string sf; Description string; TargetModel string sf;
         DataSource.Name 'Data Source' string s; CreatedAt date s)",
       .defaultCols = "ID, Name, TargetModel, DataSource.Name, CreatedAt",
       .exportCols = "ID, Name, Description, TargetModel, CreatedAt",
       .charts = R"(TargetModel 'Datasets by Target Model' pie/bar category count;
         CreatedAt 'Datasets Over Time' line/bar date count)",
       .aggregation = "ID 'Dataset Count' number count",
       .filters = {filterEqualsOpts("TargetModel", datasetBuiltinTargetModels)}},
      {.dataset = "DataSource 'Data Sources' data-source.list /data-source/ /data/sources/",
       .columns = R"(ID number sf; Name string sf; Description string; SourceType string sf;
         Connector.Name 'Connector' string s; IsActive 'Active' boolean sf; SyncStatus string sf;
         LastSyncAt 'Last Sync' date s; CreatedAt date s)",
       .defaultCols = "ID, Name, SourceType, Connector.Name, IsActive, SyncStatus, LastSyncAt",
       .exportCols = "ID, Name, Description, SourceType, IsActive, SyncStatus, LastSyncAt, CreatedAt",
       .charts = R"(SourceType 'Sources by Type' pie/bar category count;
         SyncStatus 'Sources by Sync Status' pie/bar category count;
         CreatedAt 'Sources Over Time' line/bar date count)",
       .aggregation = "ID 'Source Count' number count",
       .filters = {filterEqualsOpts("SourceType", dataSourceTypes),
                   filterEqualsOpts("SyncStatus", dataSourceSyncStatuses), filterBool("IsActive")}},
      {.dataset = "Workflow 'Workflows' workflow.list /workflow/ /data/workflows/",
       .columns = "ID number sf; Name string sf; Description string; Version number s; CreatedAt date s",
       .defaultCols = "ID, Name, Description, Version, CreatedAt",
       .charts = R"(CreatedAt 'Workflows Over Time' line/bar date count;
         Version 'Workflows by Version' bar number count)",
       .aggregation = "ID 'Workflow Count' number count; Version 'Version' number avg/max/min"},
      {.dataset =
           "WorkflowExecution 'Workflow Executions' workflow.monitor /workflow-execution/ /data/workflow-executions/",
       .columns = R"(ID number sf; Workflow.Name 'Workflow' string s; WorkflowVersion 'Version' number s;
         TriggerType 'Trigger' string sf; Status string sf; StatusMessage string; DurationMs 'Duration (ms)' number s;
         IsSimulation 'Simulation' boolean s; StartedAt date s; CompletedAt date s; CreatedAt date s)",
       .defaultCols = "ID, Workflow.Name, TriggerType, Status, DurationMs, StartedAt, CompletedAt",
       .exportCols = R"(ID, WorkflowID, WorkflowVersion, TriggerType, Status, StatusMessage, DurationMs, IsSimulation,
         StartedAt, CompletedAt, CreatedAt)",
       .charts = R"(Status 'Executions by Status' pie/bar category count;
         TriggerType 'Executions by Trigger' pie/bar category count;
         CreatedAt 'Executions Over Time' line/bar date count;
         DurationMs 'Execution Duration' line/bar number avg/max/min)",
       .aggregation = "ID 'Execution Count' number count; DurationMs 'Duration (ms)' number avg/sum/min/max",
       .filters = {filterEqualsOpts("Status", workflowStatuses), filterEqualsOpts("TriggerType", workflowTriggers)}},
      {.dataset = "ShipmentCarrier 'Shipment Carriers' shipment-carrier.list /shipment-carrier/ /inventory/carriers/",
       .columns = "ID number sf; Name string sf; Description string; CreatedAt date s",
       .defaultCols = "ID, Name, Description, CreatedAt",
       .charts = "CreatedAt 'Carriers Over Time' line/bar date count",
       .aggregation = "ID 'Carrier Count' number count"},
      {.dataset = "PurchaseOrder 'Purchase Orders' purchase-order.list /purchase-order/ /inventory/purchase-orders/",
       .columns = R"(ID number sf; Status string sf; Supplier.Name 'Supplier' string s;
         ReferenceID1 'Reference' string s; CurrencyCode 'Currency' string s; TotalEx 'Total (ex. tax)' currency s;
         TotalTax 'Tax' currency s; TotalInc 'Total (inc. tax)' currency s; DueDate date s; CreatedAt date s)",
       .defaultCols = "ID, Status, Supplier.Name, ReferenceID1, TotalInc, DueDate, CreatedAt",
       .exportCols = "ID, Status, CurrencyCode, TotalEx, TotalTax, TotalInc, ReferenceID1, DueDate, CreatedAt",
       .charts = R"(Status 'Orders by Status' pie/bar category count;
         TotalInc 'Order Value Over Time' line/bar number sum/avg; CreatedAt 'Orders Over Time' line/bar date count)",
       .aggregation = R"(ID 'Order Count' number count; TotalEx 'Total (ex. tax)' currency sum/avg/min/max;
         TotalTax 'Total Tax' currency sum/avg; TotalInc 'Total (inc. tax)' currency sum/avg/min/max)",
       .filters = {filterEqualsOpts("Status", itemOrderStatuses)}},
      {.dataset = "SerialPattern 'Serial Patterns' serial-pattern.list /serial-pattern/ /inventory/serial-patterns/",
       .columns = R"(ID number sf; Name string sf; Example string; Prefix string s; Suffix string s;
         LengthMin 'Min Length' number s; LengthMax 'Max Length' number s; LengthFixed 'Fixed Length' number s;
         NumericOnly boolean sf; CreatedAt date s)",
       .defaultCols = "ID, Name, Example, Prefix, Suffix, LengthMin, LengthMax, NumericOnly",
       .charts = "CreatedAt 'Patterns Over Time' line/bar date count",
       .aggregation = R"(ID 'Pattern Count' number count; LengthMin 'Min Length' number avg/min/max;
         LengthMax 'Max Length' number avg/min/max)",
       .filters = {filterBool("NumericOnly")}},
      {.dataset = "Shipment 'Shipments' shipment.list /shipment/ /inventory/shipments/",
       .columns = R"(ID number sf; Status string sf; FromLocation.Name 'From Location' string s;
         ToLocation.Name 'To Location' string s; Carrier.Name 'Carrier' string s;
         CarrierReferenceID 'Carrier Ref' string s; Notes string; CreatedAt date s)",
       .defaultCols = "ID, Status, FromLocation.Name, ToLocation.Name, Carrier.Name, CarrierReferenceID, CreatedAt",
       .exportCols = "ID, Status, FromLocationID, ToLocationID, CarrierID, CarrierReferenceID, Notes, CreatedAt",
       .charts = R"(Status 'Shipments by Status' pie/bar category count;
         CreatedAt 'Shipments Over Time' line/bar date count)",
       .aggregation = "ID 'Shipment Count' number count",
       .filters = {filterEqualsOpts("Status", shipmentStatuses)}},
      {.dataset = "ItemStockLevel 'Stock Levels' item-stock-level.list /item-stock-level/ /inventory/stock/",
       .columns = R"(ID number sf; Item.Name 'Item' string s; Item.SKU 'SKU' string s;
         Location.Name 'Location' string s; Qty 'Quantity' number s; QtyMin 'Min Qty' number s;
         QtyMax 'Max Qty' number s; QtyBelowMin 'Below Min' number s; CreatedAt date s)",
       .defaultCols = "ID, Item.Name, Item.SKU, Location.Name, Qty, QtyMin, QtyMax, QtyBelowMin",
       .exportCols = "ID, ItemID, LocationID, Qty, QtyMin, QtyMax, QtyBelowMin, CreatedAt",
       .charts = R"(Qty 'Stock Quantity' bar number sum/avg/min/max;
         QtyBelowMin 'Below Minimum Stock' bar number sum/count;
         CreatedAt 'Stock Levels Over Time' line/bar date count)",
       .aggregation = R"(ID 'Stock Level Count' number count; Qty 'Total Quantity' number sum/avg/min/max;
         QtyMin 'Min Quantity' number avg/min/max; QtyMax 'Max Quantity' number avg/min/max;
         QtyBelowMin 'Below Min Quantity' number sum/avg)"},
      {.dataset = "Supplier 'Suppliers' supplier.list /supplier/ /inventory/suppliers/",
       .columns = R"(ID number sf; Name string sf; ReferenceID1 'Reference ID 1' string sf;
         ReferenceID2 'Reference ID 2' string sf; Contact.Name 'Contact Name' string sf;
         Contact.Phone 'Contact Phone' string sf; Contact.Email 'Contact Email' string sf; CreatedAt date s)",
       .defaultCols = "Name, ReferenceID1, Contact.Name, Contact.Email",
       .exportCols = "ID, Name, ReferenceID1, ReferenceID2, Contact.Name, Contact.Phone, Contact.Email, CreatedAt",
       .charts = "CreatedAt 'Suppliers Over Time' line/bar date count",
       .aggregation = "ID 'Supplier Count' number count",
       .filters = {filterContains("Name")}},
      {.dataset = "ItemUnit 'Item Units' item-unit.list /item-unit/ /inventory/units/",
       .columns = R"(ID number sf; Item.Name 'Item' string s; Item.SKU 'SKU' string s; Serial1 'Serial 1' string sf;
         Serial2 'Serial 2' string s; Serial3 'Serial 3' string s; Condition.Name 'Condition' string s;
         Location.Name 'Location' string s; LifecycleStatus 'Lifecycle' string sf; InstalledAt date s;
         WarrantyExpiry date s; Notes string s; CreatedAt date s)",
       .defaultCols = "ID, Item.Name, Item.SKU, Serial1, Condition.Name, Location.Name, LifecycleStatus, CreatedAt",
       .exportCols = R"(ID, ItemID, Serial1, Serial2, Serial3, ConditionID, LocationID, LifecycleStatus, InstalledAt,
         WarrantyExpiry, Notes, CreatedAt)",
       .charts = "CreatedAt 'Units Over Time' line/bar date count",
       .aggregation = "ID 'Unit Count' number count"},
      {.dataset = "Invoice 'Invoices' invoice.list /invoice/ /sales/invoices/",
       .columns = R"(ID number sf; Status string sf; Customer.Name 'Customer' string sf;
         ReferenceID1 'Reference' string sf; TotalEx 'Total (Ex Tax)' currency s; TotalTax 'Tax' currency s;
         TotalInc 'Total (Inc Tax)' currency s; UnpaidAmount currency s; PaidAmount currency s; DueDate date s;
         CurrencyCode 'Currency' string sf; CreatedAt date s)",
       .defaultCols = "ID, Status, Customer.Name, TotalInc, UnpaidAmount, DueDate, CreatedAt",
       .charts = R"(Status 'Invoice Status' pie/bar category count;
         TotalInc 'Invoice Total (Inc Tax)' bar number sum/avg/min/max;
         CreatedAt 'Invoices Over Time' line/bar date count/sum)",
       .aggregation = R"(ID 'Invoice Count' number count; TotalEx 'Total (Ex Tax)' currency sum/avg/min/max;
         TotalInc 'Total (Inc Tax)' currency sum/avg/min/max; UnpaidAmount 'Unpaid Amount' currency sum/avg;
         PaidAmount 'Paid Amount' currency sum/avg)",
       .filters = {filterEquals("Status", "string")}},
      {.dataset = "Quote 'Quotes' quote.list /quote/ /sales/quotes/",
       .columns = R"(ID number sf; Status string sf; Customer.Name 'Customer' string sf;
         ReferenceID1 'Reference' string sf; TotalEx 'Total (Ex Tax)' currency s; TotalTax 'Tax' currency s;
         TotalInc 'Total (Inc Tax)' currency s; DueDate 'Valid Until' date s; CurrencyCode 'Currency' string sf;
         CreatedAt date s)",
       .defaultCols = "ID, Status, Customer.Name, TotalInc, DueDate, CreatedAt",
       .charts = R"(Status 'Quote Status' pie/bar category count;
         TotalInc 'Quote Value (Inc Tax)' bar number sum/avg/min/max;
         CreatedAt 'Quotes Over Time' line/bar date count/sum)",
       .aggregation = R"(ID 'Quote Count' number count; TotalEx 'Total (Ex Tax)' currency sum/avg/min/max;
         TotalInc 'Total (Inc Tax)' currency sum/avg/min/max)",
       .filters = {filterEquals("Status", "string")}},
      {.dataset = "SalesOrder 'Sales Orders' sales-order.list /sales-order/ /sales/sales-orders/",
       .columns = R"(ID number sf; Status string sf; Customer.Name 'Customer' string sf;
         ReferenceID1 'Reference' string sf; TotalEx 'Total (Ex Tax)' currency s; TotalTax 'Tax' currency s;
         TotalInc 'Total (Inc Tax)' currency s; UnpaidAmount currency s; PaidAmount currency s; DueDate date s;
         CurrencyCode 'Currency' string sf; CreatedAt date s)",
       .defaultCols = "ID, Status, Customer.Name, TotalInc, UnpaidAmount, DueDate, CreatedAt",
       .charts = R"(Status 'Sales Order Status' pie/bar category count;
         TotalInc 'Sales Order Value (Inc Tax)' bar number sum/avg/min/max;
         CreatedAt 'Sales Orders Over Time' line/bar date count/sum)",
       .aggregation = R"(ID 'Sales Order Count' number count; TotalEx 'Total (Ex Tax)' currency sum/avg/min/max;
         TotalInc 'Total (Inc Tax)' currency sum/avg/min/max; UnpaidAmount 'Unpaid Amount' currency sum/avg;
         PaidAmount 'Paid Amount' currency sum/avg)",
       .filters = {filterEquals("Status", "string")}},
      {.dataset = "ShopOrder 'Shop Orders' shop.orders.list /shop-order/ /sales/shop-orders/",
       .columns = R"(ID number sf; Status string sf; Customer.Name 'Customer' string sf;
         ShopPaymentStatus 'Payment Status' string sf; ShopPaymentProvider 'Payment Provider' string sf;
         TrackingNumber string sf; TotalEx 'Total (Ex Tax)' currency s; TotalTax 'Tax' currency s;
         TotalInc 'Total (Inc Tax)' currency s; PaidAmount currency s; CurrencyCode 'Currency' string sf;
         CreatedAt date s)",
       .defaultCols = "ID, Status, Customer.Name, ShopPaymentStatus, TotalInc, CreatedAt",
       .charts = R"(Status 'Order Status' pie/bar category count;
         ShopPaymentStatus 'Payment Status' pie/bar category count;
         ShopPaymentProvider 'Payment Provider' pie/bar category count;
         TotalInc 'Order Value (Inc Tax)' bar number sum/avg/min/max;
         CreatedAt 'Orders Over Time' line/bar date count/sum)",
       .aggregation = R"(ID 'Order Count' number count; TotalInc 'Total (Inc Tax)' currency sum/avg/min/max;
         PaidAmount 'Paid Amount' currency sum/avg)",
       .filters = {filterEquals("Status", "string"), filterEquals("ShopPaymentStatus", "string"),
                   filterEquals("ShopPaymentProvider", "string")}},
      {.dataset = "ItemAction 'Item Actions' item-action.list /item-action/ /setup/item-actions/",
       .columns = R"(ID number sf; Name string sf; ShortName string sf; Description string sf;
         IsSystem 'System' boolean sf; IsItemMove 'Item Move' boolean sf; ItemIn boolean sf; ItemOut boolean sf;
         CreatedAt date s)",
       .defaultCols = "Name, ShortName, Description, IsSystem, IsItemMove",
       .charts = "IsSystem 'System vs Custom' pie category count; IsItemMove 'Item Move Actions' pie category count",
       .aggregation = "ID 'Item Action Count' number count",
       .filters = {filterBool("IsSystem"), filterBool("IsItemMove")}},
      {.dataset = "ItemCondition 'Item Conditions' item-condition.list /item-condition/ /setup/item-conditions/",
       .columns = "ID number sf; Name string sf; Type string sf; CreatedAt date s",
       .defaultCols = "Name, Type, CreatedAt",
       .charts = "Type 'Condition Type' pie/bar category count",
       .aggregation = "ID 'Item Condition Count' number count",
       .filters = {filterEquals("Type", "string")}},
      {.dataset = "LocationType 'Location Types' location-type.list /location-type/ /setup/location-types/",
       .columns = R"(ID number sf; Name string sf; Description string sf; HasAddress boolean sf;
         CanHoldItems boolean sf; HasContact boolean sf; HasZone boolean sf; HasContracts boolean sf;
         CanHaveTickets boolean sf; CreatedAt date s)",
       .defaultCols = "Name, Description, HasAddress, CanHoldItems, CanHaveTickets",
       .charts = "HasAddress 'Has Address' pie category count; CanHoldItems 'Can Hold Items' pie category count",
       .aggregation = "ID 'Location Type Count' number count",
       .filters = {filterBool("HasAddress"), filterBool("CanHoldItems")}},
      {.dataset = "ItemUOM 'Units of Measure' item-uom.list /item-uom/ /setup/uoms/",
       .columns = "ID number sf; Name string sf; ShortName string sf; CreatedAt date s",
       .defaultCols = "Name, ShortName",
       .aggregation = "ID 'UOM Count' number count"},
      {.dataset = "Zone 'Zones' zone.list /zone/ /setup/zones/",
       .columns = "ID number sf; Name string sf; ShortName string sf; CreatedAt date s",
       .defaultCols = "Name, ShortName",
       .aggregation = "ID 'Zone Count' number count"},
      {.dataset = "TicketFault 'Ticket Faults' ticket-fault.list /ticket-fault/ /tickets/faults/",
       .columns = "ID number sf; Name string sf; Description string sf; CreatedAt date s",
       .defaultCols = "Name, Description, CreatedAt",
       .charts = "CreatedAt 'Faults Over Time' line/bar date count",
       .aggregation = "ID 'Ticket Fault Count' number count"},
      {.dataset = "FormTemplate 'Form Templates' form-template.list /form-template/ /tickets/form-templates/",
       .columns = "ID number sf; Name string sf; Key string sf; Description string sf; CreatedAt date s",
       .defaultCols = "Name, Key, Description, CreatedAt",
       .charts = "CreatedAt 'Templates Over Time' line/bar date count",
       .aggregation = "ID 'Form Template Count' number count"},
      {.dataset = "TicketPriority 'Ticket Priorities' ticket-priority.list /ticket-priority/ /tickets/priorities/",
       .columns = R"(ID number sf; Name string sf; ShortName string sf; Description string sf; Severity string sf;
         CreatedAt date s)",
       .defaultCols = "Name, ShortName, Severity, Description",
       .charts = "Severity 'Priority Severity' pie/bar category count",
       .aggregation = "ID 'Priority Count' number count",
       .filters = {filterEquals("Severity", "string")}},
      {.dataset = "TicketStatus 'Ticket Statuses' ticket-status.list /ticket-status/ /tickets/statuses/",
       .columns = R"(ID number sf; Name string sf; ShortName string sf; Description string sf; IsClosed boolean sf;
         CanUseItemActions boolean sf; CreatedAt date s)",
       .defaultCols = "Name, ShortName, IsClosed, CanUseItemActions, Description",
       .charts = R"(IsClosed 'Open vs Closed Statuses' pie category count;
         CanUseItemActions 'Item Action Enabled' pie category count)",
       .aggregation = "ID 'Status Count' number count",
       .filters = {filterBool("IsClosed"), filterBool("CanUseItemActions")}},
      {.dataset = "TicketType 'Ticket Types' ticket-type.list /ticket-type/ /tickets/types/",
       .columns = "ID number sf; Name string sf; ShortName string sf; Description string sf; CreatedAt date s",
       .defaultCols = "Name, ShortName, Description, CreatedAt",
       .charts = "CreatedAt 'Ticket Types Over Time' line/bar date count",
       .aggregation = "ID 'Ticket Type Count' number count"},
      {.dataset = "TicketTimeEntry 'Time Entries' ticket.view /ticket-time-entry/ /tickets/",
       .columns = R"(ID number sf; TicketID number s; CreatedBy.Name 'User' string s; Type string sf;
         Duration 'Duration (hrs)' number s; Description string sf; CheckInAt 'Check-In At' date s;
         CheckOutAt 'Check-Out At' date s; Notes string sf; CreatedAt date s)",
       .defaultCols = "TicketID, CreatedBy.Name, Type, Duration, Description, CheckInAt, CreatedAt",
       .exportCols = "ID, TicketID, Type, Duration, Description, CheckInAt, CheckOutAt, Notes, CreatedAt",
       .charts = "CreatedAt 'Time Entries Over Time' line/bar date count",
       .aggregation = "ID 'Entry Count' number count; Duration 'Total Hours' number sum/avg",
       .filters = {filterContains("Type")}},
  };
}

}  // namespace pelora::data_model
