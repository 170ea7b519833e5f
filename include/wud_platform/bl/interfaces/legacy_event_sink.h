// Turns records of the older framework's tasks into reports.
#pragma once

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct ILegacyEventSink : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF4184521;
  // `notification` is an enNotification, or 0 for a record that speaks for itself.
  virtual void Process(std::uint32_t notification, qon::RecordRef record,
                       std::uint32_t messageClass = 0, std::uint32_t reserved = 0) {}
};

}  // namespace bl
