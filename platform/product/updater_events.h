// What the updater tells while it runs. Numbers in comments are the fields' places in the 32-bit
// layout.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace product {

using qon::result_t;

// What an update does to a part of the product.
struct UpdateReportEntry {
  std::uint32_t needsRestart = 0;  // 64; the part changes only then
  std::u16string restartKeywords;  // 68; what must restart: "restart_gui", "restart_os" ...
  std::uint64_t delay = 0;         // 104; until then it can wait, in 100-ns units
  std::uint32_t kind = 0;          // 112; 1 for a component
  std::u16string component;        // 116
};

struct UpdateReport {
  std::vector<UpdateReportEntry> entries;
  std::u16string component;  // 16; its id, or "INFO" for a report on the update itself
};

struct IUpdateProcessEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xD88596DA;
  virtual result_t OnUpdateStarted() { return qon::eNotImplemented; }
  virtual result_t OnUpdateReport(const UpdateReport& report) { return qon::eNotImplemented; }
  virtual result_t OnUpdateFinished(std::uint32_t result) { return qon::eNotImplemented; }
};
struct IUpdateProcessEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x932D78D5;
  virtual result_t Subscribe(IUpdateProcessEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IUpdateProcessEvents* sink) { return qon::eNotImplemented; }
};

// The updater asks before it updates a component: a failure keeps it as it is.
struct IComponentEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xBA5FAFC2;
  virtual result_t ComponentInstalling(const std::u16string& name) { return qon::eNotImplemented; }
  virtual result_t CheckComponentUpdate(const std::u16string& name) { return qon::eNotImplemented; }
  virtual result_t ComponentInstalled(const std::u16string& name) { return qon::eNotImplemented; }
};
struct IComponentEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF0B820EC;
  virtual result_t Subscribe(IComponentEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IComponentEvents* sink) { return qon::eNotImplemented; }
};

}  // namespace product
