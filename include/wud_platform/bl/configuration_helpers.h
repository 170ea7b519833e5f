// How creators obtain the components that a component depends on.
#pragma once

#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

namespace detail {
[[noreturn]] void ThrowLogicNotAvailable(std::uint32_t id);
}

// The component that answers `I`, which must exist.
template <class I>
qon::objptr_t<I> GetLogic(LogicFactory& factory) {
  qon::objptr_t<I> logic = factory.GetInterface<I>();
  // The environment is known by its class.
  if (!logic) {
    detail::ThrowLogicNotAvailable(I::iid == ILogicEnvironment::iid ? LogicEnvironment::clsid
                                                                    : I::iid);
  }
  return logic;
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
