// The host keeps the settings of its services, and of the module's, under the services' names.
#pragma once

#include <string>

#include "qon/object.h"
#include "qon/variant.h"

namespace qon {

// Receives the default settings that it has asked for.
struct IDefaultSettingsReceiver : IObject {
  static constexpr InterfaceId iid = 0x439F2E16;
  virtual result_t OnDefaultSettings(const anyptr_t& settings) { return eNotImplemented; }
};

struct ISettingsManager : IObject {
  static constexpr InterfaceId iid = 0x36D8AA31;
  // What nobody has set has no settings.
  static constexpr result_t eSettingsNotFound = Code(0x86430001);

  virtual result_t GetServiceSettings(const std::u16string& service, anyptr_t& settings) {
    return eNotImplemented;
  }
  virtual result_t SetServiceSettings(const std::u16string& service, const anyptr_t& settings) {
    return eNotImplemented;
  }
  // The same for components, which are known by their classes.
  virtual result_t GetDefaultSettings(ClassId component, std::uint32_t level,
                                      IDefaultSettingsReceiver* receiver) {
    return eNotImplemented;
  }
  virtual result_t SetComponentSettings(ClassId component, const anyptr_t& settings) {
    return eNotImplemented;
  }
};

}  // namespace qon
