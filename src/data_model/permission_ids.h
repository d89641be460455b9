/*
 * Gives names to the numbers of single permissions, so that code can refer to one without its key.
 * The numbers are written by hand and repeat those that permissions.cpp counts out from the first
 * id of each row; nothing ties the two together at compile time, so a change to the ids there has
 * to be made here as well. The names needn't follow the keys: 377, here CloudAgentOperate, has the
 * key code-agent.operate.
 */
#pragma once

namespace pelora::data_model {

// The permissions that the service's own code refers to by number.
inline constexpr int permissionIDCloudAgentOperate = 377, permissionIDAutomationManage = 436,
                     permissionIDBoardConfig = 548, permissionIDCloudAgentLocalLoop = 550,
                     permissionIDProjectAutonomy = 551;

// These run from 497 to 547 without a gap, each resource in the order of its row in the catalogue.
// The row for analytical-report starts at 504 with list, view, create, update, delete and publish,
// so publish is 504 + 5 = 509. A further action can't simply follow export at 510, because 511 is
// analytics-policy.list already; it needs a row with a free id.
inline constexpr int permissionIDReportingModelList = 497, permissionIDReportingModelView = 498,
                     permissionIDReportingModelCreate = 499, permissionIDReportingModelUpdate = 500,
                     permissionIDReportingModelValidate = 501, permissionIDReportingModelPublish = 502,
                     permissionIDReportingModelManage = 503, permissionIDAnalyticalReportList = 504,
                     permissionIDAnalyticalReportView = 505, permissionIDAnalyticalReportCreate = 506,
                     permissionIDAnalyticalReportUpdate = 507, permissionIDAnalyticalReportDelete = 508,
                     permissionIDAnalyticalReportPublish = 509, permissionIDAnalyticalReportExport = 510,
                     permissionIDAnalyticsPolicyList = 511, permissionIDAnalyticsPolicyView = 512,
                     permissionIDAnalyticsPolicyCreate = 513, permissionIDAnalyticsPolicyUpdate = 514,
                     permissionIDAnalyticsPolicyPublish = 515, permissionIDAnalyticsPolicySimulate = 516,
                     permissionIDDataJourneyList = 517, permissionIDDataJourneyView = 518,
                     permissionIDDataJourneyCreate = 519, permissionIDDataJourneyUpdate = 520,
                     permissionIDDataJourneyDelete = 521, permissionIDAnalyticalDashboardList = 522,
                     permissionIDAnalyticalDashboardView = 523, permissionIDAnalyticalDashboardCreate = 524,
                     permissionIDAnalyticalDashboardUpdate = 525, permissionIDAnalyticalDashboardDelete = 526,
                     permissionIDAnalyticalDashboardPublish = 527, permissionIDAnalyticalDashboardExport = 528,
                     permissionIDAnalyticalDashboardManage = 529, permissionIDAnalyticsDeliveryList = 530,
                     permissionIDAnalyticsDeliveryView = 531, permissionIDAnalyticsDeliveryCreate = 532,
                     permissionIDAnalyticsDeliveryUpdate = 533, permissionIDAnalyticsDeliveryDelete = 534,
                     permissionIDAnalyticsDeliveryManage = 535, permissionIDAnalyticsReviewView = 536,
                     permissionIDAnalyticsReviewRequest = 537, permissionIDAnalyticsReviewComment = 538,
                     permissionIDAnalyticsReviewDecide = 539, permissionIDDataComputeUsageViewWorkspace = 540,
                     permissionIDDataComputeUsageViewCost = 541, permissionIDDataComputeUsageManageBudget = 542,
                     permissionIDDataWarehouseUse = 543, permissionIDDataWarehouseAdvancedSQL = 544,
                     permissionIDDataWarehouseRunExpensive = 545, permissionIDDataWarehouseScheduleHighFrequency = 546,
                     permissionIDDataWarehouseManageRetentionHold = 547;

}  // namespace pelora::data_model
