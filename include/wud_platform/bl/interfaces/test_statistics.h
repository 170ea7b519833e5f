// Lets a test of the whole product say what the product answers when it is asked for statistics.
#pragma once

#include "qon/record.h"

namespace bl {

struct ITestStatisticsOverride : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA936E6F6;
  // For requests of the record's type and those based on it.
  virtual qon::result_t SetOverride(qon::RecordRef statistics) { return qon::eNotImplemented; }
  virtual qon::result_t ClearOverrides() { return qon::eNotImplemented; }
};

}  // namespace bl
