#include "agents/runs/run_ending.h"

#include "agents/runs/run_manifests.h"

namespace pelora::agents {

Result<> closeRun(Bridge& bridge, AgentRun& run, Generation& generation, const RunEnding& ending, const Emit& emit) {
  run.update([&](RunRecord& run) {
    run.state = ending.state;
    run.error = ending.error ? ending.error->text() : "";
    run.finishedAt = Time::now();
  });
  auto record = run.record();
  auto saved = record.mode == "ask" ? Result<>() : persistRunManifest(*bridge.config(), record);
  if (ending.event) generation.record(runtime::canonicalRuntimeFrame(*ending.event));
  if (!ending.lastWords.empty()) emit(ending.lastWords);
  return saved;
}

}  // namespace pelora::agents
