// How the product's other plug-ins reach its installer: an access object opens named sessions, and
// each session loads the installer's library.
#pragma once

#include <memory>
#include <string>

#include "platform/product/installer.h"
#include "platform/tessel/root.h"
#include "platform/windows/library.h"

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

class InstallerSession final : public tessel::Object, private product::IInstallerTrace {
 public:
  static constexpr std::uint32_t kClassId = 4021;
  static constexpr tessel::PropertyId kName = 0x43801000;
  static constexpr tessel::PropertyId kCore = 0x40C01001;

  // Both properties must be set.
  qon::result_t Init() override;
  qon::result_t Close() override;
  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

 private:
  bool IsEnabled() override { return true; }
  qon::result_t Trace(std::uint32_t severity, const char16_t* format, ...) override;

  std::u16string m_name;
  tessel::Object* m_core = nullptr;
  windows::ModuleHandle m_library = nullptr;
  product::IOXRInstaller* m_installer = nullptr;
};

}  // namespace bl
