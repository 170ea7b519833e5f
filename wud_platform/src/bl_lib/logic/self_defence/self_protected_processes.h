// Guards the product's own processes while the product's settings want it: the service itself, the
// user interfaces and the hosts that connect to it. Who must reach into them pauses that guard and
// resumes it. While it is off, the user is shown that the product is not protected.
#pragma once

#include <atomic>
#include <mutex>
#include <set>
#include <vector>

#include "common/state_machine.h"
#include "platform/product/self_defence.h"
#include "platform/tessel/message.h"
#include "qon/enum_names.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/process_messages.h"

namespace bl {

QON_ENUM(SelfProtectionState, std::uint32_t, NotInitialized = 0, Enabled = 1, Disabled = 2,
         EnabledPaused = 3, DisabledPaused = 4)

// A process may connect anew before its old connection is taken down: it is listed as long as one
// of them is left.
class ProtectedProcessList {
 public:
  void Add(std::uint32_t processId);
  void Remove(std::uint32_t processId);
  bool Contains(std::uint32_t processId) const;
  std::vector<std::uint32_t> GetAll() const;

 private:
  mutable std::mutex m_lock;
  std::multiset<std::uint32_t> m_processIds;  // one entry for each connection
};

class SelfProtectedProcesses final : public Logic<ISelfProtectedProcesses> {
 public:
  SelfProtectedProcesses(LogicEnvironment& environment,
                         qon::objptr_t<IProductStates> productStates);

  result_t Pause() override;
  result_t Resume() override;

 private:
  void DescribeTransitions();
  void ConnectEvents();

  void FlushEnableSelfProtection();
  void OnStartupNotification();
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  void OnUserInterfaceConnected(const tessel::Message& message);
  void OnUserInterfaceDisconnected(const tessel::Message& message);
  void OnHostConnected(const tessel::Message& message);
  void OnHostDisconnected(const tessel::Message& message);

  bool IsEnabledInSettings() const;
  void SetEnabled(bool enabled);
  void SetProtection(bool enable);
  result_t Switch();
  result_t TellDriver();
  void ProtectProcess(std::uint32_t processId, bool invisible);
  void UpdateNotProtectedState(bool isProtected);

  const qon::objptr_t<IProductStates> m_productStates;
  qon::objptr_t<product::ISelfDefenceControl> m_selfDefence;  // empty when there is none
  ProtectedProcessList m_processes;
  UserInterfaceProcesses m_userInterfaces;
  StateMachine<SelfProtectionState> m_machine;
  std::mutex m_switchLock;  // held while the driver is told; never while the machine runs
  std::atomic<bool> m_isWanted{true};
  std::atomic<bool> m_isRefused{false};  // the driver did not switch protection on
  RetriedStep m_switch = MakeRetriedStep([this] { return Switch(); });
};

}  // namespace bl
