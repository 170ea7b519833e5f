// Lets the product's entries in the Start menu follow its language: their folder, their names, what
// they lead to in the documentation, and the link to the product's web site. The names that they
// have at present stand in the registry, where the setup has put the first ones.
#pragma once

#include <mutex>
#include <string>

#include "platform/qon/storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class LocalizationShortcut final : public Logic<> {
 public:
  explicit LocalizationShortcut(LogicEnvironment& environment);

 private:
  class MenuTexts;

  void OnLocalizationChanged(const std::string& previous, const std::string& localization);
  result_t Follow();
  void Rename() const;
  void UpdateWebLinkFile() const;
  std::u16string RenameFolder(qon::IStorage& names, const MenuTexts& texts) const;
  void RenameShortcuts(qon::IStorage& names, const MenuTexts& texts,
                       const std::u16string& folder) const;
  void UpdateShortcutTarget(const std::u16string& shortcut) const;

  qon::objptr_t<qon::IStorage> OpenNames() const;
  std::u16string ExpandOrThrow(const std::u16string& variable) const;
  std::u16string GetWebLinkPath() const;

  std::mutex m_renaming;  // held meanwhile: an older language would overtake a newer one
  std::string m_previous;
  std::string m_localization;
  RetriedStep m_follow = MakeRetriedStep([this] { return Follow(); });  // ends first
};

}  // namespace bl
