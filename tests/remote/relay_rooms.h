/*
 * Builds the launcher, gateway, store and runs that a relay is handed, each declared before
 * whatever takes it, because members are constructed in that order and destroyed in the reverse
 * one.
 */
#pragma once

#include "agents/turns/program_driver.h"
#include "models/models.h"
#include "remote/host/relay.h"
#include "remote/paired_machine.h"
#include "runtime/protocol/adapter_registry.h"
#include "wiki/schema.h"

namespace pelora::remote {

// A paired machine with the relay and all that it stands on. Its agents are programs.
class RelayRooms : public PairedMachine {
 protected:
  RelayRooms() : PairedMachine({wiki::schema(), runtime::schema()}) { adapters.complete(); }
  // This body runs before any member is destroyed, so the bridge's tasks are told to stop while
  // the objects declared below still exist.
  ~RelayRooms() { bridge.tasks().stop(); }

  agents::Launcher launcher{bridge, {.patience = 30s}};
  agents::CodexModels codexModels{launcher};
  runtime::AdapterRegistry adapters;
  models::Models models{bridge};
  chat::BuilderTools builder{bridge};
  agents::Broker broker{bridge};
  chat::Answers answers{bridge};
  agents::ModelGateway gateway{bridge};
  agents::ProgramDriver programDriver{launcher, gateway};
  runtime::Store store{bridge, fakes::need(runtime::loadOrCreateKey(*bridge.config()))};
  agents::Runs runs{bridge, launcher, broker, answers, store, {&programDriver}};
  Relay relay{host, launcher, gateway, runs, adapters, codexModels, models, builder, {.heartbeat = 20ms, .claim = 5ms}};
};

}  // namespace pelora::remote
