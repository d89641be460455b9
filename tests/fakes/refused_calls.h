#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

namespace pelora::fakes {

// A system call that fails, as it does on disks that are full or lack something.
struct Refused {
  std::uint32_t call;
  int error;
  std::uint32_t argument = 0, flags = 0;  // only when this argument has one of these flags
};

// Does the work on a thread of its own, for which alone the calls fail. Tests only what that thread calls.
inline void withRefused(const std::vector<Refused>& refused, const std::function<void()>& work) {
  std::vector<sock_filter> filter;
  auto load = [&](std::size_t offset) { filter.push_back(BPF_STMT(BPF_LD | BPF_W | BPF_ABS, std::uint32_t(offset))); };
  for (const auto& one : refused) {
    load(offsetof(seccomp_data, nr));
    filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, one.call, 0, std::uint8_t(one.flags ? 3 : 1)));
    if (one.flags) {
      load(offsetof(seccomp_data, args) + one.argument * sizeof(std::uint64_t));
      filter.push_back(BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, one.flags, 0, 1));
    }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | std::uint32_t(one.error)));
  }
  filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
  std::thread([&] {
    sock_fprog program{static_cast<unsigned short>(filter.size()), filter.data()};
    ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    if (::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0) std::abort();
    work();
  }).join();
}

}  // namespace pelora::fakes
