// The older store of reports and cached objects.
#pragma once

#include "qon/object.h"

namespace bl {

struct IReportDb : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBD7DEE72;
  // Opens or creates a named part.
  virtual qon::result_t InitDB(const char* part, std::uint32_t parameter) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
