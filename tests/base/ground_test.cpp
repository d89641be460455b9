#include <gtest/gtest.h>
#include <sodium.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "base/files.h"
#include "base/json.h"
#include "base/process.h"
#include "base/secrets.h"
#include "base/text.h"
#include "base/times.h"
#include "fakes/folder.h"

namespace pelora {
namespace {

TEST(Text, HandlesBrokenAndForeignText) {
  EXPECT_EQ(text::trim("\u00a0 a b\u3000\n"), "a b");
  EXPECT_EQ(text::trim(" \xE2\x80"), "\xE2\x80");
  EXPECT_EQ(text::quote("a\"\n\xff\u200b\u00e9\x01"), "\"a\\\"\\n\\xff\\u200bé\\x01\"");
  EXPECT_EQ(text::cutBytes("aé😀", 6), "aé");
  EXPECT_EQ(text::cutCharacters("aé😀b", 3), "aé😀");
  EXPECT_EQ(text::repair("a\xC0\x80z\xED\xA0\x80"), "a\uFFFD\uFFFDz\uFFFD\uFFFD\uFFFD");
  EXPECT_EQ(text::toNumber<int>("12x"), std::nullopt);
}

TEST(Times, ReadsAndWritesRFC3339) {
  const std::pair<const char*, const char*> cases[] = {
      {"2026-03-04T05:06:07Z", "2026-03-04T05:06:07Z"},
      {"2026-03-04T05:06:07.1200+02:30", "2026-03-04T02:36:07.12Z"},
      {"1969-12-31T23:59:59.5-00:00", "1969-12-31T23:59:59.5Z"},
      {"1066-10-14T09:00:00.000000001Z", "1066-10-14T09:00:00.000000001Z"},
      {"9999-12-31T23:59:59.999999999Z", "9999-12-31T23:59:59.999999999Z"},
      {"0001-01-01T00:00:00Z", "0001-01-01T00:00:00Z"},
  };
  for (auto [text, expected] : cases) {
    auto time = Time::parse(text);
    ASSERT_TRUE(time) << text;
    EXPECT_EQ(time->text(), expected);
  }
  for (auto text : {"", "2026-02-30T00:00:00Z", "2026-03-04", "2026-03-04T05:06:07", "2026-03-04T05:06:07.Z",
                    "2026-03-04T05:06:07Zx", "0001-01-01T00:00:00+01:00", "0000-12-31T00:00:00Z"}) {
    EXPECT_FALSE(Time::parse(text)) << text;
  }
}

struct Trip {
  Time left, back, next;

  void members(auto&& json) {
    json("leftAt", left);
    json("backAt", back);
    json("nextAt", next, json::OmitEmpty);
  }
};

TEST(Times, ARecordKeepsThemWhole) {
  const std::string text = R"({"leftAt":"1600-02-29T00:00:00.123456789Z","backAt":"0001-01-01T00:00:00Z"})";
  auto trip = json::decode<Trip>(text);
  ASSERT_TRUE(trip) << trip.error().text();
  EXPECT_TRUE(trip->left);
  EXPECT_FALSE(trip->back);
  EXPECT_EQ(json::encode(*trip), text);
  EXPECT_FALSE(json::decode<Trip>(R"({"leftAt":"yesterday"})"));
}

TEST(Times, CountNanosecondsAndStopAtTheEndsOfTheCalendar) {
  const auto time = *Time::parse("2026-03-04T05:06:07.000000001+02:00");
  EXPECT_EQ(time.nanoseconds(), 1'772'593'567'000'000'001);
  EXPECT_EQ(time.wholeSecond(), Time::at(1'772'593'567));
  EXPECT_EQ((time - 1ns).text(), "2026-03-04T03:06:07Z");
  EXPECT_EQ(time + 1h - time, 1h);
  EXPECT_EQ(Time() - 1s, Time());
  EXPECT_EQ(time - Time(), std::chrono::nanoseconds::max());
}

TEST(Files, ReplaceKeepsTheOldContentWhenItFails) {
  fakes::Folder folder;
  auto file = folder.path() / "config.json", link = folder.path() / "link.json";
  ASSERT_TRUE(files::create(file, "one"));
  fs::create_symlink(file, link);
  ASSERT_TRUE(files::replace(link, "two"));
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(*files::read(file), "two");
  struct stat status {};
  ::stat(file.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  EXPECT_TRUE(files::create(file, "three").error().is(errors::exists));
  EXPECT_FALSE(files::replace(folder.path() / "missing" / "file", "x"));
  EXPECT_TRUE(files::read(file, 2).error().is(errors::tooLarge));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()), 2);
}

TEST(Process, RunsWithInputFolderAndEnvironment) {
  fakes::Folder folder;
  auto environment = Environment::ofThisProcess();
  environment.set("GREETING", "hello");
  auto finished =
      run(Context(), {"sh", {"-c", "cat; pwd; echo $GREETING >&2; exit 3"}, folder.path(), environment}, "in");
  ASSERT_TRUE(finished) << finished.error().text();
  EXPECT_EQ(finished->output, "in" + folder.path().string() + "\n");
  EXPECT_EQ(finished->errorOutput, "hello\n");
  EXPECT_EQ(finished->status.text(), "exit status 3");
  EXPECT_TRUE(run(Context(), {"no-such-program", {}, {}, {}}).error().is(errors::notFound));
}

TEST(Process, InheritsNoDescriptor) {
  int leaking[2];
  ASSERT_EQ(::pipe(leaking), 0);
  auto finished = run(Context(), {"ls", {"/proc/self/fd"}, {}, {}});
  ASSERT_TRUE(finished) << finished.error().text();
  EXPECT_EQ(finished->output, "0\n1\n2\n3\n");  // 3: the listing itself
  ::close(leaking[0]);
  ::close(leaking[1]);
}

TEST(Process, EndsWithItsContextAndTakesItsChildrenAlong) {
  fakes::Folder folder;
  auto file = (folder.path() / "pid").string();
  Context context;
  std::thread stopper([&] {
    while (!fs::exists(file)) std::this_thread::yield();
    context.cancel(Error("stopped"));
  });
  auto finished = run(
      context,
      {"sh", {"-c", "sleep 1000 & echo $! > '" + file + ".new'; mv '" + file + ".new' '" + file + "'; wait"}, {}, {}});
  stopper.join();
  ASSERT_FALSE(finished);
  EXPECT_EQ(finished.error().text(), "stopped");
  auto pid = *text::toNumber<int>(text::trim(*files::read(file)));
  auto isGone = [&] {  // or only waits for somebody to take note of its end
    auto status = files::read("/proc/" + std::to_string(pid) + "/stat");
    return !status || status->find(") Z ") != status->npos;
  };
  for (int i = 0; i < 1000 && !isGone(); ++i) std::this_thread::sleep_for(1ms);
  EXPECT_TRUE(isGone());
}

TEST(Process, TellsTheEndThoughItsPipeIsStillHeld) {
  std::vector<std::string> lines;
  auto child =
      Child::start({"sh", {"-c", "printf 'one\\r\\ntwo'; sleep 1000 & kill -9 $$"}, {}, {}},
                   {.output = byLine([&](std::string_view line) { lines.emplace_back(line); }), .errorOutput = {}});
  ASSERT_TRUE(child);
  auto status = (*child)->wait(Context().within(30s));
  ASSERT_TRUE(status);
  EXPECT_EQ(status->text(), "signal: killed");
  (*child)->signalGroup(9);
  (*child)->drain(Context().within(30s));
  EXPECT_EQ(lines, (std::vector<std::string>{"one", "two"}));
}

TEST(Secrets, TheSealingKeyOpensWhatOthersSealed) {
  fakes::Folder folder;
  auto file = folder.path() / "device.key";
  auto key = SealingKey::loadOrCreate(file);
  ASSERT_TRUE(key);
  auto publicKey = *fromBase64(key->publicBase64());
  std::string sealed(6 + crypto_box_SEALBYTES, '\0');
  ::crypto_box_seal(reinterpret_cast<unsigned char*>(sealed.data()), reinterpret_cast<const unsigned char*>("secret"),
                    6, reinterpret_cast<const unsigned char*>(publicKey.data()));
  EXPECT_EQ(*SealingKey::loadOrCreate(file)->open(toBase64(sealed)), "secret");
  sealed.back() ^= 1;
  EXPECT_EQ(key->open(toBase64(sealed)).error().text(), "sealedbox: open failed (wrong key or corrupt ciphertext)");
  EXPECT_EQ(key->open("?").error().text(), "sealedbox: decode sealed value: illegal base64 data");
  ASSERT_TRUE(files::replace(file, "short"));
  EXPECT_FALSE(SealingKey::loadOrCreate(file));
  EXPECT_EQ(*files::read(file), "short");
}

}  // namespace
}  // namespace pelora
