// Takes over the settings of an older version, which the installer leaves in "install.cfg". The
// file stays there: when first steps are due again much later, the user has other settings than
// those in it, so that they are taken over once.
//
// What fails is tried again: for three days at least, and in each start for some minutes. By then
// the user may have set some anew: the profiles and services that he has changed stay as he has
// them.
#pragma once

#include <cstdint>
#include <mutex>

#include "users_settings.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

// The persistent time of the file that is still to be taken over, as that is under way or has
// failed; 0 for none.
inline constexpr const char* kFailedTakeover = "SettingsNotTakenOver";

// The present settings are not the user's then, or not all of them. `failed` is the value above.
bool AreOldSettingsDue(const LogicAccessories& product,
                       const qon::objptr_t<IPersistentValue>& failed);

// The user has just restored the defaults: old settings that are still due are not wanted any more.
void ForgetOldSettings(const qon::objptr_t<IPersistentStorage>& storage);

// The product itself has just changed the settings of a profile or service, whatever is due.
void NoteOwnChange(const qon::objptr_t<IPersistentStorage>& storage, std::u16string_view name,
                   qon::RecordRef before, qon::RecordRef after);

class SettingsTakeover : private LogicAccessories {
 public:
  SettingsTakeover(LogicEnvironment& environment, qon::objptr_t<IPersistentStorage> storage);

  // In the first steps after an installation.
  void Begin();
  // At any start. Costs nothing unless an attempt has failed.
  void TryAgain();
  void Stop();

 private:
  qon::result_t TryNow();
  bool HasFailedForDays() const;
  qon::result_t Attempt(std::uint64_t file);
  qon::result_t TakeOver(std::uint64_t file, bool isNew);
  qon::result_t FindChangesSince(SettingsNames& changed) const;
  void SetDone(std::uint64_t file);
  void NoteSettingsLeft();

  const qon::objptr_t<IPersistentStorage> m_storage;
  // Files are known by the times at which they were written. One is new, due again, or done.
  const qon::objptr_t<IPersistentValue> m_done;
  const qon::objptr_t<IPersistentValue> m_due;
  const qon::objptr_t<IPersistentValue> m_dueSince;
  const qon::objptr_t<IPersistentValue> m_left;  // the settings after the last attempt
  std::mutex m_lock;                             // held during an attempt; guards m_tries
  std::uint32_t m_tries = 0;                     // since the start
  RetriedStep m_tryAgain;
};

}  // namespace bl
