#include "platform/gtk/focus.h"

#include <utility>

namespace pelora::platform::gtk {

namespace {
std::string latest;
}

void setActivation(std::string activation) { latest = std::move(activation); }
std::string takeActivation() { return std::exchange(latest, {}); }

}  // namespace pelora::platform::gtk
