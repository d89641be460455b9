/*
 * Makes the run records that tests hand to agents, for the repository and account of its checkout:
 * order() gives each run a branch named after its ID, and turn() makes a conversation's turn of
 * such a run.
 */
#pragma once

#include "agents/checkout.h"
#include "agents/run_record.h"

namespace pelora::agents {

// A user who has agents work on a repository.
struct Workplace : Checkout {
  RunRecord order(const std::string& id) const {
    return {.id = id,
            .workspace = repository,
            .task = "Add",
            .baseBranch = "main",
            .branch = "work-" + id,
            .account = bridge.account()};
  }
  RunRecord turn(const std::string& id, std::string_view place) const {
    auto run = order(id);
    run.branch = "thread";
    // The place must be the name of a ThreadPlace, or there is no value to take.
    run.location = withName<ThreadPlace>(place).value();
    run.conversationID = 42;
    return run;
  }
};

}  // namespace pelora::agents
