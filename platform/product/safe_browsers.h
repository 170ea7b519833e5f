// Browsers that run protected for payments.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct SafeBrowserEvent {
  bool value16 = false;
};

struct ISafeBrowsersEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x6EB4F30D;
  virtual result_t OnSafeBrowserEvent(const SafeBrowserEvent& event, std::uint32_t processId,
                                      bool flag) {
    return qon::eNotImplemented;
  }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5(const SafeBrowserEvent& event, std::uint32_t processId, bool flag) {
    return qon::eNotImplemented;
  }
};
struct ISafeBrowsersProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x09907E12;
  virtual result_t GetSafeBrowsers(std::vector<std::uint32_t>& browsers, std::uint32_t reserved) {
    return qon::eNotImplemented;
  }
};

// Where browsers keep the profiles that are used for protected browsing. The path is empty when
// there is none. Types are those of the browsers' programs.
struct ISafeBrowserProfilesInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x185F9316;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t GetBrowserType(std::uint32_t processId, std::uint32_t& type) {
    return qon::eNotImplemented;
  }
  virtual result_t GetProfile(std::uint32_t processId, std::uint32_t type, std::u16string& path) {
    return qon::eNotImplemented;
  }
  virtual result_t GetAccountProfile(const std::u16string& account, std::uint32_t type,
                                     std::u16string& path) {
    return qon::eNotImplemented;
  }
};

struct ISafeBrowsersEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x26C5CEDD;
  virtual result_t Subscribe(ISafeBrowsersEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(ISafeBrowsersEvents* sink) { return qon::eNotImplemented; }
};

// The browsers that the user of a process has installed, by numbers of their own.
struct ISafeBrowsersListGetter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x795E5CF1;
  virtual result_t GetBrowsersList(std::uint32_t processId, std::vector<std::uint32_t>& browsers) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
