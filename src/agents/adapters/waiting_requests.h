#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "runtime/protocol/runtime_event.h"

namespace pelora::agents {

enum class Interaction { approval, question };

// What an agent has asked the user in one turn, by the ids of the events, with what its answer needs. It belongs to the
// turn and goes with it, as agents choose ids that other turns have, too. Any thread may call.
template <class Request>
class WaitingRequests {
 public:
  // Nothing waits any more when the turn is over. `notPending` tells whoever answers it all the same.
  WaitingRequests(const Event& over, std::string notPending) : over_(over), notPending_(std::move(notPending)) {}

  // When one of that id waits already, it stays, and its kind is returned.
  std::optional<Interaction> add(const std::string& id, Interaction kind, Request request) {
    std::lock_guard lock(mutex_);
    auto [place, added] = requests_.try_emplace(id, kind, std::move(request));
    if (added) return {};
    return place->second.first;
  }

  // The same under another id where `id` is taken: with `distinction` behind it. Returns the id.
  std::string addApart(std::string id, std::string_view distinction, Interaction kind, const Request& request) {
    while (add(id, kind, request)) id.append("-").append(distinction);
    return id;
  }

  // For the one who answers it.
  Result<Request> take(const std::string& id, Interaction kind) {
    std::lock_guard lock(mutex_);
    auto found = requests_.find(id);
    if (over_.isSet() || found == requests_.end() || found->second.first != kind) return fail("{}", notPending_);
    return std::move(requests_.extract(found).mapped().second);
  }

  // The same for an answer that may not reach the agent: when `answer` fails, it can be given again.
  template <class Answer>
  Result<Request> resolve(const std::string& id, Interaction kind, Answer answer) {
    auto request = TRY(take(id, kind));
    Result<> answered = answer(std::as_const(request));
    if (answered) return request;
    add(id, kind, std::move(request));
    return fail(answered.error());
  }

  bool empty() const {
    std::lock_guard lock(mutex_);
    return requests_.empty();
  }

  // For the turn's end.
  std::vector<Request> takeAll() {
    std::lock_guard lock(mutex_);
    std::vector<Request> all;
    for (auto& [id, waiting] : std::exchange(requests_, {})) all.push_back(std::move(waiting.second));
    return all;
  }

 private:
  const Event over_;
  const std::string notPending_;
  mutable std::mutex mutex_;
  std::map<std::string, std::pair<Interaction, Request>> requests_;
};

}  // namespace pelora::agents
