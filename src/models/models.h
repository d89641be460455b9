#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/bridge.h"
#include "bridge/room.h"
#include "models/model_folders.h"
#include "models/model_servers.h"
#include "wiki/embedding_server.h"

namespace pelora::wiki {
class Wiki;
}

namespace pelora::models {

// The local models: which there are, and the servers that run them. No server is started by making this; all
// of them end with it. Any thread may call.
class Models : public wiki::EmbeddingServer {
 public:
  explicit Models(Bridge& bridge);

  // A new model for embeddings renews the wiki's vectors.
  Room room(wiki::Wiki& wiki);

  // A llama-server for chats with the model, or a whisper-server for what it hears. The caller keeps the
  // endpoint as long as it uses the server. Fails with binaryNotFound when the program is missing. Two models for chats
  // would fill the memory of most computers, so the others end; those that answer just now do so after that.
  Result<Endpoint> chatServer(const Context& context, const Installed& model);
  Result<Endpoint> speechServer(const Context& context, const Installed& model);

  // The installed models that can chat, the preferred one first.
  Result<std::vector<Installed>> chatModels();

  // The first of them. Fails with errors::notFound when there is none.
  Result<Installed> preferredInstalledModel();

  void prewarm();   // loads that model in the background, unless local models are switched off
  void keepWarm();  // what is loaded stays so for some minutes; does the same when that is no model for chats

  bool isLoaded(const std::string& model);  // for chats or for embeddings
  void stopLanguageModels();
  void stopUnusedLanguageModels();  // those in use end after their last answer

  // For the wiki's search by meaning: all but the first two speak of servers for embeddings.
  std::vector<std::string> installedModels() override;
  std::string editionOf(const std::string& model) override;
  bool isWarm(const std::string& model) override { return embeddings_.isWarm(model); }
  Result<Address> ensureRunning(const Context& context, const std::string& model) override;
  void stop() override { embeddings_.stopAll(); }

  Bridge& bridge() { return bridge_; }

 private:
  ServerPlan llamaPlan(const Installed& model, bool embeds) const;
  Result<Endpoint> startLlama(const Context& context, ModelServers& servers, const Installed& model);

  Bridge& bridge_;
  ModelServers chats_, embeddings_, speech_;
};

}  // namespace pelora::models
