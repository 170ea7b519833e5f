/*
 * Puts each command struct that an action can hand to IUiExecuter through QON_RECORD, by its full
 * name.
 */
#include "wud_platform/bl/interfaces/notification_actions.h"

QON_RECORD(bl::notification_center::KnowledgeBaseCommand)
QON_RECORD(bl::notification_center::ReportCommand)
QON_RECORD(bl::notification_center::OpenFolderCommand)
QON_RECORD(bl::notification_center::LaunchVersionUpdateCommand)
QON_RECORD(bl::notification_center::NewsCommand)
