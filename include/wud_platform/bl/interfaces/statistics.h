// What the product's user interface reports for the statistics on its use.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct UiAlertEvent {
  std::string text1;
  std::string text2;
  std::vector<std::string> items;
};

struct IUiStatistics : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE8A18F74;
  virtual void PageNavigationEvent(const std::string& page) {}
  virtual void ClickEvent(const std::string& click) {}
  virtual void AlertEvent(const UiAlertEvent& alert) {}
  virtual void SettingsChangeEvent(const std::string& name, const qon::variant_t& from,
                                   const qon::variant_t& to) {}
  virtual void NotificationEvent(const std::vector<std::string>& items) {}
  virtual qon::result_t SendUiStatisticsRecord(qon::RecordRef record) {
    return qon::eNotImplemented;
  }
};

struct IStatisticsFeedback : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x027E7FC0;
  virtual qon::result_t SendOrvikError(std::uint32_t code, std::uint32_t detail) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SendUrlFeedback(const std::u16string& url, std::uint32_t urlAction,
                                        std::uint32_t editAction, bool inBases) {
    return qon::eNotImplemented;
  }
};

// About in-product content. True when the report was refused.
struct IHtmlStatistics : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x588CB5CD;
  virtual bool ContentDownloaded(const std::string& contentId) { return true; }
  virtual bool JavaScriptEvent(const std::string& contentId, const std::string& json) {
    return true;
  }
  virtual bool ButtonLinkInteractEvent(const std::string& contentId, const std::string& buttonId) {
    return true;
  }
};

struct IUiClickEvents : qon::IEvents {
  virtual qon::result_t OnClick(const std::string& click) { return qon::eNotImplemented; }
};
struct IStatisticsSubscription : IEventsSubscription<IUiClickEvents> {
  static constexpr qon::InterfaceId iid = 0x0CCE7F8D;
};

}  // namespace bl
