// Takes over the settings of an older version, which the installer leaves in "install.cfg", once.
//
// The file is known by the time at which it was written. One that the first steps after an
// installation find is new, due again, or done. It stays there when it is done, and first steps may
// come again much later, when the user has other settings.
//
// What fails is tried again until the file is three days old. The run that finds it tries for three
// days in any case, as the machine may have been off for weeks, and each later one for some
// minutes, as services come late. By then the user may have set some anew: the profiles and
// services that he has changed stay as he has them.
#pragma once

#include <cstdint>
#include <mutex>

#include "users_settings.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

// The persistent time of the file that is due; 0 for none, 1 for one that nobody has looked at.
inline constexpr const char* kDueSettings = "SettingsNotTakenOver";

// The present settings are not the user's then, or not all of them.
bool AreOldSettingsDue(const qon::objptr_t<IPersistentStorage>& storage);

// They are taken over, or the user has just restored the defaults and does not want them any more.
void SetOldSettingsDone(const qon::objptr_t<IPersistentStorage>& storage);

// The product itself has just changed the settings of a profile or service, whatever is due.
void NoteOwnChange(const qon::objptr_t<IPersistentStorage>& storage, std::u16string_view name,
                   qon::RecordRef before, qon::RecordRef after);

class SettingsTakeover : private LogicAccessories {
 public:
  SettingsTakeover(LogicEnvironment& environment, qon::objptr_t<IPersistentStorage> storage);

  // In the first steps after an installation.
  void Begin();
  // At any start. Costs nothing unless a file is due.
  void TryAgain() { m_attempt.Take(); }
  void Stop();

 private:
  qon::result_t Attempt();
  qon::result_t TakeOver(const std::u16string& path);
  bool IsInVain(std::uint64_t file);

  const qon::objptr_t<IPersistentStorage> m_storage;
  std::mutex m_lock;          // held during an attempt; guards the next
  std::uint32_t m_triesLeft;  // in this run
  RetriedStep m_attempt;      // ends first
};

}  // namespace bl
