// Knows the language of the product, gives texts in it, and changes it when the user interface asks
// for another one of those that the product has.
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/localization.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/bl_loc.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class BlLoc final : public Logic<IBlLoc> {
 public:
  explicit BlLoc(LogicEnvironment& environment);

  result_t GetString(const std::string& id, std::u16string& text) override;
  result_t GetLocalization(std::string& name) override;

 private:
  result_t OnObjectInitDone();
  result_t OnLocalizationMessage(const tessel::Message& message);
  result_t ChangeLocalization(const std::string& requested);
  std::optional<std::string> FindLocalization(const std::string& requested);
  result_t StoreLocalization(const std::string& name);

  qon::objptr_t<qon::ILocalizer> GetSection(const std::u16string& name);
  std::u16string GetProductName();
  std::u16string GetScriptString(const std::u16string& id);

  struct Change {
    std::string previous;
    std::string present;
  };

  // Held while a change is stored: the next one would overtake it. Outside all others.
  std::mutex m_changes;
  DeliveryQueue<Change> m_announcements;
  // Guarded by the component's lock.
  std::map<std::u16string, qon::objptr_t<qon::ILocalizer>> m_sections;  // of the localization
  std::string m_localization;
};

}  // namespace bl
