#pragma once

#include <functional>

#include "chat/chat_message.h"

// The context of a model holds a limited number of tokens, question and answer together. Only the model's server knows
// how many a text has.
namespace pelora::chat {

// Calls `ask` with the room that there is for a question, in bytes, beside that for an answer. While the model's server
// still finds the question too long, `ask` gets another try with half of it.
Result<> askWithinContext(int contextSize, const std::function<Result<>(std::size_t room)>& ask);

// Shortens the messages to `room` bytes. The first to go is the middle of a system message that takes more than half of
// it, then the oldest questions of the user with all that belongs to them, then the ends of what tools have returned.
// The last question stays.
void fitInto(std::size_t room, Messages& messages);

}  // namespace pelora::chat
