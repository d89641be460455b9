#pragma once

#include <functional>

#include "chat/chat_message.h"

// A model keeps only so many tokens in mind, question and answer together. How many a text has, only its server knows.
namespace pelora::chat {

// Calls `ask` with the room that there is for a question, in bytes, beside that for an answer. While the model's server
// still finds the question too long, `ask` gets another try with half of it.
Result<> askWithinContext(int contextSize, const std::function<Result<>(std::size_t room)>& ask);

// Leaves out what the room doesn't do for: the middle of a system's message that takes more than half of it, the oldest
// messages, with all that belongs to the same question of the user, then parts of what tools have told. What the user
// asks now stays.
void fitInto(std::size_t room, Messages& messages);

}  // namespace pelora::chat
