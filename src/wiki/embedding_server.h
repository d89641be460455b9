#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/text.h"

namespace pelora::wiki {

// Models that compare texts, and can't chat, are known by their names.
inline bool isForEmbeddings(std::string_view model) {
  return text::lower(model).find("embedding") != std::string::npos;
}

// Runs the model that turns texts into vectors. The room of the local models implements it; any
// thread may call.
class EmbeddingServer {
 public:
  virtual ~EmbeddingServer() = default;

  virtual std::vector<std::string> installedModels() = 0;  // language models only

  // The model's name and a mark of its file, as another file may have that name. Only vectors of the same edition
  // compare.
  virtual std::string editionOf(const std::string& model) = 0;

  virtual bool isWarm(const std::string& model) = 0;

  struct Address {
    std::string url;                       // "http://127.0.0.1:port"
    std::string key;                       // for a bearer's authorization
    std::shared_ptr<const void> use = {};  // keeps the server from being stopped as idle
  };
  // Starts the server when it doesn't run.
  virtual Result<Address> ensureRunning(const Context& context, const std::string& model) = 0;

  virtual void stop() = 0;
};

// The server answered, but not with a vector.
inline constexpr ErrorKind noVector{"no vector"};

// The vector of a text, or of as much of its beginning as the server takes at once.
Result<std::vector<float>> embed(const Context& context, const EmbeddingServer::Address& server,
                                 const std::string& model, std::string_view text);

}  // namespace pelora::wiki
