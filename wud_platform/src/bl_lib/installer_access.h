// How the product's other plug-ins reach its installer: an access object opens named sessions.
#pragma once

#include <memory>
#include <string>

#include "platform/tessel/root.h"

namespace bl {

class InstallerAccess final : public tessel::Object {
 public:
  static constexpr std::uint32_t kClassId = 4019;
  static constexpr tessel::PropertyId kCore = 0x40C01000;

  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

  // `out` is empty after a failure.
  qon::result_t CreateSession(const char16_t* name, std::unique_ptr<tessel::Object>* out);

 private:
  tessel::Object* m_core = nullptr;
};

class InstallerSession final : public tessel::Object {
 public:
  static constexpr std::uint32_t kClassId = 4021;
  static constexpr tessel::PropertyId kName = 0x43801000;
  static constexpr tessel::PropertyId kCore = 0x40C01001;

  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

 private:
  std::u16string m_name;
  tessel::Object* m_core = nullptr;
};

}  // namespace bl
