// Spares the machine after a logon: user interfaces that connect in the first 90 seconds are
// announced (SignalHub::OnGuiReady) only when these are over, or when the session ends before.
// While the product is being installed, or is to be adapted to another operating system, none is
// held back.
#pragma once

#include <vector>

#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/ui_load_control.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/process_messages.h"

namespace bl {

class UiLoadControl final
    : public Logic<IUiLoadControl, EventsSubscriptionImpl<IUiLoadEventsSubscription>, qon::ITask> {
 public:
  explicit UiLoadControl(LogicEnvironment& environment);
  result_t FinalConstruct() override;

  bool IsBootInProgress() override;
  // Ends the wait.
  result_t Run() override;

 private:
  static constexpr std::uint32_t kNoSession = 0xFFFFFFFF;

  void Initialize();
  std::uint32_t GetRemainingSeconds();
  bool IsAdaptationRequired();

  void OnUserSession(const tessel::cBLUserSessionMessage& message);
  void OnLogon(std::uint32_t session);
  void OnLogoff(std::uint32_t session);
  void OnGuiConnected(const tessel::Message& message);
  void OnGuiDisconnected(const tessel::Message& message);
  void Announce();

  void OnStop();
  void StartWait(std::uint32_t seconds);
  void FireOnReadyBootCompleted();

  std::atomic<bool> m_isInitialised{false};
  UserInterfaceProcesses m_userInterfaces;

  // The component's lock guards these.
  bool m_isBootCompleted = false;
  std::uint32_t m_currentSession = kNoSession;
  std::vector<std::uint32_t> m_heldProcesses;
  bool m_isStopped = false;

  // Filled under the lock, so that no user interface seems to leave before it has come.
  struct Announcement {
    std::uint32_t processId;
    bool isReady;
  };
  DeliveryQueue<Announcement> m_announcements;

  DelayedCall m_wait;  // ends first
};

}  // namespace bl
