#include "office/document_tools.h"

namespace pelora::office {

std::vector<Tool> tools() { return {}; }  // not built yet

}  // namespace pelora::office
