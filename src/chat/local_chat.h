#pragma once

#include <mutex>
#include <set>
#include <string>

#include "bridge/room.h"
#include "bridge/toolbox.h"
#include "chat/answers.h"
#include "chat/system_prompt.h"
#include "chat/tool_loop.h"
#include "models/models.h"

namespace pelora::chat {

// Chats with the models of this machine, for clients of the OpenAI protocol. One that belongs to a conversation of the
// service goes on when its client leaves; others can join it, and its answer is stored there.
class LocalChat {
 public:
  // `longestAnswer` includes the time in which the model answers somebody else.
  LocalChat(Bridge& bridge, const Toolbox& toolbox, wiki::Wiki& wiki, Skills& skills, models::Models& models,
            Answers& answers, Duration longestAnswer = 900s)
      : bridge_(bridge),
        toolbox_(toolbox),
        wiki_(wiki),
        skills_(skills),
        models_(models),
        answers_(answers),
        longestAnswer_(longestAnswer) {}

  Room room();

 private:
  // What a client asks, and the model that is to answer.
  struct Question {
    std::string model;
    models::Installed installed;
    models::Endpoint server;  // once the model is loaded
    Messages messages;
    bool disableGrounding = false;
    Account account;
    std::string conversationID;  // empty: none that the service knows
  };

  void handleChatCompletions(http::Request& request, http::ResponseWriter& reply);
  void answerAtOnce(const Context& context, Question question, http::ResponseWriter& reply);
  void stream(const Context& client, Question question, http::ResponseWriter& reply);
  Result<> load(const Context& context, Question& question);
  void answerInBackground(const Context& context, const Question& question, Generation& generation);
  Result<LastAnswer> answer(const Context& context, const Question& question, Generation& generation);

  // Calls `attempt` with tools, and once more without them if the model refuses them.
  Result<LastAnswer> withOrWithoutTools(const std::string& model,
                                        const std::function<Result<LastAnswer>(bool useTools)>& attempt);

  struct Asked {
    ChatTurn turn;
    std::vector<GroundSource> sources;
  };
  Result<Asked> ask(const Context& context, const Question& question, bool useTools);
  Result<> checkAccount(const Question& question) const;

  Bridge& bridge_;
  const Toolbox& toolbox_;
  wiki::Wiki& wiki_;
  Skills& skills_;
  models::Models& models_;
  Answers& answers_;
  const Duration longestAnswer_;

  std::mutex mutex_;
  std::set<std::string> withoutTools_;  // the models that have refused them
};

}  // namespace pelora::chat
