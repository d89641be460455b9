/*
 * Calls the accessor of one table after another and drops what they return.
 */
#include "data_model/initialise.h"

#include "data_model/domain_events.h"
#include "data_model/features.h"
#include "data_model/patterns.h"
#include "data_model/report_datasets.h"
#include "data_model/site_templates.h"
#include "data_model/workflow_steps.h"

namespace pelora::data_model {

void initialise() {
  patterns();
  domainEvents();
  // Fills the viewer's list as well, which the editor's copies first.
  peloraEditorPermissionKeys();
  allFeatures();
  builtinSiteTemplates();
  workflowStepTypes();
  builtinWorkflowTemplates();
  reportDataSources();
}

}  // namespace pelora::data_model
