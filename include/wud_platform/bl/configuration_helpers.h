// How creators obtain the components that a component depends on.
#pragma once

#include <string>

#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

// The component that answers `I`, which must exist.
template <class I>
qon::objptr_t<I> GetLogic(LogicFactory& factory) {
  qon::objptr_t<I> logic = factory.GetInterface<I>();
  if (logic) return logic;
  // The environment is known by its class.
  constexpr std::uint32_t id =
      I::iid == ILogicEnvironment::iid ? LogicEnvironment::clsid : std::uint32_t{I::iid};
  std::u16string message = u"Logic not available: ";
  for (char digit : std::to_string(id)) message += static_cast<char16_t>(digit);
  throw qon::CheckResultFailedException("include\\wud_platform/bl/configuration_helpers", 17,
                                        qon::eUnexpected, message);
}

// The same for a component that may be absent.
template <class I>
qon::objptr_t<I> TryGetLogic(LogicFactory& factory) {
  try {
    return factory.GetInterface<I>();
  } catch (const std::exception&) {
    return {};
  }
}

}  // namespace bl
