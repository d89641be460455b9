#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fakes/cloud.h"

namespace pelora::fakes {

struct CloudSkill {
  std::uint64_t id = 0;
  std::string key, name, description, body;
  std::string activation = "on_demand";
  std::int64_t version = 1;
  std::string contentHash = "h";
  bool deleted = false;
  int status = 200;  // when it is asked for
  std::string category = {};
};

// The skills that a cloud has for its users, and the stream on which it tells of changes.
class CloudSkills {
 public:
  explicit CloudSkills(Cloud& cloud);

  // Everybody who listens learns that there is something new.
  void set(std::vector<CloudSkill> skills, const std::string& token = Cloud::usualToken);

 private:
  struct State;
  const std::shared_ptr<State> state_;  // streams may outlive this
};

}  // namespace pelora::fakes
