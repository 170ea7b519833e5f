// Lets components carry over their settings from the version that this one replaces.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/variant.h"

namespace bl {

// Settings by their names, which ignore case. Lists are filled anew.
struct IUpgradeSource : qon::IObject {
  virtual qon::result_t GetNames(std::vector<std::u16string>& names) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Read(const std::u16string& name, qon::anyptr_t& settings) {
    return qon::eNotImplemented;
  }
};

// The settings of the older framework's profiles. Sources of old settings answer it.
struct IProfileUpgradeSource : IUpgradeSource {
  static constexpr qon::InterfaceId iid = 0xC4491133;
};

struct IUpgradeWriter : qon::IObject {
  virtual qon::result_t Write(const std::u16string& name, const qon::anyptr_t& settings) {
    return qon::eNotImplemented;
  }
};

struct ISettingsUpgrade : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x579C851E;
  // `newSettings` holds what a new installation begins with. The context answers
  // IProfileUpgradeSource, too.
  virtual qon::result_t Upgrade(qon::IObject* context, IUpgradeSource* oldSettings,
                                IUpgradeSource* newSettings, IUpgradeWriter* writer) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
