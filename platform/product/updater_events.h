// What the updater tells while it runs.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace product {

using qon::result_t;

struct UpdateReportEntry {
  std::uint32_t kind = 0;   // 1 for a component
  std::uint32_t value = 0;  // not 0 for a component that this update changes
  std::u16string component;
};

struct UpdateReport {
  std::u16string kind;
  std::vector<UpdateReportEntry> entries;
};

struct IUpdateProcessEvents : qon::IObject {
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

}  // namespace product
