#include "agents/access/sealed_credential.h"

namespace pelora::agents {

Result<std::string> openCredential(Bridge& bridge, std::string_view sealed, std::string_view name,
                                   std::string_view log) {
  if (!bridge.sealingKey()) return fail("this agent cannot open {}", name);
  auto opened = bridge.sealingKey()->open(text::trim(sealed));
  if (opened) return opened;
  if (!log.empty()) bridge.logf("{}: {}", log, opened.error().text());
  return fail("could not open {}", name);
}

}  // namespace pelora::agents
