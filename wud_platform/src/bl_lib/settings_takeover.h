// Takes over the settings of an older version, which the installer leaves in "install.cfg". The
// file stays there: when first steps are due again much later, the user has other settings than
// those in it, so that they are taken over once.
//
// What fails is tried again at later starts: for three days, and as long as the settings of the
// product and the switches of its guards are as the last attempt has left them.
#pragma once

#include <string>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

// The persistent time of the file that is still to be taken over, as that has failed; 0 for none.
inline constexpr const char* kFailedTakeover = "SettingsNotTakenOver";

// A digest of the settings that the last attempt has left; empty while nobody knows.
inline qon::objptr_t<IPersistentValue> OpenSettingsLeft(
    const qon::objptr_t<IPersistentStorage>& storage) {
  return OpenPersistentValue<qon::Blob>(storage, "", "SettingsLeft", {}, kSecret);
}
// The user wants others, though they may be the same: no settings have this digest.
inline void ForgetOldSettings(const qon::objptr_t<IPersistentStorage>& storage) {
  SetPersistentValue(OpenSettingsLeft(storage), qon::Blob(1));
}

class SettingsTakeover : private LogicAccessories {
 public:
  SettingsTakeover(LogicEnvironment& environment, qon::objptr_t<IPersistentStorage> storage);

  // In the first steps after an installation.
  void Begin();
  // At any start. Costs nothing unless an attempt has failed.
  void TryAgain();
  // Somebody has set the clock, by so much: that is no time in which an attempt has failed.
  void OnClockSet(std::uint64_t difference);
  // The last chance to write down how an attempt has ended, if the disk had no room for that.
  void Stop();

 private:
  struct File {
    std::u16string path;
    std::uint64_t time = 0;  // when it was written; 0 without a file
  };

  File FindFile() const;
  void Attempt(const File& file);
  const char* FindReasonToGiveUp(std::uint64_t now, const qon::Blob& settings) const;
  qon::result_t Upgrade(const File& file) const;
  void SetDone(const File& file);
  qon::result_t NoteOutcome();
  qon::Blob DescribeSettings() const;

  const qon::objptr_t<IPersistentStorage> m_storage;
  // Times of files; 0 for none.
  const qon::objptr_t<IPersistentValue> m_done;
  const qon::objptr_t<IPersistentValue> m_failed;
  const qon::objptr_t<IPersistentValue> m_failedSince;
  const qon::objptr_t<IPersistentValue> m_left;
  RetriedStep m_noteOutcome;
};

}  // namespace bl
