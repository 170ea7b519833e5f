#include "reporting/model/records/pupware.h"

QON_RECORD(bl::reporting::BrowserSettingChange)
QON_RECORD(bl::reporting::BrowserSettingsChangedEvent)
QON_RECORD(bl::reporting::PupwareSystemSettingsChangedEvent)
QON_RECORD(bl::reporting::PupwareActionTrackedByOtherProgramEvent)
QON_RECORD(bl::reporting::PupwareBrowserSettingsChangedEvent)
QON_RECORD(bl::reporting::PupwareInstallationStartedEvent)
QON_RECORD(bl::reporting::InstallationAssistantProgramParametersChangedEvent)
QON_RECORD(bl::reporting::AdvertisingBlockedEvent)
QON_RECORD(bl::reporting::InstallationAssistantAdvertisingBlockedEvent)
