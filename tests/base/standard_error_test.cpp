/*
 * Shows that those who write to standard error don't hang when nobody reads it. A pipe and then a
 * socket take its place, four threads write more than either holds, and after reading the test
 * expects a note about the lost lines before the next one.
 */
#include "base/standard_error.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "base/files.h"

namespace pelora {
namespace {

// Without O_NONBLOCK the last read would wait for more, since the writing end is still open.
std::string readAll(int descriptor) {
  std::string all, piece(1 << 20, 0);
  ::fcntl(descriptor, F_SETFL, O_NONBLOCK);
  for (ssize_t size; (size = ::read(descriptor, piece.data(), piece.size())) > 0;) {
    all.append(piece, 0, std::size_t(size));
  }
  return all;
}

TEST(StandardError, HoldsUpNobodyWhenItIsNotRead) {
  const std::pair<const char*, std::function<int(int*)>> kinds[] = {
      {"pipe", [](int* ends) { return ::pipe(ends); }},
      {"socket", [](int* ends) { return ::socketpair(AF_UNIX, SOCK_STREAM, 0, ends); }},
  };
  Descriptor usual(::dup(STDERR_FILENO));
  for (const auto& [kind, connect] : kinds) {
    int ends[2];
    ASSERT_EQ(connect(ends), 0);
    Descriptor reader(ends[0]), writer(ends[1]);
    ::dup2(writer.number(), STDERR_FILENO);
    // 4 threads times 100 lines of 10,000 bytes make 4 MB.
    const std::string longLine(10'000, 'x');
    auto start = Clock::now();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        for (int line = 0; line < 100; ++line) writeToStandardError(longLine);
      });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_LT(Clock::now() - start, 30s) << kind;
    // Makes room, so that the next line gets through.
    readAll(reader.number());
    writeToStandardError("heard again");
    ::dup2(usual.number(), STDERR_FILENO);
    auto last = readAll(reader.number());
    EXPECT_TRUE(last.ends_with(" lines are missing here)\nheard again\n")) << kind << ": " << last;
  }
}

}  // namespace
}  // namespace pelora
