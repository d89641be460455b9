/*
 * Collects what a handler answers in plain members for a test to read; the first status counts,
 * and a write without one makes it 200.
 */
#pragma once

#include <string>

#include "http/message.h"

namespace pelora::fakes {

// Keeps an answer in memory.
class Recorder : public http::ResponseWriter {
 public:
  int status = 0;
  std::string body;

  http::Headers& headers() override { return headers_; }
  void start(int code) override {
    if (status == 0) status = code;
  }
  Result<> write(std::string_view bytes) override {
    start(200);
    body += bytes;
    return {};
  }

 private:
  http::Headers headers_;
};

}  // namespace pelora::fakes
