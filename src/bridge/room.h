#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/context.h"
#include "http/routes.h"

namespace pelora {

// The requests that a part of the daemon answers and the loops that it runs. The part is a plain object that hands this
// out by its function `Room room()`, and must outlive it.
struct Room {
  struct Loop {
    std::string name;
    std::function<void(const Context&)> work;  // until the context ends
  };
  std::vector<http::Route> routes;
  std::vector<Loop> loops;
  std::function<void()> beforeEach = {};  // runs before each request to any room, on its thread; may be empty

  void answer(std::string_view method, std::string path, http::Handler handler, http::Askers askers = {}) {
    routes.push_back({std::string(method), std::move(path), std::move(handler), askers});
  }
  void run(std::string name, std::function<void(const Context&)> work) {
    loops.push_back({std::move(name), std::move(work)});
  }
};

}  // namespace pelora
