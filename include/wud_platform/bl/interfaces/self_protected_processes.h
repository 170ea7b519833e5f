// Suspends the guard over the product's own processes, for what must reach into them.
#pragma once

#include "qon/object.h"

namespace bl {

struct ISelfProtectedProcesses : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xCA7C3510;
  virtual qon::result_t Pause() { return qon::eNotImplemented; }
  virtual qon::result_t Resume() { return qon::eNotImplemented; }
};

}  // namespace bl
