#include "wud_platform/bl/signal_hub.h"

namespace bl {

// Here once, not in every file that names the hub.
SignalHub::SignalHub() = default;
SignalHub::~SignalHub() = default;

}  // namespace bl
