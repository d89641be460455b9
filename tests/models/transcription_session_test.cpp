#include "models/transcription_session.h"

#include <gmock/gmock.h>

#include <future>

#include "fakes/patience.h"

using testing::ElementsAre;

namespace pelora::models {
namespace {

const Samples speech(8 * 16'000, 3000);  // an utterance of the longest kind

// A session that runs, and ends with the test.
class Running {
 public:
  explicit Running(TranscriptionSession::Transcribe transcribe, TranscriptionSession::Limits limits = {})
      : session({"mic", "system"}, limits),
        run_(std::async(std::launch::async, [this, transcribe] { session.run(context, transcribe); })) {}
  ~Running() { context.cancel(); }

  // All events, once the session is done. Each as its JSON without quotes.
  std::vector<std::string> events() {
    run_.wait();
    std::vector<std::string> events;
    while (auto event = session.event(Context(), events.size())) {
      events.push_back(text::replaceAll(json::encode(*event), "\"", ""));
    }
    return events;
  }

  const Context context = fakes::patience();
  TranscriptionSession session;

 private:
  std::future<void> run_;
};

TEST(TranscriptionSession, TellsWhatIsSaidAndWhen) {
  Event allThere;
  Running running([&, replies = std::vector<std::string>{"", "", " Hello. "}](auto& context, auto wav) mutable {
    (void)allThere.await(context);
    EXPECT_GE(wav.size(), 44u);
    auto reply = replies.back();
    replies.pop_back();
    return replies.empty() ? Result<std::string>(fail("broken")) : reply;
  });
  auto& session = running.session;
  session.markIngestAttached();
  EXPECT_TRUE(session.ingest(1, speech));
  EXPECT_TRUE(session.event(running.context, 2)) << "it has begun with this";
  EXPECT_TRUE(session.ingest(1, speech));
  EXPECT_TRUE(session.ingest(0, {speech.data(), 1}));
  EXPECT_EQ(session.ingest(2, speech).error().text(), "channel index 2 out of range");
  session.endIngest();
  EXPECT_EQ(session.ingest(0, speech).error().text(), "session finished");
  EXPECT_FALSE(session.isDone());
  allThere.set();
  EXPECT_THAT(
      running.events(),
      ElementsAre("{Type:status,StartMs:0,EndMs:0,State:ready}", "{Type:status,StartMs:0,EndMs:0,State:transcribing}",
                  "{Type:status,Channel:system,StartMs:0,EndMs:8000,State:transcribing}",
                  "{Type:segment,Channel:system,StartMs:0,EndMs:8000,Text:Hello.}",
                  "{Type:status,Channel:system,StartMs:8000,EndMs:16000,State:transcribing}",
                  "{Type:status,Channel:mic,StartMs:0,EndMs:0,State:transcribing}",
                  "{Type:status,Channel:mic,StartMs:0,EndMs:0,State:segment-error}",
                  "{Type:status,StartMs:0,EndMs:0,State:ready}", "{Type:done,StartMs:0,EndMs:0}"));
  EXPECT_TRUE(session.isDone());
}

TEST(TranscriptionSession, DropsPausesAndThenTheOldestSoundWhenItFallsBehind) {
  Event begun;
  Running running(
      [&](auto& context, auto) -> Result<std::string> {
        begun.set();
        (void)Context().awaitEnd(context);
        return fail(context.cause());
      },
      {.backlog = 3 * speech.size() / 2});
  auto& session = running.session;
  EXPECT_TRUE(session.ingest(0, speech));
  EXPECT_TRUE(begun.await(running.context));
  Samples pause(2 * 16'000, 100);
  for (std::size_t i = 0; i < pause.size(); i += 160) pause[i] = -3000;  // it crackles
  EXPECT_TRUE(session.ingest(1, speech));
  EXPECT_TRUE(session.ingest(0, pause));
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(session.ingest(1, speech));
  running.context.cancel();
  EXPECT_THAT(
      running.events(),
      ElementsAre(testing::_, testing::_, "{Type:status,Channel:mic,StartMs:0,EndMs:8000,State:transcribing}",
                  "{Type:status,Channel:mic,StartMs:8000,EndMs:10000,State:overrun}",
                  "{Type:status,Channel:system,StartMs:0,EndMs:8000,State:overrun}", "{Type:done,StartMs:0,EndMs:0}"))
      << "what is cut short is no error";
}

TEST(TranscriptionSession, NeedNotFinishWhenItsPageHasLeft) {
  Event begun, goOn;
  std::atomic<int> heard = 0;
  Running running([&](auto& context, auto) {
    ++heard;
    begun.set();
    (void)goOn.await(context);
    return std::string();
  });
  auto& session = running.session;
  auto page = session.follow();
  session.markIngestAttached();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(session.ingest(0, speech));
  EXPECT_TRUE(begun.await(running.context));
  session.endIngest();
  EXPECT_FALSE(session.isAbandoned(0s)) << "somebody reads";
  page.reset();
  EXPECT_TRUE(session.isAbandoned(0s));
  session.giveUp();
  goOn.set();
  running.events();
  EXPECT_EQ(heard, 1);
}

TEST(TranscriptionSession, EndsWhenNobodyNeedsIt) {
  auto deaf = [](auto&, auto) { return std::string(); };
  EXPECT_EQ(Running(deaf, {.silence = 10ms}).events().size(), 2u) << "no source came";

  Running old(deaf, {.silence = 50ms, .age = 100ms});
  auto start = Clock::now();
  old.session.markIngestAttached();
  EXPECT_TRUE(old.session.ingest(0, {speech.data(), 1}));
  EXPECT_EQ(old.events().size(), 5u);
  EXPECT_GE(Clock::now() - start, 90ms);
}

}  // namespace
}  // namespace pelora::models
