#pragma once

#include <string>

#include "base/files.h"
#include "bridge/bridge.h"
#include "runtime/protocol/execution_request.h"

namespace pelora::agents {

struct LoadedAttachment {
  fs::path path;  // a copy that the agent may read
  std::string mediaType, bytes;

  std::string dataURL() const;
};

// Brings the files that a turn's attachments name from the service to this machine, for agents to look at. Any thread
// may call.
class ManagedAttachmentLoader {
 public:
  // Copies are kept in the folder "attachments" of `root`, one for each file and media type.
  ManagedAttachmentLoader(Bridge& bridge, const fs::path& root) : bridge_(bridge), folder_(root / "attachments") {}

  Result<LoadedAttachment> load(const Context& context, const runtime::AttachmentRef& attachment) const;

 private:
  Bridge& bridge_;
  const fs::path folder_;
};

}  // namespace pelora::agents
