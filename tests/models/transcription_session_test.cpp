/*
 * Drives a TranscriptionSession without a server. The test feeds sound and marks its end, while
 * run works in a second thread and hands WAV pieces to a function that stands for the model. What
 * the session tells is kept as a list of events, which the tests compare as text. Most of them
 * hold the model back with an Event until the sound is in place, since the order of the events
 * depends on what is waiting when the model is free.
 */
#include "models/transcription_session.h"

#include <gmock/gmock.h>

#include <future>

#include "fakes/patience.h"

using testing::ElementsAre;

namespace pelora::models {
namespace {

// Loud and without a pause, so it is cut at 8000 ms and can go to the model at once.
const Samples speech(8 * 16'000, 3000);  // an utterance of the longest kind

using Heard = std::vector<TranscriptSegment>;
// 99 seconds is longer than the pieces it answers, so the times told show that a segment is cut
// off at the end of its piece.
Heard all(std::string text) { return {{0, 99, std::move(text)}}; }

// A session that runs, and ends with the test.
class Running {
 public:
  // The thread uses context and session as soon as it starts, so run_ must stay the last member.
  explicit Running(TranscriptionSession::Transcribe transcribe, TranscriptionSession::Limits limits = {})
      : session({"mic", "system"}, limits),
        run_(std::async(std::launch::async, [this, transcribe] { session.run(context, transcribe); })) {}
  // Next run_ is destroyed, and a future from std::async waits there until run has returned. The
  // cancel keeps that wait short.
  ~Running() { context.cancel(); }

  // All events, once the session is done. Each as its JSON without quotes.
  std::vector<std::string> events() {
    run_.wait();
    std::vector<std::string> events;
    // Events are read by index and stay in the session, so reading from 0 also finds those told
    // long ago. The read behind the last one gives nothing and ends the loop.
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
  // Replies are taken from the back: first " Hello. ", then an empty text that makes no segment,
  // then a failure, because the list is empty by then.
  Running running([&, replies = std::vector<std::string>{"", "", " Hello. "}](auto& context, auto wav) mutable {
    (void)allThere.await(context);
    // The header of a WAV file alone takes 44 bytes.
    EXPECT_GE(wav.size(), 44u);
    auto reply = replies.back();
    replies.pop_back();
    return replies.empty() ? Result<Heard>(fail("broken")) : all(reply);
  });
  auto& session = running.session;
  session.markIngestAttached();
  EXPECT_TRUE(session.ingest(1, speech));
  // Index 2 is the third event, which tells that the first piece is with the model. Waiting for it
  // keeps the sound below out of that piece.
  EXPECT_TRUE(session.event(running.context, 2)) << "it has begun with this";
  EXPECT_TRUE(session.ingest(1, speech));
  // One sample is less than a millisecond, so its times are 0 to 0, yet it is transcribed. It
  // begins earlier than the second piece of channel 1 and so goes before it.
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
                  "{Type:status,StartMs:0,EndMs:0,State:transcribing,WaitingMs:8000}",
                  "{Type:segment,Channel:system,StartMs:0,EndMs:8000,Text:Hello.}",
                  "{Type:status,Channel:mic,StartMs:0,EndMs:0,State:transcribing,WaitingMs:8000}",
                  "{Type:status,Channel:system,StartMs:8000,EndMs:16000,State:transcribing}",
                  "{Type:status,Channel:system,StartMs:8000,EndMs:16000,State:segment-error}",
                  "{Type:status,StartMs:0,EndMs:0,State:ready}", "{Type:done,StartMs:0,EndMs:0}"));
  EXPECT_TRUE(session.isDone());
}

TEST(TranscriptionSession, GivesASlowModelLongPiecesAndTellsWhatIsSaidInItsOrder) {
  Event allThere;
  // Written by the thread of run, and read after events has waited for that thread.
  std::vector<std::size_t> seconds;  // of the pieces
  Running running([&](auto& context, auto wav) -> Result<Heard> {
    (void)allThere.await(context);
    // A second is 32,000 bytes, and the division drops the header.
    seconds.push_back(wav.size() / 32'000);
    if (seconds.back() < 28) return all("Yes.");
    // The times are seconds from the start of the piece. The last one ends at 30, beyond the 28 of
    // the piece, and is told as ending with it.
    return Heard{{0, 8, " Shall we?"}, {12, 20, "It rains."}, {20, 30, "And it's late."}};
  });
  auto& session = running.session;
  auto feed = [&](std::size_t channel, std::initializer_list<int> lengths) {
    for (int length : lengths) {
      // A negative length stands for that many seconds of silence.
      EXPECT_TRUE(session.ingest(channel, length > 0 ? speech : Samples(std::size_t(-length) * 16'000)));
    }
  };
  feed(0, {8});
  EXPECT_TRUE(session.event(running.context, 2)) << "it has begun with this";
  // Channel 0 now speaks from 12 to 20 and from 24 to 48 seconds. The model gets 12 to 40 as one
  // piece of 28, gap included, and the last 8 by themselves. Channel 1 speaks from 26 on, so what
  // channel 0 says from 32 on is held back until channel 1 has been transcribed.
  feed(0, {-4, 8, -4, 8, 8, 8});
  feed(1, {-26, 8});
  session.endIngest();
  allThere.set();
  std::vector<std::string> told;
  for (const auto& event : running.events()) {
    // Skips the 14 characters of "{Type:segment,".
    if (event.find("Text") != event.npos) told.push_back(event.substr(14));
  }
  EXPECT_THAT(seconds, ElementsAre(8, 28, 8, 8));
  EXPECT_THAT(told, ElementsAre("Channel:mic,StartMs:0,EndMs:8000,Text:Yes.}",
                                "Channel:mic,StartMs:12000,EndMs:20000,Text:Shall we?}",
                                "Channel:mic,StartMs:24000,EndMs:32000,Text:It rains.}",
                                "Channel:system,StartMs:26000,EndMs:34000,Text:Yes.}",
                                "Channel:mic,StartMs:32000,EndMs:40000,Text:And it's late.}",
                                "Channel:mic,StartMs:40000,EndMs:48000,Text:Yes.}"));
}

TEST(TranscriptionSession, DropsTheOldestSoundWhenItFallsFarBehind) {
  Event begun;
  Running running(
      [&](auto& context, auto) -> Result<Heard> {
        // From here on the first piece is with the model and no longer counts as waiting.
        begun.set();
        (void)Context().awaitEnd(context);
        return fail(context.cause());
      },
      {.backlog = 24'000});
  auto& session = running.session;
  EXPECT_TRUE(session.ingest(0, speech));
  EXPECT_TRUE(begun.await(running.context));
  EXPECT_TRUE(session.ingest(0, speech));
  // With the 8 seconds of channel 0 this makes 32 waiting, 8 more than the backlog allows. The
  // oldest piece, channel 1 from 0 to 8, is dropped.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(session.ingest(1, speech));
  // Ends the piece at the model with an error, and the three that still wait are told as overrun.
  running.context.cancel();
  EXPECT_THAT(running.events(),
              ElementsAre(testing::_, testing::_, "{Type:status,Channel:mic,StartMs:0,EndMs:8000,State:transcribing}",
                          "{Type:status,Channel:system,StartMs:0,EndMs:8000,State:overrun}",
                          "{Type:status,Channel:mic,StartMs:0,EndMs:8000,State:segment-error}",
                          "{Type:status,StartMs:0,EndMs:0,State:transcribing,WaitingMs:24000}",
                          "{Type:status,Channel:mic,StartMs:8000,EndMs:16000,State:overrun}",
                          "{Type:status,Channel:system,StartMs:8000,EndMs:16000,State:overrun}",
                          "{Type:status,Channel:system,StartMs:16000,EndMs:24000,State:overrun}",
                          "{Type:done,StartMs:0,EndMs:0}"))
      << "what is cut short doesn't pass for all";
}

TEST(TranscriptionSession, NeedNotFinishWhenItsPageHasLeft) {
  Event begun, goOn;
  // Counted in the thread of run and read in that of the test.
  std::atomic<int> heard = 0;
  Running running([&](auto& context, auto) {
    ++heard;
    begun.set();
    (void)goOn.await(context);
    return Heard();
  });
  auto& session = running.session;
  // Counts as a reader for as long as it is held.
  auto page = session.follow();
  session.markIngestAttached();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(session.ingest(0, speech));
  EXPECT_TRUE(begun.await(running.context));
  session.endIngest();
  EXPECT_FALSE(session.isAbandoned(0s)) << "somebody reads";
  page.reset();
  EXPECT_TRUE(session.isAbandoned(0s));
  // This comes before goOn, or the model could be handed the second utterance first.
  session.giveUp();
  goOn.set();
  // Called for its wait: once run has returned, heard can't grow any more.
  running.events();
  EXPECT_EQ(heard, 1);
}

TEST(TranscriptionSession, EndsWhenNobodyNeedsIt) {
  auto deaf = [](auto&, auto) { return Heard(); };
  EXPECT_EQ(Running(deaf, {.silence = 10ms}).events().size(), 2u) << "no source came";

  Running old(deaf, {.silence = 50ms, .age = 100ms});
  auto start = Clock::now();
  // With a source attached, 50 ms of silence no longer end the session, and its age does.
  old.session.markIngestAttached();
  EXPECT_TRUE(old.session.ingest(0, {speech.data(), 1}));
  EXPECT_EQ(old.events().size(), 5u);
  // The clock starts a little after the session, so slightly less than 100 ms may be measured.
  EXPECT_GE(Clock::now() - start, 90ms);
}

}  // namespace
}  // namespace pelora::models
