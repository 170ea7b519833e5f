// What components may ask about the life cycle of the product.
#pragma once

#include <string>

#include "qon/object.h"
#include "qon/record.h"

namespace tessel {
struct cProfileBase;
}

namespace bl {

enum class StartKind : std::uint32_t { kOrdinary = 0, kAfterReboot = 1, kFirstSinceInstall = 2 };

struct IBlService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3F2A315D;
  using Profile = const tessel::cProfileBase&;

  virtual bool IsSelfDefenceAvailable() { return false; }
  virtual bool IsStopping() { return false; }
  virtual qon::result_t Reserved6() { return qon::eNotImplemented; }
  // The task manager asks whether a task may start.
  virtual qon::result_t OnTaskStart(Profile profile, qon::RecordRef parameters) {
    return qon::eNotImplemented;
  }
  virtual bool IsInstallMode() { return false; }
  // The balloon with which the user is told of an item of the product's state.
  virtual bool IsNeedToHideBaloon(std::uint32_t notification, const std::string& item) {
    return false;
  }
  virtual qon::result_t CancelTasksStartedBeforeStartup(Profile profile, qon::RecordRef schedule) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Reserved11() { return qon::eNotImplemented; }
  virtual qon::result_t ExpandParameters(std::u16string& text) { return qon::eNotImplemented; }
  // Protection has started: the delayed start may begin.
  virtual qon::result_t OnStartupDelayedEvent() { return qon::eNotImplemented; }
  virtual qon::result_t Reserved14() { return qon::eNotImplemented; }
  virtual bool IsRestoredAfterRefresh() { return false; }
  virtual bool IsStartAfterReboot() { return false; }
  virtual StartKind GetStartKind() { return StartKind::kOrdinary; }
};

}  // namespace bl
