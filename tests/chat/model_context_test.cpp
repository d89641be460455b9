/*
 * Cuts chats down to a number of bytes and checks what is left. The tests build a list with `add`,
 * hand it to `fitInto`, which changes it in place, and decode the messages that remain. The last
 * test gives `askWithinContext` a function that refuses each request above a limit, and records
 * the room offered at each attempt.
 */
#include "chat/model_context.h"

#include <gmock/gmock.h>

#include <set>

#include "chat/completion.h"

using testing::ElementsAre;

namespace pelora::chat {
namespace {

// "user: text", and how long the text is if that is much.
std::string brief(const json::Raw& message) {
  // An image's content is an array where `ChatMessage` has text, so decoding fails, and that
  // failure is what marks it here.
  auto decoded = json::decode<ChatMessage>(message.text);
  if (!decoded) return "an image";
  const auto& [role, text, calls, answered] = *decoded;
  return role + ": " + (text.size() < 50 ? text : fmt::format("{} bytes", text.size()));
}

TEST(ModelContext, TheOldestGoesFirstAndTheQuestionStays) {
  const std::string much(1000, 'x');
  Messages all;
  add(all, {.role = "system", .content = "Be brief"});
  add(all, {.role = "user", .content = "One"});
  add(all, {.role = "assistant", .content = much});
  all.push_back({R"({"role":"user","content":[{"type":"image_url","image_url":{"url":"data:image/png;base64,)" +
                 std::string(100'000, 'A') + R"("}}]})"});
  add(all, {.role = "assistant", .content = "A cat"});
  add(all, {.role = "user", .content = "Two"});
  add(all, {.role = "assistant", .content = "", .toolCalls = {{.id = "a"}}});
  add(all, {.role = "tool", .content = much + much, .toolCallID = "a"});

  // At 6,000 bytes the first question goes together with its answer, though the image behind them
  // stays: its 100,000 characters can't be counted in full, or even 10,000 bytes would be too few.
  const std::pair<std::size_t, std::vector<std::string>> cases[] = {
      {10'000,
       {"system: Be brief", "user: One", "assistant: 1000 bytes", "an image", "assistant: A cat", "user: Two",
        "assistant: ", "tool: 2000 bytes"}},
      {6'000, {"system: Be brief", "an image", "assistant: A cat", "user: Two", "assistant: ", "tool: 2000 bytes"}},
      {3'000, {"system: Be brief", "user: Two", "assistant: ", "tool: 2000 bytes"}},
  };
  for (const auto& [room, expected] : cases) {
    auto messages = all;
    fitInto(room, messages);
    std::vector<std::string> left;
    for (const auto& message : messages) left.push_back(brief(message));
    EXPECT_EQ(left, expected) << room;
  }

  // This cuts `all` itself, so it must follow the loop, which copies it. The question, the call
  // and its result have to stay, so the result's 2,000 bytes are shortened instead.
  fitInto(1'000, all);
  ASSERT_EQ(all.size(), 4u);
  auto told = json::decode<ChatMessage>(all[3].text).value();
  EXPECT_EQ(told.toolCallID, "a");
  EXPECT_THAT(told.content, testing::AllOf(testing::StartsWith("xxx"), testing::EndsWith("too long for this model]")));
  std::size_t size = 0;
  for (const auto& message : all) size += message.text.size();
  EXPECT_LE(size, 1'000u);
  EXPECT_GT(size, 900u);
}

TEST(ModelContext, ALongSystemMessageLeavesRoomForTheChat) {
  Messages all;
  add(all, {.role = "system", .content = "You are Pelora. " + std::string(20'000, 'x') + " Write only JSON."});
  add(all, {.role = "user", .content = "One"});
  add(all, {.role = "assistant", .content = std::string(700, 'y')});
  add(all, {.role = "user", .content = "Two"});
  fitInto(2'000, all);
  EXPECT_EQ(all.size(), 4u);
  // Ten bytes more than the room, for the array around the messages: four of them need two
  // brackets and three commas.
  EXPECT_LE(json::encode(all).size(), 2'010u);
  EXPECT_GT(json::encode(all).size(), 1'700u);
  EXPECT_THAT(json::decode<ChatMessage>(all[0].text).value().content,
              testing::AllOf(testing::StartsWith("You are Pelora. x"), testing::HasSubstr("too long for this model]"),
                             testing::EndsWith("x Write only JSON.")));
}

// The model's server reads anew all that stands behind a change.
TEST(ModelContext, ALongConversationSeldomBeginsElsewhere) {
  Messages all;
  add(all, {.role = "system", .content = std::string(6'000, 'x')});
  std::set<std::string> beginnings;
  for (int turn = 0; turn < 40; ++turn) {
    add(all, {.role = "user", .content = fmt::format("Question {}", turn)});
    // Each turn cuts the whole history anew, so the same beginning must come out without knowledge
    // of the last cut. Beside the system message there is room for about seven turns; dropping one
    // turn at a time would give some thirty beginnings.
    auto messages = all;
    fitInto(10'000, messages);
    beginnings.insert(messages[0].text + messages[1].text);
    add(all, {.role = "assistant", .content = std::string(500, 'x')});
  }
  EXPECT_LE(beginnings.size(), 8u);
}

TEST(ModelContext, AsksForLessUntilTheModelTakesIt) {
  std::vector<std::size_t> rooms;
  auto takes = [&](std::size_t most, const Error& error) {
    rooms.clear();
    return askWithinContext(8192, [&](std::size_t room) -> Result<> {
      rooms.push_back(room);
      if (room > most) return fail(error);
      return {};
    });
  };
  EXPECT_TRUE(takes(10'000, Error("too long", questionTooLong)));
  // The first attempt gets 8,192 × 2.25 = 18,432 bytes, and after the refusal half of that, 9,216,
  // which is below 10,000.
  EXPECT_THAT(rooms, ElementsAre(18'432, 9'216));
  EXPECT_FALSE(takes(10'000, Error("broken")));
  EXPECT_EQ(rooms.size(), 1u);
  // With a limit of 0 each room above nothing is refused, so the attempts must end by themselves.
  EXPECT_FALSE(takes(0, Error("too long", questionTooLong))) << "it won't ever do";
}

}  // namespace
}  // namespace pelora::chat
