#pragma once

#include <gmock/gmock.h>

#include "fakes/machine.h"

namespace pelora::agents {

// A `docker` for a machine, with one container: its commands run on the machine itself. What the file
// "trouble" in the user's home says happens before each command.
class FakeEngine {
 public:
  explicit FakeEngine(const fakes::Machine& machine)
      : temporary_("TMPDIR", machine.home()), calls_(machine.home() / "engine-calls") {
    machine.program("path/podman", "exit 1");  // the machine may have a real one
    machine.program("path/docker", R"sh(
echo "$*" >> "$HOME/engine-calls"
[ ! -e "$HOME/trouble" ] || . "$HOME/trouble"
case "$1" in
  version | info) echo "Docker version 27.3.1, build 1" ;;
  ps)
    case "$4" in name=*) wanted="--name ${4#name=}" ;; *) wanted=${4#label=} ;; esac
    case "$(cat "$HOME/labels")" in *" $wanted "*) echo b0c5 ;; esac ;;
  run) echo "$* " > "$HOME/labels" ;;
  rm) rm -f "$HOME/labels" ;;
  exec)
    shift
    while [ "${1#-}" != "$1" ]; do
      [ "$1" != -w ] || cd "$2"
      [ "$1" = -i ] || shift
      shift
    done
    shift
    exec "$@" ;;
esac)sh");
  }

  std::string calls() const { return files::read(calls_).value_or(""); }  // a line for each

 private:
  const fakes::Variable temporary_;
  const fs::path calls_;
};

}  // namespace pelora::agents
