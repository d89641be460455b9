#pragma once

#include <string>

#include "http/message.h"

namespace pelora::http {

// Keeps an answer in memory: for calls within the program and for tests.
class Recorder : public ResponseWriter {
 public:
  int status = 0;
  std::string body;

  Headers& headers() override { return headers_; }
  void start(int code) override {
    if (status == 0) status = code;
  }
  Result<> write(std::string_view bytes) override {
    start(200);
    body += bytes;
    return {};
  }
  bool canFlush() const override { return true; }

 private:
  Headers headers_;
};

}  // namespace pelora::http
