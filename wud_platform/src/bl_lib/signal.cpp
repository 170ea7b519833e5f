#include "wud_platform/bl/signal.h"

namespace bl {

result_t ManageHandlerException() {
  return qon::ManageException(ModuleTracer().Get(), "Event handler failed: ");
}

}  // namespace bl
