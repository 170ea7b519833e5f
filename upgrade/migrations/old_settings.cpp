#include "old_settings.h"

// Gives a part its type record without making it known: it has no id to be found by.
#define PART_RECORD(Record)                                                    \
  const qon::TypeRecord& Record::Type() {                                      \
    static const qon::TypeRecord type = qon::detail::MakeTypeRecord<Record>(); \
    return type;                                                               \
  }

PART_RECORD(bl::upgrade::cQonServiceSettings)
PART_RECORD(bl::upgrade::OldDay)
PART_RECORD(bl::upgrade::OldWeek)
PART_RECORD(bl::upgrade::OldApplication)
PART_RECORD(bl::upgrade::OldWebFilter)
PART_RECORD(bl::upgrade::OldDownload)
PART_RECORD(bl::upgrade::OldParCtlUser)
PART_RECORD(bl::upgrade::OldParCtlGeneral)

QON_RECORD(bl::upgrade::cQonSettingsHolder)
QON_RECORD(bl::upgrade::PersistentBytes)
QON_RECORD(bl::upgrade::OldWebToolBarUserSettings)
QON_RECORD(bl::upgrade::OldWebToolBarSettings)
QON_RECORD(bl::upgrade::OldWebSite)
QON_RECORD(bl::upgrade::OldestParCtlUserSettings)
QON_RECORD(bl::upgrade::OldParCtlUserSettings)
QON_RECORD(bl::upgrade::OldestParCtlSettings)
QON_RECORD(bl::upgrade::OldParCtlSettings)
