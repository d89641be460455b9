#pragma once

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>

// For one source of a test program: takes the place of the system's function, also for the libraries.

namespace pelora::fakes {

// As if the system had no thread left.
inline std::atomic<bool> outOfThreads = false;

}  // namespace pelora::fakes

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
  static const auto create = reinterpret_cast<decltype(&pthread_create)>(::dlsym(RTLD_NEXT, "pthread_create"));
  return pelora::fakes::outOfThreads ? EAGAIN : create(thread, attributes, run, argument);
}
