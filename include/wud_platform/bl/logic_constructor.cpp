#include "wud_platform/bl/logic_constructor.h"

namespace bl {

// Set before any constructor of the module's objects runs.
constinit const LogicConstructor* LogicConstructor::s_first = nullptr;

const LogicConstructor* LogicConstructor::Find(qon::ClassId clsid) {
  const LogicConstructor* found = s_first;
  while (found && found->clsid != clsid) found = found->m_next;
  return found;
}

}  // namespace bl
