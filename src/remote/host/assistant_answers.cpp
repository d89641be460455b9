#include "remote/host/assistant_answers.h"

namespace pelora::remote {

Result<std::string> AssistantAnswers::answer(const Context&, const CommandReference&, const AssistantCompletePayload&) {
  return fail("not built yet");
}

}  // namespace pelora::remote
