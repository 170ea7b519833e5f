// Reads settings that come with in-product content, and picks from them what applies to this
// product.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct IUpdatableSettingsService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x1A91EAC6;
  // The file says of which type the record is: check that afterwards.
  virtual qon::result_t LoadFromXmlFile(const std::u16string& path, qon::anyptr_t& settings) {
    return qon::eNotImplemented;
  }
  // Adds the items of the type until the list has as many as it may. No locale stands for the
  // product's own.
  virtual qon::result_t FilterContent(const qon::anyptr_t& content, qon::SerialId type,
                                      const std::u16string& locale,
                                      std::vector<qon::anyptr_t>& items, std::uint32_t maximum) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
