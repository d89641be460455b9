#include "names.h"

#include <dlfcn.h>
#include <netdb.h>
#include <unistd.h>

#include <string_view>

// Takes the place of the system's function, also for the libraries.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result) {
  using namespace pelora::http;
  static auto original = reinterpret_cast<decltype(&::getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  std::string_view host = name ? name : "";
  if (host == "slow.test") {
    slowNameAsked = true;
    slowNameAsked.notify_all();
    while (true) ::pause();
  }
  if (host == "hotel.test" && !signedInAtHotel) return original("127.0.0.9", service, hints, result);
  return original(host.ends_with(".test") ? "127.0.0.1" : name, service, hints, result);
}
