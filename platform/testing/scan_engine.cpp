#include "platform/testing/scan_engine.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

class ScanLevelOperation final : public qon::Object<product::IScanLevelOperation> {
 public:
  explicit ScanLevelOperation(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
  qon::result_t Wait() override {
    m_calls->Add("ScanLevelOperation Wait");
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

class ScanEngine final : public qon::Object<product::IScanLevelControl, product::IEngineFacade,
                                            product::IEngineSafeScanControl> {
 public:
  explicit ScanEngine(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  qon::result_t SetScanLevel(std::uint32_t level,
                             product::IScanLevelOperation** operation) override {
    m_calls->Add("SetScanLevel", level);
    if (operation) *operation = qon::MakeObject<ScanLevelOperation>(m_calls).Detach();
    return qon::sOk;
  }
  qon::result_t SetSafeScanMode(bool enabled) override {
    m_calls->Add("SetSafeScanMode", enabled);
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

class BackgroundActivities final : public qon::Object<product::IBackgroundActivitiesEvents> {
 public:
  explicit BackgroundActivities(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
  qon::result_t OnBackgroundActivitiesResumed() override {
    m_calls->Add("OnBackgroundActivitiesResumed");
    return qon::sOk;
  }
  qon::result_t OnBackgroundActivitiesSuspended() override {
    m_calls->Add("OnBackgroundActivitiesSuspended");
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

const HostService<ScanEngine, product::IScanLevelControl, product::IEngineFacade> kEngine;
const HostService<BackgroundActivities, product::IBackgroundActivitiesEvents> kActivities;
const HostService<ScanLevelEvents, product::IScanLevelEventsSource> kEvents;

}  // namespace
}  // namespace fake
