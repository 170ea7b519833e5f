// What every component may ask: where the product is in its life, and what the host's variables
// stand for. Components inherit it; others make one where they need it.
#pragma once

#include <cstdint>
#include <string>

#include "platform/qon/thread_pool.h"
#include "wud_platform/bl/interfaces/bl_service.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

class LogicAccessories {
 public:
  // The environment must live as long.
  explicit LogicAccessories(LogicEnvironment& environment) : m_environment(environment) {}

  LogicEnvironment& Environment() const { return m_environment; }
  SignalHub& Signals() const { return m_environment.Signals(); }
  qon::IServiceLocator* GetServiceLocator() const { return m_environment.GetServiceLocator(); }

  // These throw when the product has not come to life yet, or is gone.
  bool IsStopping() const;
  bool IsInitMode() const;
  // The driver that intercepts the access to files.
  bool IsVarnAvailable() const;
  // An ordinary start then.
  StartKind GetStartKind() const;
  // For further questions; empty then.
  qon::objptr_t<IBlService> GetStateProvider() const;

  // "%ProductRoot%\bases" and its like. The default stands in for a text that cannot be expanded,
  // that begins with an unknown variable, or that is empty.
  std::u16string ExpandEnvironmentString(const std::u16string& text,
                                         const std::u16string& defaultValue = {}) const;
  // The value of one variable, named without its percent signs.
  std::u16string GetEnvironmentString(const std::u16string& name,
                                      const std::u16string& defaultValue = {}) const;
  // The default stands in for an empty value, 0 for one that is no number.
  std::uint32_t GetEnvironmentNumber(const std::u16string& name, std::uint32_t defaultValue) const;

 private:
  qon::objptr_t<IBlService> RequireStateProvider(std::uint32_t line) const;

  LogicEnvironment& m_environment;
};

// The same for those who have nothing but the host's service.
std::u16string ExpandEnvironmentVars(qon::IEnvironment& environment, const std::u16string& text,
                                     const std::u16string& defaultValue = {});

}  // namespace bl
