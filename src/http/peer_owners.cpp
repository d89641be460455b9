#include "http/peer_owners.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>

#include <cstring>

#include "http/sockets.h"

namespace pelora::http {

namespace {

struct Question {
  nlmsghdr head{};
  inet_diag_req_v2 socket{};
};

struct Answer {
  nlmsghdr head;
  union {
    inet_diag_msg socket;
    nlmsgerr failure;
  };
  char more[512];  // attributes that nobody has asked for
};

using AddressOf = int (*)(int socket, sockaddr* address, socklen_t* size);

sockaddr_storage addressOf(const Descriptor& socket, AddressOf which) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  which(socket.number(), reinterpret_cast<sockaddr*>(&address), &size);
  return address;
}

void put(const sockaddr_storage& from, __be32 (&address)[4], __be16& port) {
  auto& four = reinterpret_cast<const sockaddr_in&>(from);
  auto& six = reinterpret_cast<const sockaddr_in6&>(from);
  port = four.sin_port;  // at the same place in both
  if (from.ss_family == AF_INET) std::memcpy(address, &four.sin_addr, sizeof four.sin_addr);
  if (from.ss_family == AF_INET6) std::memcpy(address, &six.sin6_addr, sizeof six.sin6_addr);
}

sockaddr_storage loopback(std::uint16_t port) {
  sockaddr_storage address{};
  address.ss_family = AF_INET;
  auto& four = reinterpret_cast<sockaddr_in&>(address);
  four.sin_port = htons(port);
  four.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

}  // namespace

bool isOurs(uid_t owner) { return owner == ::geteuid() || owner == 0; }

// A system may know the question and still have no answer, so it is asked about a connection of our own.
Result<PeerOwners> PeerOwners::open() {
  PeerOwners owners(Descriptor(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_SOCK_DIAG)));
  if (!owners.system_) return fail(Error::ofSystem(errno));
  auto listener = TRY(openPort("127.0.0.1", 0));
  auto own = TRY(connectTo(Context().within(1s), "127.0.0.1", portOf(listener)));
  auto owner = TRY(owners.ask(addressOf(own, ::getsockname), addressOf(own, ::getpeername)));
  if (owner != ::geteuid()) return fail("an own connection is said to be of user {}", owner);
  return owners;
}

Result<uid_t> PeerOwners::ownerOf(const Descriptor& connection) {
  return ask(addressOf(connection, ::getpeername), addressOf(connection, ::getsockname));
}

Result<uid_t> PeerOwners::ownerOfListener(std::uint16_t port) { return ask(loopback(port), {}, true); }

// Who has the socket that is bound to `end` and connected to `otherEnd`, or listens.
Result<uid_t> PeerOwners::ask(const sockaddr_storage& end, const sockaddr_storage& otherEnd, bool listens) {
  Question question;
  question.head.nlmsg_len = sizeof question;
  question.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  question.head.nlmsg_flags = NLM_F_REQUEST;
  question.head.nlmsg_seq = ++questions_;
  question.socket.sdiag_family = std::uint8_t(end.ss_family);
  question.socket.sdiag_protocol = IPPROTO_TCP;
  question.socket.idiag_states = ~0u;
  auto& id = question.socket.id;
  put(end, id.idiag_src, id.idiag_sport);
  put(otherEnd, id.idiag_dst, id.idiag_dport);
  id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  if (::send(system_.number(), &question, sizeof question, 0) < 0) return fail(Error::ofSystem(errno));

  Answer answer{};
  do {  // the system has answered before send() returns; what it says to an earlier question may still lie there
    if (::recv(system_.number(), &answer, sizeof answer, 0) < 0) return fail(Error::ofSystem(errno));
  } while (answer.head.nlmsg_seq != questions_);
  if (answer.head.nlmsg_type == NLMSG_ERROR) return fail(Error::ofSystem(-answer.failure.error));
  // For a socket that has gone the system names one that listens at its port. One that was closed has no inode, and
  // seems to be root's.
  bool isOpen = (answer.socket.idiag_state == TCP_LISTEN) == listens && answer.socket.idiag_inode != 0;
  if (!isOpen) return fail(errors::closed, "closed by its owner");
  return answer.socket.idiag_uid;
}

bool isOurPort(std::uint16_t port) {
  auto owners = PeerOwners::open();
  if (!owners) return true;
  auto owner = owners->ownerOfListener(port);
  return owner && isOurs(*owner);
}

}  // namespace pelora::http
