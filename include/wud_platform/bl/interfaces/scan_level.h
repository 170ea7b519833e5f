// How thoroughly the anti-malware engine scans: at level 1 with the light part of its databases, at
// level 2 with all of them.
#pragma once

#include "qon/object.h"

namespace bl {

struct IAVEngineScanLevelControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8AEBEB85;
  // Once locked, the level changes only for callers who lock it, too; others get "false". Waiting
  // is for the end of the engine's switch.
  virtual qon::result_t SetScanLevel(std::uint32_t level, bool lock, bool wait) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetScanLevel(std::uint32_t& level) { return qon::eNotImplemented; }
};

struct IAVEngineScanLevel : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x68B5E791;
  virtual qon::result_t GetScanLevel(std::uint32_t& level) { return qon::eNotImplemented; }
};

struct IAVEngineUpdateLevel : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x92E47705;
  virtual qon::result_t IsFullUpdateLevel(bool& full) { return qon::eNotImplemented; }
};

}  // namespace bl
