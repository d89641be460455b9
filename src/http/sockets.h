#pragma once

#include <cstdint>
#include <string>

#include "base/context.h"
#include "base/files.h"

// Both ends of a TCP connection, for what is no HTTP exchange. `address` is one of IPv4 or IPv6, or
// "localhost": no name is looked up, which could take long.
namespace pelora::http {

// Connects to whoever listens there; a program on this machine answers or refuses at once.
Result<Descriptor> connectTo(const Context& context, const std::string& address, std::uint16_t port);

// Listens there; port 0 takes a free one. Its accept() doesn't wait.
Result<Descriptor> openPort(const std::string& address, std::uint16_t port);

std::uint16_t portOf(const Descriptor& listener);

// A free port of this machine for a server that is about to start and can't choose one itself. None that
// a connection might take before.
Result<std::uint16_t> portForServer();

}  // namespace pelora::http
