/*
 * Checks how requests to the cloud service report what went wrong. A fake cloud answers at /x as
 * each case tells it, and the test compares the error's text and kind, which callers can act on. A
 * second test watches the log for the note that the local clock differs from the service's.
 */
#include "bridge/cloud.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/cloud.h"
#include "http/replies.h"

namespace pelora {
namespace {

TEST(RemoteHostRequest, TellsWhatToDoAboutARefusal) {
  fakes::Cloud cloud;
  const CloudSession session{{cloud.apiBase(), 3, 7}, fakes::Cloud::usualToken};
  struct Case {
    int status;
    std::string body, text;
    const ErrorKind& kind;
  };
  // The first case skips the empty detail and the blank error, takes the message and joins its
  // words with single blanks. A text of 300 characters is cut to 240, and a web page is not
  // quoted. Even status 200 is a failure if a page comes with it.
  const Case cases[] = {
      {400, R"({"detail":"","error":" ","message":"not  this\n way "})", "HTTP 400: not this way", errors::other},
      {403, "no", "HTTP 403", errors::denied},
      {404, "<html>", "HTTP 404", errors::pageMissing},
      {409, R"({"error":")" + std::string(300, 'x') + "\"}", "HTTP 409: " + std::string(240, 'x'), errors::other},
      {429, "", "HTTP 429", errors::unavailable},
      {502, "<html>", "HTTP 502", errors::unavailable},
      {200, "<html>", "HTTP 200: a web page instead of an answer", errors::unavailable},
  };
  for (const auto& [status, body, text, kind] : cases) {
    cloud.replace("/x", fakes::answers(status, body));
    auto reply = remoteHostRequest(Context(), session, "POST", "/x", "{}");
    ASSERT_FALSE(reply) << status;
    EXPECT_EQ(reply.error().text(), text);
    EXPECT_TRUE(reply.error().is(kind)) << status;
  }

  cloud.replace("/x", fakes::hangs());
  EXPECT_TRUE(remoteHostRequest(Context().within(20ms), session, "GET", "/x").error().is(errors::timedOut));
  cloud.replace("/x", fakes::answers(204, ""));
  EXPECT_TRUE(remoteHostRequest(Context(), session, "GET", "/x"));
  // No body was sent, so no type is announced.
  EXPECT_FALSE(cloud.calls("/x").back().headers.has("Content-Type"));
}

TEST(RemoteHostRequest, TellsTheLogOnceThatTheClockIsWrong) {
  fakes::Cloud cloud;
  // Dates the reply in the past, so that the local clock seems to be ahead by that much.
  auto ask = [&](Duration behind) {
    cloud.replace("/x", [=](auto&, auto& reply) {
      reply.headers().set("Date", http::dateText(Time::now() - behind));
      http::writeJSONText(reply, 200, "{}");
    });
    (void)remoteHostRequest(Context(), {{cloud.apiBase(), 3, 7}, fakes::Cloud::usualToken}, "GET", "/x");
  };
  testing::internal::CaptureStderr();
  // The first reply is in time, the second is 10 minutes off and gets the line, and the third is
  // off again but adds none.
  for (auto behind : {0min, 10min, 11min, 0min}) ask(behind);
  auto said = testing::internal::GetCapturedStderr();
  EXPECT_THAT(said, testing::HasSubstr("clock is minutes ahead of the service's"));
  EXPECT_EQ(std::ranges::count(said, '\n'), 1);
}

}  // namespace
}  // namespace pelora
