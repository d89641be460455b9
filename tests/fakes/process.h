#pragma once

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <stdexcept>
#include <string>

namespace pelora::fakes {

// Another process, and the line that it begins with. It may only be made while this one has a single thread.
class Process {
 public:
  explicit Process(const std::function<void(int output)>& work) {
    int output[2];
    if (::pipe(output) != 0) throw std::runtime_error("no pipe");
    pid_ = ::fork();
    if (pid_ == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);
      work(output[1]);
      while (true) ::pause();
    }
    ::close(output[1]);
    for (char byte; ::read(output[0], &byte, 1) == 1 && byte != '\n';) line += byte;
    ::close(output[0]);
  }
  ~Process() {
    kill();
    ::waitpid(pid_, nullptr, 0);
  }
  void kill() const { ::kill(pid_, SIGKILL); }

  std::string line;

 private:
  pid_t pid_;
};

}  // namespace pelora::fakes
