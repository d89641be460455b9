#pragma once

#include "agents/adapters/turn_needs.h"
#include "bridge/bridge.h"

namespace pelora::agents {

// Brings the files that a turn's attachments name from the service to this machine, for agents to look at. Any thread
// may call.
class ManagedAttachmentLoader {
 public:
  // Copies are kept in the folder "attachments" of `root`, one for each file and media type.
  ManagedAttachmentLoader(Bridge& bridge, const fs::path& root);

  // Only while `account` is signed in, whose attachment it is.
  Result<TurnFile> load(const Context& context, const Account& account, const runtime::AttachmentRef& attachment) const;

 private:
  Bridge& bridge_;
  const fs::path folder_;
};

}  // namespace pelora::agents
