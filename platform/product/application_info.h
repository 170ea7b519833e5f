// What the application control knows of the programs that have run on the machine, and the id of
// the product among them.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace product {

using qon::result_t;

// The texts that the file of a program carries.
struct VersionTexts {
  std::u16string description;
  std::u16string company;
  std::u16string version;
  std::u16string productName;
};

struct ApplicationRecord {
  std::uint64_t id = 0;
  std::u16string path;
  VersionTexts texts;
};

struct IApplicationInfoProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE543E1C4;
  // What it doesn't know, by id or by path.
  static constexpr result_t eUnknown = qon::eInvalidPathName;
  virtual result_t GetInfo(std::uint64_t id, ApplicationRecord& record) {
    return qon::eNotImplemented;
  }
  virtual result_t GetIdByPath(const std::u16string& path, std::uint64_t& id) {
    return qon::eNotImplemented;
  }
};

struct IApplicationId : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD704F216;
  virtual result_t GetApplicationId(std::uint32_t& id) { return qon::eNotImplemented; }
};

}  // namespace product
