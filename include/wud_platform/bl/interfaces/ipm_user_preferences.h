// What each user has read of the news in the product, and whether he wants any. Users are known by
// their SIDs, news by their contentId.
#pragma once

#include <string>

#include "wud_platform/bl/events_subscription.h"

namespace bl::ipm {

// The preferences of one user.
struct IIpmUserPreferences : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE2638DF6;
  virtual qon::result_t MarkAsRead(const std::string& contentId) { return qon::eNotImplemented; }
  virtual qon::result_t IsRead(const std::string& contentId, bool& isRead) {
    return qon::eNotImplemented;
  }
  // The product's default for a user who has chosen nothing.
  virtual qon::result_t GetUserSettings(bool& isOn) { return qon::eNotImplemented; }
  virtual qon::result_t SetUserSettings(bool isOn) { return qon::eNotImplemented; }
  virtual qon::result_t ResetUserSettings() { return qon::eNotImplemented; }
};

struct IIpmUserPreferencesStorage : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x709B63B9;
  virtual qon::result_t GetUserPreferences(const std::string& userSid,
                                           IIpmUserPreferences** preferences) {
    return qon::eNotImplemented;
  }
};

// The same without an object for each user.
struct IIpmPreferencesByUser : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x88DE9952;
  virtual qon::result_t GetUserSettings(const std::string& userSid, bool& isOn) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetUserSettings(const std::string& userSid, bool isOn) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t ResetUserSettings(const std::string& userSid) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t IsRead(const std::string& userSid, const std::string& contentId,
                               bool& isRead) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t MarkAsRead(const std::string& userSid, const std::string& contentId) {
    return qon::eNotImplemented;
  }
};

struct IIpmPreferencesEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x5D638078;
  virtual qon::result_t OnIpmPreferencesChanged() { return qon::eNotImplemented; }
};
struct IIpmPreferencesEventsSubscription : IEventsSubscription<IIpmPreferencesEvents> {
  static constexpr qon::InterfaceId iid = 0x579D64EC;
};

}  // namespace bl::ipm
