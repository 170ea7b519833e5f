// The service of the module's core object by which the task manager and other plug-ins of the older
// framework ask the business logic.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/tessel/root.h"
#include "qon/record.h"

namespace tessel {

struct cProfileBase;

// What an operation answers when nobody handled the request: the caller goes on by itself.
inline constexpr result_t kNotHandled = qon::Code(0x80027001);

// Why the task manager asks about a profile (the action id of AskAction).
enum PreprocessReason : std::uint32_t {
  kPreprocessScheduledEvent = 0x00160D00,
  kPreprocessStartTask = 0x00160D02,
  kPreprocessRestartTask = 0x00160D03,
  kPreprocessSleepingMode = 0x00160D04,
  kPreprocessContinueTask = 0x00160D05,
  kPreprocessStartService = 0x00160D06,
};

// What the settings handed to CustomizeSettings are about to do.
enum enCustomizeSettingsDirection : std::uint32_t {
  kSettingsToTask = 1,    // go to the task that runs with them
  kSettingsStored = 3,    // are stored for a profile
  kSettingsDefaults = 4,  // were just made and will be a profile's first
  kSettingsProfile = 7,   // are a whole profile
};

struct ILegacyBlService {
  virtual result_t SetSettings(qon::RecordRef settings) { return kNotHandled; }
  // The service may change the settings in place.
  virtual result_t CustomizeSettings(const std::string& profile, qon::RecordRef settings,
                                     std::uint32_t value, enCustomizeSettingsDirection direction,
                                     std::uint32_t* extra) {
    return kNotHandled;
  }
  virtual result_t Unused2() { return kNotHandled; }
  virtual result_t GetStatistics(qon::RecordRef statistics) { return kNotHandled; }
  virtual result_t Unused4() { return kNotHandled; }
  // The object stays with the service.
  virtual result_t GetProductService(std::string_view name, Object** out) { return kNotHandled; }
  virtual result_t Unused6() { return kNotHandled; }
  // With a profile `action` is a PreprocessReason, else the id of a question to the user. A
  // question that is left to the caller comes with the user interface that shall show it, and
  // whether to wait for one that is not there yet; both may be null.
  virtual result_t AskAction(const cProfileBase* profile, std::uint32_t action, qon::RecordRef info,
                             std::uint64_t* userInterface, std::uint32_t* waitForUserInterface) {
    return kNotHandled;
  }
  virtual result_t Unused8() { return qon::eNoImplementation; }
  // Sees every message that a task sends, before its receivers do.
  virtual result_t FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                                     std::uint32_t messageClass, std::uint32_t messageId,
                                     qon::RecordRef data) {
    return kNotHandled;
  }
  virtual result_t GetSettings(qon::RecordRef settings) { return kNotHandled; }

 protected:
  ~ILegacyBlService() = default;
};

}  // namespace tessel
