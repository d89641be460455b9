/*
 * Finds the programs that serve models and works out what they can run with on this machine. An
 * engine's name is first brought into a known form, then picks the subfolder in which a program is
 * looked for. The context size follows from the installed memory and the model's size, while the
 * trained limit is read from the model's own file.
 */
#include "models/inference_engine.h"

#include <unistd.h>

#include <algorithm>
#include <climits>
#include <fstream>

#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace pelora::models {

namespace {

constexpr std::string_view engines[] = {"cpu", "cuda", "metal", "vulkan"};

// The folder in a variable, then the one that came with the bridge.
std::vector<fs::path> programFolders(const char* variable, std::string_view besideBridge) {
  std::vector<fs::path> folders;
  auto configured = environmentVariable(variable);
  if (!text::isBlank(configured)) folders.emplace_back(text::trim(configured));
  if (auto bridge = files::ownProgram(); !bridge.empty()) folders.push_back(bridge.parent_path() / besideBridge);
  return folders;
}

}  // namespace

std::string engineFromString(std::string_view text) {
  auto name = text::lower(text::trim(text));
  return text::isOneOf(name, engines) ? name : "auto";
}

std::string resolvedEngine(const Config& config) {
  auto engine = engineFromString(config.localModelEngine);
  return engine == "auto" ? std::string(probedEngine) : engine;
}

Result<fs::path> ServerProgram::path(std::string_view engine) const {
  std::vector<std::string> searched;
  // One folder is exhausted before the next: for cuda its cuda build, its cpu build, then the
  // folder itself. A cpu build in the configured folder thus wins over a cuda build beside the
  // bridge.
  for (const auto& folder : folders) {
    for (const auto& candidate : {folder / engine / name, folder / "cpu" / name, folder / name}) {
      if (fileExists(candidate)) return candidate;
    }
    searched.push_back(folder);
  }
  if (auto found = findProgram(name, Environment::ofThisProcess().get("PATH"))) return *found;
  return fail(binaryNotFound, "{} not found in [{}] (engine={}) or $PATH: engine binary not found; {}", name,
              text::join(searched, " "), engine, remedy);
}

ServerProgram llamaServer() {
  return {"llama-server", programFolders("LLAMA_DIR", "llama"),
          "install llama-server, a program of the llama.cpp project, on your PATH"};
}

ServerProgram whisperServer() {
  return {"whisper-server", programFolders("WHISPER_DIR", "whisper"),
          "install whisper-server, a program of the whisper.cpp project, on your PATH"};
}

std::vector<std::string> availableEngines() {
  // A program found on PATH counts too, as path() falls back to it.
  if (!llamaServer().path(probedEngine)) return {};
  return {std::string(probedEngine)};
}

std::uint64_t totalMemoryBytes() {
  auto pages = ::sysconf(_SC_PHYS_PAGES), size = ::sysconf(_SC_PAGESIZE);
  return pages > 0 && size > 0 ? std::uint64_t(pages) * std::uint64_t(size) : 0;
}

int chooseContextSize(std::int64_t modelBytes, int configured, std::uint64_t memory) {
  constexpr double GiB = 1 << 30;
  if (configured > 0) return std::clamp(configured, 2048, 32768);
  double model = double(modelBytes) / GiB;
  // With 15.5 GiB reported this gives about 16.3, so a 5 GiB model gets 16384 tokens and a 10 GiB
  // one 8192. Memory that is unknown, 0, leads to 8192 too.
  double installed = double(memory) / GiB * 1.05;  // the system reports less than there is
  if (installed >= 32 && model <= 6) return 32768;
  if (installed >= 16 && model <= 9) return 16384;
  return 8192;
}

// A GGUF file begins with named values: the name, four bytes for the type, the value with its low byte first. Those
// that tell of the model itself come before its vocabulary.
int trainedContextSize(const fs::path& model) {
  constexpr std::string_view name = ".context_length";
  constexpr char number32 = 4, number64 = 10;
  std::string head(64 << 10, '\0');
  std::ifstream file(model, std::ios::binary);
  file.read(head.data(), std::streamsize(head.size()));
  auto type = head.starts_with("GGUF") ? head.find(name) : head.npos;
  // Type and value take eight bytes after the name, and these must lie within the part that was
  // read.
  if (type == head.npos || (type += name.size()) + 8 > head.size()) return 0;
  if (head[type] != number32 && head[type] != number64) return 0;
  std::uint32_t size = 0;
  // Goes from the highest byte down: the bytes 00 20 00 00 become 0x2000, which is 8192.
  for (int i = 3; i >= 0; --i) size = size << 8 | static_cast<unsigned char>(head[type + 4 + std::size_t(i)]);
  return size > INT_MAX ? 0 : int(size);
}

}  // namespace pelora::models
