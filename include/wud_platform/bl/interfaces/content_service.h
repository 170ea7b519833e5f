// Gives the product its in-product content (content_records.h), and tells when it changes. Content
// that was downloaded comes before what the product was installed with. Items are shared: nobody
// changes one.
//
// A type is the record's serial id. No locale stands for the product's own.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/variant.h"
#include "wud_platform/bl/interfaces/content_records.h"

namespace bl::ipm {

// The sink of a subscription.
struct IContentUpdatesSubscriber : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xF8F56BF1;
  // Empty when the item is gone.
  virtual qon::result_t OnContentUpdated(const qon::anyptr_t& content, bool isDefault) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t OnContentArrayUpdated(const std::vector<qon::anyptr_t>& items) {
    return qon::eNotImplemented;
  }
};

// One of the two is called for each request that was accepted.
struct IContentRequestCallback : qon::IEvents {
  virtual qon::result_t OnContentReady(const qon::anyptr_t& content, bool isDefault) {
    return qon::eNotImplemented;
  }
  // 0 when there simply is none.
  virtual qon::result_t OnContentIsNotAvailable(qon::result_t result) {
    return qon::eNotImplemented;
  }
};

struct ContentWithOrigin {
  qon::anyptr_t content;
  bool isDefault = false;
};

struct IContentService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x656DB87A;
  // "False" when there is none.
  virtual qon::result_t GetContent(qon::SerialId type, const ContentLocale* locale,
                                   qon::anyptr_t& content, bool* isDefault = nullptr) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetContentArray(qon::SerialId type, const ContentLocale* locale,
                                        std::vector<qon::anyptr_t>& items) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetContentArrayWithOrigin(qon::SerialId type, const ContentLocale* locale,
                                                  std::vector<ContentWithOrigin>& items) {
    return qon::eNotImplemented;
  }

  virtual qon::result_t GetContentAsync(qon::SerialId type, const ContentLocale* locale,
                                        IContentRequestCallback* callback) {
    return qon::eNotImplemented;
  }
  // Asks the server first.
  virtual qon::result_t GetUpdatedContentAsync(qon::SerialId type, const ContentLocale* locale,
                                               IContentRequestCallback* callback) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t CancelContentAsyncRequest(qon::SerialId type,
                                                  IContentRequestCallback* callback) {
    return qon::eNotImplemented;
  }

  // Type 0 hears of every check for updates, without content.
  virtual qon::result_t SubscribeToContentUpdates(qon::SerialId type, const ContentLocale* locale,
                                                  IContentUpdatesSubscriber* subscriber) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SubscribeToContentArrayUpdates(qon::SerialId type,
                                                       const ContentLocale* locale,
                                                       IContentUpdatesSubscriber* subscriber) {
    return qon::eNotImplemented;
  }
  // From all that it has subscribed to.
  virtual qon::result_t UnsubscribeFromContentUpdates(IContentUpdatesSubscriber* subscriber) {
    return qon::eNotImplemented;
  }

  // 0 for yes, "false" for no.
  virtual qon::result_t IsContentUpToDate() { return qon::eNotImplemented; }
  // Throws away what was downloaded.
  virtual qon::result_t CleanCustomContent() { return qon::eNotImplemented; }
};

struct INewsCheckScheduler : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x05D448F5;
  // Of all checks that are asked for, the earliest is planned. It asks for the next.
  virtual qon::result_t ScheduleNewsCheck(std::uint32_t seconds) { return qon::eNotImplemented; }
};

}  // namespace bl::ipm
