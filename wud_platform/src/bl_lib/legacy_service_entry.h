// The core's service for the older framework: hands every call on to the life cycle, and lets none
// in while the core ends.
#pragma once

#include "platform/tessel/legacy_bl_service.h"
#include "wud_platform/bl/bl_core.h"

namespace bl {

class LegacyServiceEntry final : public tessel::ILegacyBlService {
 public:
  explicit LegacyServiceEntry(BlCore& core) : m_core(core) {}

  qon::result_t SetSettings(qon::RecordRef settings) override {
    return Call(&ILegacyBlService::SetSettings, settings);
  }
  qon::result_t CustomizeSettings(const std::string& profile, qon::RecordRef settings,
                                  std::uint32_t value,
                                  tessel::enCustomizeSettingsDirection direction,
                                  std::uint32_t* extra) override {
    return Call<qon::sOk>(&ILegacyBlService::CustomizeSettings, profile, settings, value, direction,
                          extra);
  }
  qon::result_t GetStatistics(qon::RecordRef statistics) override {
    return Call(&ILegacyBlService::GetStatistics, statistics);
  }
  qon::result_t GetProductService(std::string_view name, tessel::Object** out) override {
    return Call(&ILegacyBlService::GetProductService, name, out);
  }
  qon::result_t AskAction(const tessel::cProfileBase* profile, std::uint32_t action,
                          qon::RecordRef info, std::uint64_t* userInterface,
                          std::uint32_t* waitForUserInterface) override {
    return Call(&ILegacyBlService::AskAction, profile, action, info, userInterface,
                waitForUserInterface);
  }
  qon::result_t FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                                  std::uint32_t messageClass, std::uint32_t messageId,
                                  qon::RecordRef data) override {
    return Call<qon::sOk>(&ILegacyBlService::FilterTaskMessage, taskId, session, messageClass,
                          messageId, data);
  }
  qon::result_t GetSettings(qon::RecordRef settings) override {
    return Call(&ILegacyBlService::GetSettings, settings);
  }

 private:
  // What only passes by gets a success while the core ends; questions and requests do not.
  template <qon::result_t whileStopping = qon::eUnexpected, class... Parameters, class... Arguments>
  qon::result_t Call(qon::result_t (ILegacyBlService::*operation)(Parameters...),
                     Arguments&&... arguments) {
    InFlightGate::Pass pass(m_core.m_gate);
    if (!pass) return whileStopping;
    const auto blImpl = m_core.GetBlImpl();
    if (!blImpl) return qon::eUnexpected;
    try {
      return (blImpl->LegacyService().*operation)(std::forward<Arguments>(arguments)...);
    } catch (...) {
      return qon::ManageException(m_core.Tracer(), "Call of the older framework failed: ");
    }
  }

  BlCore& m_core;
};

}  // namespace bl
