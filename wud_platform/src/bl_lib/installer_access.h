// How the product's other plug-ins reach its installer, its user interface and some components: an
// access object passes on what they want, and opens named sessions with the installer, each of
// which loads the installer's library.
#pragma once

#include <memory>
#include <string>

#include "platform/product/installer.h"
#include "platform/tessel/product_services.h"
#include "platform/windows/library.h"

namespace bl {

class InstallerAccess final : public tessel::IProductServices {
 public:
  static constexpr std::uint32_t kClassId = 4019;
  static constexpr tessel::PropertyId kCore = 0x40C01000;

  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

  qon::result_t CreateSession(const char16_t* name,
                              std::unique_ptr<tessel::IProductService>* out) override;

  qon::result_t SendGuiText(const std::u16string& text, std::uint32_t param1,
                            std::uint32_t* answered, std::uint32_t param2, std::uint32_t processId,
                            const qon::anyptr_t& extra) override;
  qon::result_t SendGuiCommand(std::uint32_t command, std::uint32_t processId,
                               std::uint32_t* value) override;
  qon::result_t SendGuiCommandForText(std::uint32_t command, std::uint32_t processId,
                                      std::u16string* text) override;
  qon::result_t PostGuiCommand(std::uint32_t processId, std::uint32_t command) override;
  qon::result_t ExpandText(std::u16string* text) override;
  qon::result_t NotifyUiLoaded(std::uint32_t value) override;
  qon::result_t RefreshUiLoadState() override;
  qon::result_t ShouldShowNewsNotifications(std::uint32_t* show) override;
  qon::result_t CheckHostsFile(tessel::cTextList* badLines) override;
  qon::result_t CureHostsFile() override;
  qon::result_t ResetOhvCleanupNeed() override;

 private:
  qon::result_t SendAndWait(std::uint32_t command, std::uint32_t processId,
                            tessel::cGuiNavigation& record);

  tessel::Object* m_core = nullptr;
};

class InstallerSession final : public tessel::IProductService, private product::IInstallerTrace {
 public:
  static constexpr std::uint32_t kClassId = 4021;
  static constexpr tessel::PropertyId kName = 0x43801000;
  static constexpr tessel::PropertyId kCore = 0x40C01001;

  // Both properties must be set.
  qon::result_t Init() override;
  qon::result_t Close() override;
  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;

  qon::result_t SetInitMode() override;
  qon::result_t GetTextList(std::uint32_t mode, tessel::cTextList* texts) override;
  qon::result_t GetTextList2(std::uint32_t mode, tessel::cTextList* texts) override;

 private:
  using Query = bool (product::IOXRInstaller::*)(std::uint32_t mode,
                                                 product::IInstallerTexts** texts);
  qon::result_t QueryTexts(Query query, std::uint32_t mode, tessel::cTextList* texts);

  bool IsEnabled() override { return true; }
  qon::result_t Trace(std::uint32_t severity, const char16_t* format, ...) override;

  std::u16string m_name;
  tessel::Object* m_core = nullptr;
  windows::ModuleHandle m_library = nullptr;
  product::IOXRInstaller* m_installer = nullptr;
};

}  // namespace bl
