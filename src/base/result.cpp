#include "base/result.h"

#include <cerrno>
#include <cstring>

#include "base/text.h"

namespace pelora {

namespace {

const ErrorKind& kindOf(int number) {
  switch (number) {
    case ENOENT: return errors::notFound;
    case EEXIST: return errors::exists;
    case EACCES:
    case EPERM: return errors::denied;
    case ETIMEDOUT: return errors::timedOut;
    case ECANCELED: return errors::cancelled;
    case EPIPE:
    case ECONNRESET: return errors::closed;
    default: return errors::other;
  }
}

}  // namespace

Error Error::ofSystem(int number) {
  const char* known = ::strerrordesc_np(number);  // never in the desktop's language: others look for these words
  return Error(known ? text::lower(known) : "unknown error", kindOf(number));
}

}  // namespace pelora
