CREATE TABLE "AggregatedDailyProtectionStatistics" ("threats" integer not null,
  "vulnerabilities" integer not null,
  "neutralized" integer not null,
  "totalScanned" integer not null,
  "malwareUrlsAllowed" integer not null,
  "malwareUrlsBlocked" integer not null,
  "phishingUrlsAllowed" integer not null,
  "phishingUrlsBlocked" integer not null,
  "urlsScanned" integer not null,
  "spamDetected" integer not null,
  "spamChecked" integer not null,
  "bannerBlocked" integer not null,
  "bannerChecked" integer not null,
  "networkAttackBlocked" integer not null,
  "applicationBlocked" integer not null,
  "dntSocialNetworksRequests" integer not null,
  "dntWebAnalyticsRequests" integer not null,
  "dntAdAgencyRequests" integer not null,
  "dntWebBugsRequests" integer not null,
  "interval" integer not null);
CREATE TABLE "AntiBannerUrlDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "appName" text not null,
  "url" text not null,
  "site" text not null,
  "localDate" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references AntibannerResultEnum(value),
  foreign key(detectType) references AntibannerDetectTypeEnum(value));
CREATE TABLE "Antibanner" ("tableId" integer not null primary key);
CREATE TABLE "AntibannerDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntibannerResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntibannerTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "AntibannerTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "AntimalwareActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntimalwareCleanDecisionReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntimalwareProcessingFailureReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntimalwareScanFailureReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntimalwareSkipReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "Antispam" ("tableId" integer not null primary key);
CREATE TABLE "AntispamAlgorithmEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntispamMalwareDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntispamMalwareLinkDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "url" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references AntispamMessageProcessedResultEnum(value),
  foreign key(detectType) references AntispamMalwareDetectTypeEnum(value));
CREATE TABLE "AntispamMessageCategoryEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntispamMessageProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "category" integer not null,
  "algorithm" integer not null,
  "sender" text not null,
  "subject" text not null,
  "messageId" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(category) references AntispamMessageCategoryEnum(value),
  foreign key(algorithm) references AntispamAlgorithmEnum(value));
CREATE TABLE "AntispamMessageProcessedResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntispamPhishingDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "AntispamPhishingLinkDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "url" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references AntispamMessageProcessedResultEnum(value),
  foreign key(detectType) references AntispamPhishingDetectTypeEnum(value));
CREATE TABLE "AntispamTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "AntispamTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "ApplicationControl" ("tableId" integer not null primary key);
CREATE TABLE "ApplicationControlActionProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "result" integer not null,
  "objectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ApplicationControlApplicationActionEnum(value),
  foreign key(result) references ApplicationControlResultEnum(value));
CREATE TABLE "ApplicationControlAdwareProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references ApplicationControlAdwareProcessedResultEnum(value));
CREATE TABLE "ApplicationControlAdwareProcessedResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlApplicationActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlGroupChangeActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlGroupChangeReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlGroupChangedEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "reason" integer not null,
  "acgroup" integer not null,
  "detectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ApplicationControlGroupChangeActionEnum(value),
  foreign key(reason) references ApplicationControlGroupChangeReasonEnum(value),
  foreign key(acgroup) references ApplicationControlGroupEnum(value));
CREATE TABLE "ApplicationControlGroupEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlMalwareProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references ApplicationControlMalwareProcessedResultEnum(value));
CREATE TABLE "ApplicationControlMalwareProcessedResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlRiskwareProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references ApplicationControlRiskwareProcessedResultEnum(value));
CREATE TABLE "ApplicationControlRiskwareProcessedResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlSuspicionProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references ApplicationControlSuspicionProcessedResultEnum(value));
CREATE TABLE "ApplicationControlSuspicionProcessedResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ApplicationControlTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "ApplicationControlTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "BasesTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "CustomScanObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "CustomScanObjects" ("taskId" integer not null,
  "name" text not null,
  "type" integer not null,
  foreign key(type) references CustomScanObjectTypeEnum(value));
CREATE TABLE "DORQ" ("tableId" integer not null primary key);
CREATE TABLE "DailyProtectionStatistics" ("threats" integer not null,
  "vulnerabilities" integer not null,
  "neutralized" integer not null,
  "totalScanned" integer not null,
  "malwareUrlsAllowed" integer not null,
  "malwareUrlsBlocked" integer not null,
  "phishingUrlsAllowed" integer not null,
  "phishingUrlsBlocked" integer not null,
  "urlsScanned" integer not null,
  "spamDetected" integer not null,
  "spamChecked" integer not null,
  "bannerBlocked" integer not null,
  "bannerChecked" integer not null,
  "networkAttackBlocked" integer not null,
  "applicationBlocked" integer not null,
  "dntSocialNetworksRequests" integer not null,
  "dntWebAnalyticsRequests" integer not null,
  "dntAdAgencyRequests" integer not null,
  "dntWebBugsRequests" integer not null,
  "interval" integer not null);
CREATE TABLE "DefaultDenyActualStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "state" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(state) references DefaultDenyActualStateEnum(value));
CREATE TABLE "DefaultDenyActualStateEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DefaultDenyApplicationStartBlockedEvent" ("TaskEvent_id" integer not null primary key,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "DefaultDenyInventoryScanStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "state" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(state) references OnDemandTaskStateEnum(value));
CREATE TABLE "DefaultDenyModeChangeReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DefaultDenyModeChangedEvent" ("TaskEvent_id" integer not null primary key,
  "modeChangeReason" integer not null,
  "enabled" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(modeChangeReason) references DefaultDenyModeChangeReasonEnum(value));
CREATE TABLE "DefaultDenyModuleLoadBlockedEvent" ("TaskEvent_id" integer not null primary key,
  "module" text not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "DoNotTrack" ("tableId" integer not null primary key);
CREATE TABLE "DoNotTrackResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DoNotTrackTrackingBlockEvent" ("TaskEvent_id" integer not null primary key,
  "navigatedUrl" text not null,
  "trackingServiceName" text not null,
  "trackingServiceCategory" integer not null,
  "trackingServiceRequestUrl" text not null,
  "result" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(trackingServiceCategory) references DoNotTrackTrackingServiceCategoryEnum(value),
  foreign key(result) references DoNotTrackResultEnum(value));
CREATE TABLE "DoNotTrackTrackingServiceCategoryEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DorqDeviceTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DorqLoginEvent" ("TaskEvent_id" integer not null primary key,
  "browser" integer,
  "os" integer,
  "device" integer,
  "cityName" text,
  "countryName" text,
  "loginTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(browser) references DorqWebBrowserTypeEnum(value),
  foreign key(os) references DorqOSTypeEnum(value),
  foreign key(device) references DorqDeviceTypeEnum(value));
CREATE TABLE "DorqOSTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "DorqWebBrowserTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "EventSeverityEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "Ferrin" ("tableId" integer not null primary key);
CREATE TABLE "FerrinBrowserTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FerrinCertificateVerdictEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FerrinDnsHijackDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "domainName" text not null,
  "ipAddress" text not null,
  "actionType" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(actionType) references FerrinDnsProtectionActionTypeEnum(value));
CREATE TABLE "FerrinDnsProtectionActionTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FerrinPhishingDetectSourceEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FerrinPhishingUrlDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "url" text not null,
  "browserType" integer not null,
  "detectSource" integer not null,
  "blocked" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(browserType) references FerrinBrowserTypeEnum(value),
  foreign key(detectSource) references FerrinPhishingDetectSourceEnum(value));
CREATE TABLE "FerrinTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "FerrinTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "FerrinUntrustedCertificateDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "url" text not null,
  "browserType" integer not null,
  "extendedVerdict" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(browserType) references FerrinBrowserTypeEnum(value),
  foreign key(extendedVerdict) references FerrinCertificateVerdictEnum(value));
CREATE TABLE "FerrinVulnerabilityDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "reason" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(reason) references FerrinVulnerabilityReasonEnum(value));
CREATE TABLE "FerrinVulnerabilityReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "Firewall" ("tableId" integer not null primary key);
CREATE TABLE "FirewallDirectionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FirewallNetworkPacketProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "protocol" integer not null,
  "direction" integer not null,
  "result" integer not null,
  "remoteIP" text not null,
  "localIP" text not null,
  "remotePort" integer not null,
  "localPort" integer not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(protocol) references FirewallNetworkProtocolEnum(value),
  foreign key(direction) references FirewallDirectionEnum(value),
  foreign key(result) references FirewallResult(value));
CREATE TABLE "FirewallNetworkProtocolEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FirewallResult" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "FirewallStartupActivityNotControlledEvent" ("TaskEvent_id" integer not null primary key,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "FirewallTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "FirewallTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "InstallationAssistantAdvertisingBlockedEvent" ("TaskEvent_id" integer not null primary key,
  "uniquePid" text not null,
  "appName" text not null,
  "appPath" text not null,
  "domain" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "InstallationAssistantProgramParametersChangedEvent" ("TaskEvent_id" integer not null primary key,
  "appName" text not null,
  "appPath" text not null,
  "numberOfChangedParameters" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "InstantMessageMalwareDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "url" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references InstantMessengerMonitorResultEnum(value),
  foreign key(detectType) references InstantMessengerMonitorMalwareDetectTypeEnum(value));
CREATE TABLE "InstantMessagePhishingDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "url" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references InstantMessengerMonitorResultEnum(value),
  foreign key(detectType) references InstantMessengerMonitorPhishingDetectTypeEnum(value));
CREATE TABLE "InstantMessenger" ("tableId" integer not null primary key);
CREATE TABLE "InstantMessengerMonitorMalwareDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "InstantMessengerMonitorPhishingDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "InstantMessengerMonitorResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "InstantMessengerTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "InstantMessengerTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "MailAV" ("tableId" integer not null primary key);
CREATE TABLE "MailAVActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MailAVArchiveObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "archiverName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value));
CREATE TABLE "MailAVCleanObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value));
CREATE TABLE "MailAVInfectedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "detectName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value));
CREATE TABLE "MailAVInfectedObjectNotProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "detectName" text not null,
  "failureReason" integer not null,
  "action" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value),
  foreign key(failureReason) references MailAVNotProcessedReasonEnum(value),
  foreign key(action) references MailAVActionEnum(value));
CREATE TABLE "MailAVInfectedObjectProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "detectName" text not null,
  "action" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value),
  foreign key(action) references MailAVActionEnum(value));
CREATE TABLE "MailAVNotProcessedReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MailAVObjectScanFailedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "failureReason" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value),
  foreign key(failureReason) references MailAVScanFailureReasonEnum(value));
CREATE TABLE "MailAVObjectSkippedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "skipReason" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value),
  foreign key(skipReason) references MailAVSkipReasonEnum(value));
CREATE TABLE "MailAVObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MailAVPackedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "packerName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value));
CREATE TABLE "MailAVScanFailureReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MailAVSkipReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MailAVSuspiciousObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectBody" text not null,
  "detectName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MailAVObjectTypeEnum(value));
CREATE TABLE "MailAVTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "MailAVTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "MalwareTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackup" ("tableId" integer not null primary key);
CREATE TABLE "MireBackupActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackupErrorEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "path" text not null,
  "size" integer not null,
  "errorReason" integer not null,
  "errorCode" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MireBackupObjectTypeEnum(value),
  foreign key(errorReason) references MireBackupErrorReasonEnum(value));
CREATE TABLE "MireBackupErrorReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackupObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackupRestoreActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackupRestoreTaskEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "path" text not null,
  "size" integer not null,
  "action" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MireBackupObjectTypeEnum(value),
  foreign key(action) references MireBackupRestoreActionEnum(value));
CREATE TABLE "MireBackupTaskEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "path" text not null,
  "size" integer not null,
  "action" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references MireBackupObjectTypeEnum(value),
  foreign key(action) references MireBackupActionEnum(value));
CREATE TABLE "MireBackupTaskResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MireBackupTaskStatisticsEvent" ("TaskEvent_id" integer not null primary key,
  "taskType" integer not null,
  "taskName" text not null,
  "taskState" integer not null,
  "result" integer,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskType) references MireBackupTaskTypeEnum(value),
  foreign key(taskState) references OnDemandTaskStateEnum(value),
  foreign key(result) references MireBackupTaskResultEnum(value));
CREATE TABLE "MireBackupTaskTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "MonitoringTaskStateEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "NetworkAttackBlocker" ("tableId" integer not null primary key);
CREATE TABLE "NetworkAttackBlockerProtocol" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "NetworkAttackBlockerReaction" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "NetworkAttackBlockerTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "NetworkAttackBlockerTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "NetworkAttackEvent" ("TaskEvent_id" integer not null primary key,
  "attackerIP" text not null,
  "localPort" integer,
  "attackDescription" text not null,
  "protocol" integer not null,
  "reaction" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(protocol) references NetworkAttackBlockerProtocol(value),
  foreign key(reaction) references NetworkAttackBlockerReaction(value));
CREATE TABLE "OAS" ("tableId" integer not null primary key);
CREATE TABLE "OASArchiveObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "archiverName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value));
CREATE TABLE "OASCleanObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "decisionReason" integer,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value),
  foreign key(decisionReason) references AntimalwareCleanDecisionReasonEnum(value));
CREATE TABLE "OASInfectedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "isInformational" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value));
CREATE TABLE "OASInfectedObjectNotProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "failureReason" integer not null,
  "action" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value),
  foreign key(failureReason) references AntimalwareProcessingFailureReasonEnum(value),
  foreign key(action) references AntimalwareActionEnum(value));
CREATE TABLE "OASInfectedObjectProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "action" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value),
  foreign key(action) references AntimalwareActionEnum(value));
CREATE TABLE "OASObjectScanFailedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "failureReason" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value),
  foreign key(failureReason) references AntimalwareScanFailureReasonEnum(value));
CREATE TABLE "OASObjectSkippedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "skipReason" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value),
  foreign key(skipReason) references AntimalwareSkipReasonEnum(value));
CREATE TABLE "OASObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "OASPackedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "packerName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value));
CREATE TABLE "OASSuspiciousObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "appName" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references OASObjectTypeEnum(value));
CREATE TABLE "OASTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "OASTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "ODS" ("tableId" integer not null primary key);
CREATE TABLE "ODSArchiveObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "archiverName" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value));
CREATE TABLE "ODSCleanObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "decisionReason" integer,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value),
  foreign key(decisionReason) references AntimalwareCleanDecisionReasonEnum(value));
CREATE TABLE "ODSInfectedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "isInformational" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value));
CREATE TABLE "ODSInfectedObjectNotProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "failureReason" integer not null,
  "action" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value),
  foreign key(failureReason) references AntimalwareProcessingFailureReasonEnum(value),
  foreign key(action) references AntimalwareActionEnum(value));
CREATE TABLE "ODSInfectedObjectProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "action" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value),
  foreign key(action) references AntimalwareActionEnum(value));
CREATE TABLE "ODSObjectScanFailedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "failureReason" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value),
  foreign key(failureReason) references AntimalwareScanFailureReasonEnum(value));
CREATE TABLE "ODSObjectSkippedEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "skipReason" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value),
  foreign key(skipReason) references AntimalwareSkipReasonEnum(value));
CREATE TABLE "ODSObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ODSPackedObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "packerName" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value));
CREATE TABLE "ODSScanTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ODSSuspiciousObjectFoundEvent" ("TaskEvent_id" integer not null primary key,
  "objectType" integer not null,
  "objectPath" text not null,
  "detectName" text not null,
  "recordId" integer not null,
  "recordRevision" integer not null,
  "recordType" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(objectType) references ODSObjectTypeEnum(value));
CREATE TABLE "ODSTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "ODSTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  "taskId" integer not null,
  "scanType" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references OnDemandTaskStateEnum(value),
  foreign key(scanType) references ODSScanTypeEnum(value));
CREATE TABLE "ODSTaskStatisticsEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "taskName" text not null,
  "finishTime" integer,
  "basesReleaseDate" integer not null,
  "taskState" integer not null,
  "scanType" integer not null,
  "threats" integer not null,
  "vulnerabilities" integer not null,
  "cured" integer not null,
  "deleted" integer not null,
  "quarantined" integer not null,
  "untreated" integer not null,
  "totalScanned" integer not null,
  "basesType" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references OnDemandTaskStateEnum(value),
  foreign key(scanType) references ODSScanTypeEnum(value),
  foreign key(basesType) references BasesTypeEnum(value));
CREATE TABLE "OnDemandTaskStateEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControl" ("tableId" integer not null primary key);
CREATE TABLE "ParentalControlAppControlEndActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlAppControlStartActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlApplicationControlAppFinishEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "uuid" text not null,
  "appId" integer not null,
  "appName" text not null,
  "appPath" text not null,
  "startTime" integer not null,
  "stopTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlAppControlEndActionEnum(value));
CREATE TABLE "ParentalControlApplicationControlAppStartEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "uuid" text not null,
  "startTime" integer not null,
  "appId" integer not null,
  "appName" text not null,
  "appPath" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlAppControlStartActionEnum(value));
CREATE TABLE "ParentalControlApplicationUsageStatistics" ("userName" text not null,
  "uuid" text not null,
  "lastWorkTime" integer not null,
  "stopTime" integer,
  "startAction" integer not null,
  "endAction" integer,
  "appId" integer not null,
  "appName" text not null,
  "appPath" text not null,
  "startTime" integer not null,
  foreign key(startAction) references ParentalControlAppControlStartActionEnum(value),
  foreign key(endAction) references ParentalControlAppControlEndActionEnum(value));
CREATE TABLE "ParentalControlComputerControlEndActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlComputerControlSessionEndEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "uuid" text not null,
  "startTime" integer not null,
  "stopTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlComputerControlEndActionEnum(value));
CREATE TABLE "ParentalControlComputerControlSessionStartEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "uuid" text not null,
  "startTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlComputerControlStartActionEnum(value));
CREATE TABLE "ParentalControlComputerControlStartActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlComputerUsageStatistics" ("userName" text not null,
  "uuid" text not null,
  "lastWorkTime" integer not null,
  "stopTime" integer,
  "startAction" integer not null,
  "endAction" integer,
  "startTime" integer not null,
  foreign key(startAction) references ParentalControlComputerControlStartActionEnum(value),
  foreign key(endAction) references ParentalControlComputerControlEndActionEnum(value));
CREATE TABLE "ParentalControlDownloadActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlFileContentCategoryEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlFileDownloadEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "filename" text not null,
  "extension" text not null,
  "url" text not null,
  "domain" text not null,
  "contentCategory" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlDownloadActionEnum(value),
  foreign key(contentCategory) references ParentalControlFileContentCategoryEnum(value));
CREATE TABLE "ParentalControlInstantMessageEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "contactId" text not null,
  "direction" integer not null,
  "protocol" integer not null,
  "messageText" text not null,
  "keywords" text not null,
  "personalInfo" text not null,
  "appId" integer not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlMessageActionEnum(value),
  foreign key(direction) references ParentalControlMessageDirectionEnum(value),
  foreign key(protocol) references ParentalControlMessageProtocolEnum(value));
CREATE TABLE "ParentalControlInternetControlEndActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlInternetControlStartActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlInternetSessionEndEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "uuid" text not null,
  "httpRequests" integer not null,
  "startTime" integer not null,
  "stopTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlInternetControlEndActionEnum(value));
CREATE TABLE "ParentalControlInternetSessionStartedEvent" ("TaskEvent_id" integer not null primary key,
  "userName" text not null,
  "uuid" text not null,
  "startTime" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "ParentalControlInternetUsageStatistics" ("userName" text not null,
  "uuid" text not null,
  "lastWorkTime" integer not null,
  "stopTime" integer,
  "startAction" integer not null,
  "endAction" integer,
  "startTime" integer not null,
  foreign key(startAction) references ParentalControlInternetControlStartActionEnum(value),
  foreign key(endAction) references ParentalControlInternetControlEndActionEnum(value));
CREATE TABLE "ParentalControlKeywordsControlEvent" ("TaskEvent_id" integer not null primary key,
  "userName" text not null,
  "recipient" text not null,
  "keyword" text not null,
  "protocol" integer not null,
  "direction" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(protocol) references ParentalControlMessageProtocolEnum(value),
  foreign key(direction) references ParentalControlMessageDirectionEnum(value));
CREATE TABLE "ParentalControlMessageActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlMessageDirectionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlMessageProtocolEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlPersonalInfoControlEvent" ("TaskEvent_id" integer not null primary key,
  "userName" text not null,
  "recipient" text not null,
  "personalInfo" text not null,
  "keyword" text not null,
  "protocol" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(protocol) references ParentalControlMessageProtocolEnum(value));
CREATE TABLE "ParentalControlSocialNetworkMessageEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "contactId" text not null,
  "direction" integer not null,
  "protocol" integer not null,
  "messageText" text not null,
  "keywords" text not null,
  "personalInfo" text not null,
  "contactAlias" text not null,
  "subjectText" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlMessageActionEnum(value),
  foreign key(direction) references ParentalControlMessageDirectionEnum(value),
  foreign key(protocol) references ParentalControlMessageProtocolEnum(value));
CREATE TABLE "ParentalControlWebSiteEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "userName" text not null,
  "url" text not null,
  "domain" text not null,
  "categories" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references ParentalControlWebsiteActionEnum(value));
CREATE TABLE "ParentalControlWebSiteStatistics" ("userName" text not null,
  "domain" text not null,
  "categories" integer not null,
  "allowedRequests" integer not null,
  "blockedRequests" integer not null,
  "interval" integer not null);
CREATE TABLE "ParentalControlWebsiteActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ParentalControlWebsiteCategoryEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "ProtectionStatistics" ("threats" integer not null,
  "vulnerabilities" integer not null,
  "neutralized" integer not null,
  "totalScanned" integer not null,
  "malwareUrlsAllowed" integer not null,
  "malwareUrlsBlocked" integer not null,
  "phishingUrlsAllowed" integer not null,
  "phishingUrlsBlocked" integer not null,
  "urlsScanned" integer not null,
  "spamDetected" integer not null,
  "spamChecked" integer not null,
  "bannerBlocked" integer not null,
  "bannerChecked" integer not null,
  "networkAttackBlocked" integer not null,
  "applicationBlocked" integer not null,
  "dntSocialNetworksRequests" integer not null,
  "dntWebAnalyticsRequests" integer not null,
  "dntAdAgencyRequests" integer not null,
  "dntWebBugsRequests" integer not null);
CREATE TABLE "Pupware" ("tableId" integer not null primary key);
CREATE TABLE "PupwareActionTrackedByOtherProgramEvent" ("TaskEvent_id" integer not null primary key,
  "pupwarePath" text not null,
  "pupwarePid" integer not null,
  "pupwareName" text not null,
  "eventsCount" integer not null,
  "interval" integer not null,
  "firstEventTimestamp" integer not null,
  "lastEventTimestamp" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "PupwareBrowserSettingsChangedEvent" ("TaskEvent_id" integer not null primary key,
  "pupwarePath" text not null,
  "pupwarePid" integer not null,
  "pupwareName" text not null,
  "result" integer not null,
  "browser" integer not null,
  "settingsType" integer not null,
  "oldValue" text not null,
  "newValue" text not null,
  "extensionPath" text not null,
  "eventsCount" integer not null,
  "interval" integer not null,
  "firstEventTimestamp" integer not null,
  "lastEventTimestamp" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references PupwareSettingsChangeResultEnum(value),
  foreign key(browser) references PupwareBrowserTypeEnum(value),
  foreign key(settingsType) references PupwareBrowserSettingsTypeEnum(value));
CREATE TABLE "PupwareBrowserSettingsTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "PupwareBrowserTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "PupwareInstallationStartedEvent" ("TaskEvent_id" integer not null primary key,
  "pupwarePath" text not null,
  "pupwarePid" integer not null,
  "pupwareName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "PupwareSettingsChangeResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "PupwareSystemSettingsChangedEvent" ("TaskEvent_id" integer not null primary key,
  "pupwarePath" text not null,
  "pupwarePid" integer not null,
  "pupwareName" text not null,
  "result" integer not null,
  "changeType" integer not null,
  "settingName" text not null,
  "oldValue" text not null,
  "newValue" text not null,
  "eventsCount" integer not null,
  "interval" integer not null,
  "firstEventTimestamp" integer not null,
  "lastEventTimestamp" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references PupwareSettingsChangeResultEnum(value),
  foreign key(changeType) references PupwareSystemSettingsTypeEnum(value));
CREATE TABLE "PupwareSystemSettingsTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "RollbackResultCodeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "RollbackTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "RollbackTaskFinishedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "duration" integer not null,
  "error" integer,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references RollbackResultCodeEnum(value),
  foreign key(error) references UpdaterErrorCodeEnum(value));
CREATE TABLE "RollbackTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references OnDemandTaskStateEnum(value));
CREATE TABLE "StageTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "SystemWatcher" ("tableId" integer not null primary key);
CREATE TABLE "SystemWatcherActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "SystemWatcherMalwareProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references SystemWatcherActionEnum(value));
CREATE TABLE "SystemWatcherRollbackProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "infectedObjectName" text not null,
  "detectName" text not null,
  "rolledBackObjectName" text not null,
  "appName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references SystemWatcherRollbackResultEnum(value));
CREATE TABLE "SystemWatcherRollbackResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "SystemWatcherTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "SystemWatcherTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "TaskEvent" ("id" integer not null primary key,
  "tableId" integer not null,
  "severity" integer not null,
  "timestamp" integer not null,
  foreign key(tableId) references TaskEventEnum(value),
  foreign key(severity) references EventSeverityEnum(value));
CREATE TABLE "TaskEventEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "TaskState" ("tableId" integer not null primary key);
CREATE TABLE "TaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskId" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references TaskStateEnum(value));
CREATE TABLE "TaskStateEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "Updater" ("tableId" integer not null primary key);
CREATE TABLE "UpdaterComponentNotUpdatedEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "UpdaterComponentNotUpdatedEvent" ("TaskEvent_id" integer not null primary key,
  "reason" integer not null,
  "component" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(reason) references UpdaterComponentNotUpdatedEnum(value));
CREATE TABLE "UpdaterConnectingHostEvent" ("TaskEvent_id" integer not null primary key,
  "hostIP" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "UpdaterDNSResolvedEvent" ("TaskEvent_id" integer not null primary key,
  "url" text not null,
  "ip" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "UpdaterErrorCodeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "UpdaterFileActionEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "UpdaterFileDownloadedEvent" ("TaskEvent_id" integer not null primary key,
  "url" text not null,
  "size" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "UpdaterFileUpdatedEvent" ("TaskEvent_id" integer not null primary key,
  "action" integer not null,
  "file" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(action) references UpdaterFileActionEnum(value));
CREATE TABLE "UpdaterProxySelectedEvent" ("TaskEvent_id" integer not null primary key,
  "proxy" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "UpdaterResultCodeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "UpdaterRuntimeErrorEvent" ("TaskEvent_id" integer not null primary key,
  "resource" text not null,
  "error" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(error) references UpdaterErrorCodeEnum(value));
CREATE TABLE "UpdaterSourceSelectedEvent" ("TaskEvent_id" integer not null primary key,
  "sourceType" integer not null,
  "url" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(sourceType) references UpdaterSourceTypeEnum(value));
CREATE TABLE "UpdaterSourceTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "UpdaterStageChangedEvent" ("TaskEvent_id" integer not null primary key,
  "stage" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(stage) references StageTypeEnum(value));
CREATE TABLE "UpdaterTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "UpdaterTaskFinishedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "downloadedSizeTotal" integer not null,
  "downloadSpeed" integer not null,
  "duration" integer not null,
  "error" integer,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references UpdaterResultCodeEnum(value),
  foreign key(error) references UpdaterErrorCodeEnum(value));
CREATE TABLE "UpdaterTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references OnDemandTaskStateEnum(value));
CREATE TABLE "UpdaterTaskStatisticsEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "downloadedSizeTotal" integer not null,
  "downloadSpeed" integer not null,
  "progress" integer not null,
  "taskId" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references OnDemandTaskStateEnum(value));
CREATE TABLE "Version" ("schemaVersion" text not null,
  "productVersion" text not null);
CREATE TABLE "WebAV" ("tableId" integer not null primary key);
CREATE TABLE "WebAVMalwareTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebAVMonitorMalwareDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebAVMonitorPhishingDetectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebAVNotProcessedReasonEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebAVObjectTypeEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebAVTaskExecutionFailedEvent" ("TaskEvent_id" integer not null primary key,
  "taskId" integer not null,
  "errorCode" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE TABLE "WebAVTaskStateChangedEvent" ("TaskEvent_id" integer not null primary key,
  "taskState" integer not null,
  "taskType" text not null,
  "taskName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(taskState) references MonitoringTaskStateEnum(value));
CREATE TABLE "WebCertificateStatusEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebInfectedDownloadDetectedEvent" ("TaskEvent_id" integer not null primary key,
  "malwareType" integer not null,
  "objectType" integer not null,
  "appName" text,
  "url" text not null,
  "detectName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(malwareType) references WebAVMalwareTypeEnum(value),
  foreign key(objectType) references WebAVObjectTypeEnum(value));
CREATE TABLE "WebInfectedDownloadNotProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "malwareType" integer not null,
  "objectType" integer not null,
  "reason" integer not null,
  "appName" text,
  "url" text not null,
  "detectName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(malwareType) references WebAVMalwareTypeEnum(value),
  foreign key(objectType) references WebAVObjectTypeEnum(value),
  foreign key(reason) references WebAVNotProcessedReasonEnum(value));
CREATE TABLE "WebInfectedDownloadProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "malwareType" integer not null,
  "objectType" integer not null,
  "appName" text,
  "url" text not null,
  "detectName" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(malwareType) references WebAVMalwareTypeEnum(value),
  foreign key(objectType) references WebAVObjectTypeEnum(value));
CREATE TABLE "WebMalwareUrlProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "appName" text,
  "url" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(detectType) references WebAVMonitorMalwareDetectTypeEnum(value));
CREATE TABLE "WebPhishingUrlProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "detectType" integer not null,
  "appName" text,
  "url" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(detectType) references WebAVMonitorPhishingDetectTypeEnum(value));
CREATE TABLE "WebSiteCategories" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebSiteDetectEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "verdictSource" integer not null,
  "url" text not null,
  "categories" integer not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(verdictSource) references WebSiteVerdictSource(value));
CREATE TABLE "WebSiteVerdictSource" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebSslConnectionErrorEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WebSslConnectionEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "connectionError" integer not null,
  "domainName" text not null,
  "appName" text,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(connectionError) references WebSslConnectionErrorEnum(value));
CREATE TABLE "WebSslInvalidCertificateProcessedEvent" ("TaskEvent_id" integer not null primary key,
  "result" integer not null,
  "certificateStatus" integer not null,
  "domainName" text not null,
  "appName" text,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(result) references WevAVMonitorResultEnum(value),
  foreign key(certificateStatus) references WebCertificateStatusEnum(value));
CREATE TABLE "WevAVMonitorResultEnum" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WifiProtectionConnectToNetworkEvent" ("TaskEvent_id" integer not null primary key,
  "reason" integer not null,
  "ssid" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade,
  foreign key(reason) references WifiProtectionNetworkInsecureReason(value));
CREATE TABLE "WifiProtectionNetworkInsecureReason" ("name" text not null,
  "value" integer not null primary key);
CREATE TABLE "WifiProtectionUnsecurePasswordTransferEvent" ("TaskEvent_id" integer not null primary key,
  "domain" text not null,
  foreign key(TaskEvent_id) references TaskEvent(id) on delete cascade);
CREATE UNIQUE INDEX AggregatedDailyProtectionStatisticsIntervalIndex on AggregatedDailyProtectionStatistics(interval);
CREATE INDEX AntiBannerUrlDetectedEventLocalDateIndex on AntiBannerUrlDetectedEvent(localDate);
CREATE INDEX AntiBannerUrlDetectedEventSiteIndex on AntiBannerUrlDetectedEvent(site);
CREATE INDEX AntispamMessageProcessedEventMessageIdIndex on AntispamMessageProcessedEvent(messageId);
CREATE INDEX ApplicationControlGroupChangedEventAppPathIndex on ApplicationControlGroupChangedEvent(appPath);
CREATE UNIQUE INDEX DailyProtectionStatisticsIntervalIndex on DailyProtectionStatistics(interval);
CREATE INDEX DoNotTrackTrackingBlockEventNavigatedUrlIndex on DoNotTrackTrackingBlockEvent(navigatedUrl);
CREATE INDEX DoNotTrackTrackingBlockEventServiceCategoryIndex on DoNotTrackTrackingBlockEvent(trackingServiceCategory);
CREATE INDEX DoNotTrackTrackingBlockEventServiceNameIndex on DoNotTrackTrackingBlockEvent(trackingServiceName);
CREATE UNIQUE INDEX InstallationAssistantAdvertisingBlockedEventIndex on InstallationAssistantAdvertisingBlockedEvent(uniquePid);
CREATE INDEX MireBackupErrorEventTaskIdIndex on MireBackupErrorEvent(taskId);
CREATE INDEX MireBackupRestoreTaskEventTaskIdIndex on MireBackupRestoreTaskEvent(taskId);
CREATE INDEX MireBackupTaskEventTaskIdIndex on MireBackupTaskEvent(taskId);
CREATE INDEX MireBackupTaskStatisticsEventTaskIdIndex on MireBackupTaskStatisticsEvent(taskId);
CREATE INDEX ODSArchiveObjectFoundEventTaskIdIndex on ODSArchiveObjectFoundEvent(taskId);
CREATE INDEX ODSCleanObjectFoundEventTaskIdIndex on ODSCleanObjectFoundEvent(taskId);
CREATE INDEX ODSInfectedObjectFoundEventTaskIdIndex on ODSInfectedObjectFoundEvent(taskId);
CREATE INDEX ODSInfectedObjectNotProcessedEventTaskIdIndex on ODSInfectedObjectNotProcessedEvent(taskId);
CREATE INDEX ODSInfectedObjectProcessedEventTaskIdIndex on ODSInfectedObjectProcessedEvent(taskId);
CREATE INDEX ODSObjectScanFailedEventTaskIdIndex on ODSObjectScanFailedEvent(taskId);
CREATE INDEX ODSObjectSkippedEventTaskIdIndex on ODSObjectSkippedEvent(taskId);
CREATE INDEX ODSPackedObjectFoundEventTaskIdIndex on ODSPackedObjectFoundEvent(taskId);
CREATE INDEX ODSSuspiciousObjectFoundEventTaskIdIndex on ODSSuspiciousObjectFoundEvent(taskId);
CREATE INDEX ParentalControlApplicationUsageStatisticsUserIndex on ParentalControlApplicationUsageStatistics(userName);
CREATE UNIQUE INDEX ParentalControlApplicationUsageStatisticsUuidIndex on ParentalControlApplicationUsageStatistics(uuid);
CREATE INDEX ParentalControlComputerUsageStatisticsUserIndex on ParentalControlComputerUsageStatistics(userName);
CREATE UNIQUE INDEX ParentalControlComputerUsageStatisticsUuidIndex on ParentalControlComputerUsageStatistics(uuid);
CREATE INDEX ParentalControlFileDownloadEventUserIndex on ParentalControlFileDownloadEvent(userName);
CREATE INDEX ParentalControlInstantMessageEventContactIndex on ParentalControlInstantMessageEvent(contactId);
CREATE INDEX ParentalControlInstantMessageEventUserIndex on ParentalControlInstantMessageEvent(userName);
CREATE INDEX ParentalControlInternetUsageStatisticsUserIndex on ParentalControlInternetUsageStatistics(userName);
CREATE UNIQUE INDEX ParentalControlInternetUsageStatisticsUuidIndex on ParentalControlInternetUsageStatistics(uuid);
CREATE INDEX ParentalControlKeywordEventUserIndex on ParentalControlKeywordsControlEvent(userName);
CREATE INDEX ParentalControlPersonalInfoEventUserIndex on ParentalControlPersonalInfoControlEvent(userName);
CREATE INDEX ParentalControlSocialNetworkMessageEventContactIndex on ParentalControlSocialNetworkMessageEvent(contactId);
CREATE INDEX ParentalControlSocialNetworkMessageEventUserIndex on ParentalControlSocialNetworkMessageEvent(userName);
CREATE INDEX ParentalControlWebSiteStatisticsCategoriesIndex on ParentalControlWebSiteStatistics(categories);
CREATE INDEX ParentalControlWebSiteStatisticsUserIndex on ParentalControlWebSiteStatistics(userName);
CREATE INDEX TaskEventTableIdIndex on TaskEvent(tableId);
CREATE INDEX TaskEventTimstampIndex on TaskEvent(timestamp);
CREATE INDEX TaskStateChangedEventTaskTypeIndex on TaskStateChangedEvent(taskType);
CREATE INDEX UpdaterComponentNotUpdatedEventTaskIdIndex on UpdaterComponentNotUpdatedEvent(taskId);
CREATE INDEX UpdaterConnectingHostEventTaskIdIndex on UpdaterConnectingHostEvent(taskId);
CREATE INDEX UpdaterDNSResolvedEventTaskIdIndex on UpdaterDNSResolvedEvent(taskId);
CREATE INDEX UpdaterFileDownloadedEventTaskIdIndex on UpdaterFileDownloadedEvent(taskId);
CREATE INDEX UpdaterFileUpdatedEventTaskIdIndex on UpdaterFileUpdatedEvent(taskId);
CREATE INDEX UpdaterProxySelectedEventTaskIdIndex on UpdaterProxySelectedEvent(taskId);
CREATE INDEX UpdaterRuntimeErrorEventTaskIdIndex on UpdaterRuntimeErrorEvent(taskId);
CREATE INDEX UpdaterSourceSelectedEventTaskIdIndex on UpdaterSourceSelectedEvent(taskId);
CREATE INDEX UpdaterStageChangedEventTaskIdIndex on UpdaterStageChangedEvent(taskId);
insert into AntibannerDetectTypeEnum values ('WhiteDatabase',1);
insert into AntibannerDetectTypeEnum values ('BlackDatabase',2);
insert into AntibannerDetectTypeEnum values ('WhiteUserList',3);
insert into AntibannerDetectTypeEnum values ('BlackUserList',4);
insert into AntibannerDetectTypeEnum values ('BlackHeuristic',6);
insert into AntibannerResultEnum values ('Allowed',16);
insert into AntibannerResultEnum values ('Blocked',32);
insert into AntimalwareActionEnum values ('Backup',1);
insert into AntimalwareActionEnum values ('Delete',2);
insert into AntimalwareActionEnum values ('Cure',3);
insert into AntimalwareActionEnum values ('DeleteOnReboot',4);
insert into AntimalwareActionEnum values ('CureOnReboot',5);
insert into AntimalwareActionEnum values ('AddToExclusion',6);
insert into AntimalwareActionEnum values ('Skip',7);
insert into AntimalwareCleanDecisionReasonEnum values ('CleanByVaskor',0);
insert into AntimalwareCleanDecisionReasonEnum values ('CleanByZolvet',1);
insert into AntimalwareCleanDecisionReasonEnum values ('CleanByNyq',2);
insert into AntimalwareCleanDecisionReasonEnum values ('Unchanged',3);
insert into AntimalwareProcessingFailureReasonEnum values ('ReadError',0);
insert into AntimalwareProcessingFailureReasonEnum values ('WriteError',1);
insert into AntimalwareProcessingFailureReasonEnum values ('WriteProtected',2);
insert into AntimalwareProcessingFailureReasonEnum values ('AccessDenied',3);
insert into AntimalwareProcessingFailureReasonEnum values ('ReadOnly',4);
insert into AntimalwareProcessingFailureReasonEnum values ('Locked',5);
insert into AntimalwareProcessingFailureReasonEnum values ('OutOfSpace',6);
insert into AntimalwareProcessingFailureReasonEnum values ('DeviceNotReady',7);
insert into AntimalwareProcessingFailureReasonEnum values ('NotFound',8);
insert into AntimalwareProcessingFailureReasonEnum values ('CopyFailed',9);
insert into AntimalwareProcessingFailureReasonEnum values ('NotCurable',10);
insert into AntimalwareProcessingFailureReasonEnum values ('Postponed',11);
insert into AntimalwareProcessingFailureReasonEnum values ('Cancelled',12);
insert into AntimalwareProcessingFailureReasonEnum values ('Other',13);
insert into AntimalwareScanFailureReasonEnum values ('Corrupted',0);
insert into AntimalwareScanFailureReasonEnum values ('PasswordProtected',1);
insert into AntimalwareScanFailureReasonEnum values ('NoMemory',2);
insert into AntimalwareScanFailureReasonEnum values ('Cancelled',3);
insert into AntimalwareScanFailureReasonEnum values ('TimedOut',4);
insert into AntimalwareScanFailureReasonEnum values ('Other',5);
insert into AntimalwareSkipReasonEnum values ('ReportOnly',0);
insert into AntimalwareSkipReasonEnum values ('AlreadyScanned',1);
insert into AntimalwareSkipReasonEnum values ('SkipedByUser',2);
insert into AntimalwareSkipReasonEnum values ('SystemCritical',3);
insert into AntimalwareSkipReasonEnum values ('ExcludedBySignature',4);
insert into AntimalwareSkipReasonEnum values ('ExcludedBySize',5);
insert into AntimalwareSkipReasonEnum values ('ExcludedByType',6);
insert into AntimalwareSkipReasonEnum values ('ExcludedByMask',7);
insert into AntispamAlgorithmEnum values ('Nothing',-100);
insert into AntispamAlgorithmEnum values ('AddedToWhiteRecipient',-3);
insert into AntispamAlgorithmEnum values ('HasBeenTrained',-2);
insert into AntispamAlgorithmEnum values ('Training',-1);
insert into AntispamAlgorithmEnum values ('NeedTraining',0);
insert into AntispamAlgorithmEnum values ('WhiteAddress',2);
insert into AntispamAlgorithmEnum values ('BlackAddress',3);
insert into AntispamAlgorithmEnum values ('WhiteString',4);
insert into AntispamAlgorithmEnum values ('BlackString',5);
insert into AntispamAlgorithmEnum values ('AntiPhishing',6);
insert into AntispamAlgorithmEnum values ('WhiteAddressNotFound',7);
insert into AntispamAlgorithmEnum values ('BlackAddressNotFound',8);
insert into AntispamAlgorithmEnum values ('WhiteStringNotFound',9);
insert into AntispamAlgorithmEnum values ('BlackStringNotFound',10);
insert into AntispamAlgorithmEnum values ('AntiPhishingNotFound',11);
insert into AntispamAlgorithmEnum values ('Eicar',13);
insert into AntispamAlgorithmEnum values ('Banner',14);
insert into AntispamAlgorithmEnum values ('BannerNotFound',15);
insert into AntispamAlgorithmEnum values ('InvalidHTML',16);
insert into AntispamAlgorithmEnum values ('InvalidHTMLNotFound',17);
insert into AntispamAlgorithmEnum values ('ExternalObj',18);
insert into AntispamAlgorithmEnum values ('ExternalObjNotFound',19);
insert into AntispamAlgorithmEnum values ('InternalObj',20);
insert into AntispamAlgorithmEnum values ('InternalObjNotFound',21);
insert into AntispamAlgorithmEnum values ('EmptyMessage',22);
insert into AntispamAlgorithmEnum values ('EmptyMessageNotFound',23);
insert into AntispamAlgorithmEnum values ('NotForMe',24);
insert into AntispamAlgorithmEnum values ('NotForMeNotFound',25);
insert into AntispamAlgorithmEnum values ('NotEnglish',26);
insert into AntispamAlgorithmEnum values ('NotEnglishNotFound',27);
insert into AntispamAlgorithmEnum values ('RecipLimit',28);
insert into AntispamAlgorithmEnum values ('RecipLimitNotFound',29);
insert into AntispamAlgorithmEnum values ('GSG',30);
insert into AntispamAlgorithmEnum values ('PDB',31);
insert into AntispamAlgorithmEnum values ('InvalidHTMLUnknownDefsCount',32);
insert into AntispamAlgorithmEnum values ('InvalidHTMLSeemsColors',33);
insert into AntispamAlgorithmEnum values ('InvalidHTMLSmallText',34);
insert into AntispamAlgorithmEnum values ('InvalidHTMLInvisibleCharCount',35);
insert into AntispamAlgorithmEnum values ('InvalidHTMLScripts',36);
insert into AntispamAlgorithmEnum values ('InvalidHTMLHiddenElements',37);
insert into AntispamAlgorithmEnum values ('CannotBeSpam',38);
insert into AntispamAlgorithmEnum values ('SpamTest',39);
insert into AntispamAlgorithmEnum values ('RecentTerms',40);
insert into AntispamAlgorithmEnum values ('AntiPhishingHeuristic',42);
insert into AntispamAlgorithmEnum values ('AntiPhishingCloud',43);
insert into AntispamAlgorithmEnum values ('WMuf_database',44);
insert into AntispamAlgorithmEnum values ('WMufCloud',45);
insert into AntispamAlgorithmEnum values ('WMufWhitelist',46);
insert into AntispamMalwareDetectTypeEnum values ('None',0);
insert into AntispamMalwareDetectTypeEnum values ('WhiteDatabase',1);
insert into AntispamMalwareDetectTypeEnum values ('BlackDatabase',2);
insert into AntispamMalwareDetectTypeEnum values ('WhiteUserList',3);
insert into AntispamMalwareDetectTypeEnum values ('BlackUserList',4);
insert into AntispamMalwareDetectTypeEnum values ('WhiteCloud',5);
insert into AntispamMalwareDetectTypeEnum values ('BlackCloud',6);
insert into AntispamMessageCategoryEnum values ('Deleted',-2);
insert into AntispamMessageCategoryEnum values ('Unknown',-1);
insert into AntispamMessageCategoryEnum values ('NotSpam',0);
insert into AntispamMessageCategoryEnum values ('ProbableSpam',1);
insert into AntispamMessageCategoryEnum values ('Spam',2);
insert into AntispamMessageProcessedResultEnum values ('Allowed',16);
insert into AntispamMessageProcessedResultEnum values ('Blocked',32);
insert into AntispamPhishingDetectTypeEnum values ('Database',1);
insert into AntispamPhishingDetectTypeEnum values ('Heuristic',2);
insert into AntispamPhishingDetectTypeEnum values ('Cloud',3);
insert into ApplicationControlAdwareProcessedResultEnum values ('AdwareDetected',0);
insert into ApplicationControlAdwareProcessedResultEnum values ('AdwareTerminated',1);
insert into ApplicationControlAdwareProcessedResultEnum values ('AdwareDeleted',2);
insert into ApplicationControlAdwareProcessedResultEnum values ('AdwareIgnored',3);
insert into ApplicationControlAdwareProcessedResultEnum values ('AdwareWillBeDeletedOnReboot',4);
insert into ApplicationControlApplicationActionEnum values ('Open',1);
insert into ApplicationControlApplicationActionEnum values ('Create',2);
insert into ApplicationControlApplicationActionEnum values ('Read',3);
insert into ApplicationControlApplicationActionEnum values ('Write',4);
insert into ApplicationControlApplicationActionEnum values ('Delete',5);
insert into ApplicationControlApplicationActionEnum values ('Rename',6);
insert into ApplicationControlApplicationActionEnum values ('OtherProcessStart',7);
insert into ApplicationControlApplicationActionEnum values ('ProcessStop',8);
insert into ApplicationControlApplicationActionEnum values ('LoadModule',9);
insert into ApplicationControlApplicationActionEnum values ('UnloadModule',10);
insert into ApplicationControlApplicationActionEnum values ('SendDataOverNetwork',11);
insert into ApplicationControlApplicationActionEnum values ('ReceiveDataOverNetwork',12);
insert into ApplicationControlApplicationActionEnum values ('TerminateProcess',13);
insert into ApplicationControlApplicationActionEnum values ('HiddenRegistryAction',15);
insert into ApplicationControlApplicationActionEnum values ('SetHook',16);
insert into ApplicationControlApplicationActionEnum values ('CodeInject',17);
insert into ApplicationControlApplicationActionEnum values ('WindowsShutDown',18);
insert into ApplicationControlApplicationActionEnum values ('KeyLogger',19);
insert into ApplicationControlApplicationActionEnum values ('SetHardLink',20);
insert into ApplicationControlApplicationActionEnum values ('Suspend',21);
insert into ApplicationControlApplicationActionEnum values ('SchedulerStart',22);
insert into ApplicationControlApplicationActionEnum values ('SendWindowMessageToOtherProcess',23);
insert into ApplicationControlApplicationActionEnum values ('StartDrivers',24);
insert into ApplicationControlApplicationActionEnum values ('StartServices',25);
insert into ApplicationControlApplicationActionEnum values ('CaptureScreenshot',26);
insert into ApplicationControlApplicationActionEnum values ('SelfStart',27);
insert into ApplicationControlApplicationActionEnum values ('PerformLowLevelDiskAccess',28);
insert into ApplicationControlApplicationActionEnum values ('PerformLowLevelFilesystemAccess',29);
insert into ApplicationControlApplicationActionEnum values ('ClipboardAcceess',30);
insert into ApplicationControlApplicationActionEnum values ('CriticalSystemObjectAccess',31);
insert into ApplicationControlApplicationActionEnum values ('FileStreamAccess',32);
insert into ApplicationControlApplicationActionEnum values ('DirectMemoryAccess',33);
insert into ApplicationControlApplicationActionEnum values ('ReadOtherProcessMemory',34);
insert into ApplicationControlApplicationActionEnum values ('SetDebugPrivilege',35);
insert into ApplicationControlApplicationActionEnum values ('ChangeObjectAccessRights',36);
insert into ApplicationControlApplicationActionEnum values ('UseBrowserCommandLine',37);
insert into ApplicationControlApplicationActionEnum values ('UseBrowserAPI',38);
insert into ApplicationControlApplicationActionEnum values ('UseDNSQuery',39);
insert into ApplicationControlApplicationActionEnum values ('RegistrySave',41);
insert into ApplicationControlApplicationActionEnum values ('PrivateStorageAccess',42);
insert into ApplicationControlApplicationActionEnum values ('NetworkAccess',43);
insert into ApplicationControlApplicationActionEnum values ('UseHiddenSendingDataOverNetwork',44);
insert into ApplicationControlApplicationActionEnum values ('AccessInternalBrowserData',45);
insert into ApplicationControlApplicationActionEnum values ('AccessUserAccountSettings',46);
insert into ApplicationControlApplicationActionEnum values ('OlePortAccess',48);
insert into ApplicationControlApplicationActionEnum values ('ChangeSystemModules',49);
insert into ApplicationControlApplicationActionEnum values ('DuplicateHandle',50);
insert into ApplicationControlApplicationActionEnum values ('SuspiciousProcessInteraction',51);
insert into ApplicationControlApplicationActionEnum values ('ManagePrinterDrivers',52);
insert into ApplicationControlApplicationActionEnum values ('DeleteService',53);
insert into ApplicationControlApplicationActionEnum values ('ServiceStart',54);
insert into ApplicationControlApplicationActionEnum values ('ControlService',55);
insert into ApplicationControlApplicationActionEnum values ('ChangeServiceConfig',56);
insert into ApplicationControlApplicationActionEnum values ('OpenService',57);
insert into ApplicationControlApplicationActionEnum values ('ReadOpenService',58);
insert into ApplicationControlApplicationActionEnum values ('CreateService',59);
insert into ApplicationControlApplicationActionEnum values ('AttachThreadInput',60);
insert into ApplicationControlApplicationActionEnum values ('AccessMemoryOfAnotherProcess',61);
insert into ApplicationControlApplicationActionEnum values ('OpenVideoCamera',64);
insert into ApplicationControlApplicationActionEnum values ('OpenAudioDevice',65);
insert into ApplicationControlGroupChangeActionEnum values ('ApplicationAddedToGroup',40);
insert into ApplicationControlGroupChangeActionEnum values ('ApplicationGroupChanged',47);
insert into ApplicationControlGroupChangeReasonEnum values ('Unknown',0);
insert into ApplicationControlGroupChangeReasonEnum values ('AddBySignature',1);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByZTSRL',2);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByEmulRating',3);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByScanDetected',4);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByUser',5);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByUserRules',6);
insert into ApplicationControlGroupChangeReasonEnum values ('RestoreDefaultZoneByUser',7);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByExternalCategorizer',8);
insert into ApplicationControlGroupChangeReasonEnum values ('AddByApplicationCategorizer',9);
insert into ApplicationControlGroupEnum values ('Trusted',0);
insert into ApplicationControlGroupEnum values ('RestrictedLow',1);
insert into ApplicationControlGroupEnum values ('RestrictedHigh',2);
insert into ApplicationControlGroupEnum values ('Untrusted',3);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareDetected',0);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareTerminated',1);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareDeleted',2);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareIgnored',3);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareCured',4);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareWillBeDeletedOnReboot',5);
insert into ApplicationControlMalwareProcessedResultEnum values ('MalwareWillBeCuredOnReboot',6);
insert into ApplicationControlResultEnum values ('Blocked',33);
insert into ApplicationControlResultEnum values ('Allowed',34);
insert into ApplicationControlResultEnum values ('Terminated',38);
insert into ApplicationControlRiskwareProcessedResultEnum values ('RiskwareDetected',0);
insert into ApplicationControlRiskwareProcessedResultEnum values ('RiskwareTerminated',1);
insert into ApplicationControlRiskwareProcessedResultEnum values ('RiskwareDeleted',2);
insert into ApplicationControlRiskwareProcessedResultEnum values ('RiskwareIgnored',3);
insert into ApplicationControlRiskwareProcessedResultEnum values ('RiskwareWillBeDeletedOnReboot',4);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionDetected',0);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionTerminated',1);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionDeleted',2);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionIgnored',3);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionCured',4);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionWillBeDeletedOnReboot',5);
insert into ApplicationControlSuspicionProcessedResultEnum values ('SuspicionWillBeCuredOnReboot',6);
insert into BasesTypeEnum values ('Full',0);
insert into BasesTypeEnum values ('Reduced',1);
insert into CustomScanObjectTypeEnum values ('Disk',0);
insert into CustomScanObjectTypeEnum values ('RemovableDisk',1);
insert into CustomScanObjectTypeEnum values ('Folder',2);
insert into CustomScanObjectTypeEnum values ('File',3);
insert into CustomScanObjectTypeEnum values ('Packed',4);
insert into DefaultDenyActualStateEnum values ('Enabled',0);
insert into DefaultDenyActualStateEnum values ('Disabled',1);
insert into DefaultDenyActualStateEnum values ('Failed',2);
insert into DefaultDenyModeChangeReasonEnum values ('Auto',0);
insert into DefaultDenyModeChangeReasonEnum values ('User',1);
insert into DoNotTrackResultEnum values ('Detected',1);
insert into DoNotTrackResultEnum values ('Blocked',2);
insert into DoNotTrackResultEnum values ('BlockFailed',3);
insert into DoNotTrackTrackingServiceCategoryEnum values ('SocialNetworks',1);
insert into DoNotTrackTrackingServiceCategoryEnum values ('WebAnalytics',2);
insert into DoNotTrackTrackingServiceCategoryEnum values ('AdAgency',3);
insert into DoNotTrackTrackingServiceCategoryEnum values ('WebBugs',4);
insert into DorqDeviceTypeEnum values ('Unknown',0);
insert into DorqDeviceTypeEnum values ('Desktop',1);
insert into DorqDeviceTypeEnum values ('Mobile',2);
insert into DorqDeviceTypeEnum values ('Tablet',3);
insert into DorqDeviceTypeEnum values ('iMac',4);
insert into DorqDeviceTypeEnum values ('MacBook',5);
insert into DorqDeviceTypeEnum values ('MacPro',6);
insert into DorqDeviceTypeEnum values ('MacMini',7);
insert into DorqDeviceTypeEnum values ('MacBookPro',8);
insert into DorqDeviceTypeEnum values ('MacBookAir',9);
insert into DorqDeviceTypeEnum values ('iPod',10);
insert into DorqDeviceTypeEnum values ('iPhone',11);
insert into DorqDeviceTypeEnum values ('iPad',12);
insert into DorqDeviceTypeEnum values ('AppleTV',13);
insert into DorqDeviceTypeEnum values ('FileServer',14);
insert into DorqOSTypeEnum values ('Unknown',0);
insert into DorqOSTypeEnum values ('Windows',1);
insert into DorqOSTypeEnum values ('MacOSX',2);
insert into DorqOSTypeEnum values ('Android',3);
insert into DorqOSTypeEnum values ('iOs',4);
insert into DorqOSTypeEnum values ('WindowsPhone',5);
insert into DorqOSTypeEnum values ('WindowsFileServer',6);
insert into DorqOSTypeEnum values ('Linux',7);
insert into DorqWebBrowserTypeEnum values ('Unknown',0);
insert into DorqWebBrowserTypeEnum values ('Firefox',1);
insert into DorqWebBrowserTypeEnum values ('SeaMonkey',2);
insert into DorqWebBrowserTypeEnum values ('Chrome',3);
insert into DorqWebBrowserTypeEnum values ('Chromium',4);
insert into DorqWebBrowserTypeEnum values ('Safari',5);
insert into DorqWebBrowserTypeEnum values ('Opera',6);
insert into DorqWebBrowserTypeEnum values ('InternetExplorer',7);
insert into DorqWebBrowserTypeEnum values ('MicrosoftEdge',8);
insert into EventSeverityEnum values ('Hi',0);
insert into EventSeverityEnum values ('Medium',1);
insert into EventSeverityEnum values ('Normal',2);
insert into FerrinBrowserTypeEnum values ('Undefined',0);
insert into FerrinBrowserTypeEnum values ('Default',1);
insert into FerrinBrowserTypeEnum values ('InternetExplorer',2);
insert into FerrinBrowserTypeEnum values ('Firefox',3);
insert into FerrinBrowserTypeEnum values ('Chrome',4);
insert into FerrinBrowserTypeEnum values ('Safari',5);
insert into FerrinBrowserTypeEnum values ('Other',6);
insert into FerrinBrowserTypeEnum values ('Edge',7);
insert into FerrinCertificateVerdictEnum values ('Unspecified',0);
insert into FerrinCertificateVerdictEnum values ('CertificateRevoked',1);
insert into FerrinCertificateVerdictEnum values ('FakeCertificate',2);
insert into FerrinCertificateVerdictEnum values ('InvalidChain',3);
insert into FerrinCertificateVerdictEnum values ('DomainNotMatch',4);
insert into FerrinCertificateVerdictEnum values ('InvalidPurpose',5);
insert into FerrinCertificateVerdictEnum values ('InvalidTime',6);
insert into FerrinCertificateVerdictEnum values ('InvalidStructure',7);
insert into FerrinCertificateVerdictEnum values ('ServiceUnavailable',255);
insert into FerrinDnsProtectionActionTypeEnum values ('BlockedInTcpTraffic',1);
insert into FerrinDnsProtectionActionTypeEnum values ('DetectedButIgnoredByUserInTcpTraffic',2);
insert into FerrinDnsProtectionActionTypeEnum values ('CuredInHostsFile',17);
insert into FerrinDnsProtectionActionTypeEnum values ('DetectedButCouldNotCureInHostsFile',18);
insert into FerrinDnsProtectionActionTypeEnum values ('CuredInDnsResponse',33);
insert into FerrinPhishingDetectSourceEnum values ('Undefined',0);
insert into FerrinPhishingDetectSourceEnum values ('Database',1);
insert into FerrinPhishingDetectSourceEnum values ('Heuristic',2);
insert into FerrinPhishingDetectSourceEnum values ('Cloud',3);
insert into FerrinVulnerabilityReasonEnum values ('NotActualOsUpdates',0);
insert into FerrinVulnerabilityReasonEnum values ('OsIntegrityBroken',1);
insert into FerrinVulnerabilityReasonEnum values ('BrowserIntegrityBroken',2);
insert into FirewallDirectionEnum values ('Inbound',1);
insert into FirewallDirectionEnum values ('Outbound',2);
insert into FirewallDirectionEnum values ('InboundOutbound',3);
insert into FirewallDirectionEnum values ('InboundStream',4);
insert into FirewallDirectionEnum values ('OutboundStream',5);
insert into FirewallNetworkProtocolEnum values ('ICMP',1);
insert into FirewallNetworkProtocolEnum values ('TCP',6);
insert into FirewallNetworkProtocolEnum values ('UDP',17);
insert into FirewallNetworkProtocolEnum values ('ICMPv6',58);
insert into FirewallResult values ('Allow',16);
insert into FirewallResult values ('Block',32);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('None',0);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('WhiteDatabase',1);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('BlackDatabase',2);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('WhiteUserList',3);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('BlackUserList',4);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('WhiteCloud',5);
insert into InstantMessengerMonitorMalwareDetectTypeEnum values ('BlackCloud',6);
insert into InstantMessengerMonitorPhishingDetectTypeEnum values ('Database',1);
insert into InstantMessengerMonitorPhishingDetectTypeEnum values ('Heuristic',2);
insert into InstantMessengerMonitorPhishingDetectTypeEnum values ('Cloud',3);
insert into InstantMessengerMonitorResultEnum values ('Allowed',16);
insert into InstantMessengerMonitorResultEnum values ('Blocked',32);
insert into MailAVActionEnum values ('Backup',0);
insert into MailAVActionEnum values ('Delete',1);
insert into MailAVActionEnum values ('Cure',2);
insert into MailAVActionEnum values ('Skip',3);
insert into MailAVActionEnum values ('Block',4);
insert into MailAVNotProcessedReasonEnum values ('ReadError',0);
insert into MailAVNotProcessedReasonEnum values ('WriteError',1);
insert into MailAVNotProcessedReasonEnum values ('WriteProtected',2);
insert into MailAVNotProcessedReasonEnum values ('AccessDenied',3);
insert into MailAVNotProcessedReasonEnum values ('ReadOnly',4);
insert into MailAVNotProcessedReasonEnum values ('NotFound',5);
insert into MailAVNotProcessedReasonEnum values ('NotCurable',6);
insert into MailAVNotProcessedReasonEnum values ('Postponed',7);
insert into MailAVNotProcessedReasonEnum values ('Cancelled',8);
insert into MailAVNotProcessedReasonEnum values ('Other',9);
insert into MailAVObjectTypeEnum values ('MailMessage',0);
insert into MailAVObjectTypeEnum values ('MailAttach',1);
insert into MailAVScanFailureReasonEnum values ('Corrupted',0);
insert into MailAVScanFailureReasonEnum values ('PasswordProtected',1);
insert into MailAVScanFailureReasonEnum values ('NoMemory',2);
insert into MailAVScanFailureReasonEnum values ('Cancelled',3);
insert into MailAVScanFailureReasonEnum values ('TimedOut',4);
insert into MailAVScanFailureReasonEnum values ('Other',5);
insert into MailAVSkipReasonEnum values ('ReportOnly',0);
insert into MailAVSkipReasonEnum values ('AlreadyScanned',1);
insert into MailAVSkipReasonEnum values ('SkipedByUser',2);
insert into MailAVSkipReasonEnum values ('Unchanged',3);
insert into MailAVSkipReasonEnum values ('ExcludedBySignature',4);
insert into MailAVSkipReasonEnum values ('ExcludedBySize',5);
insert into MailAVSkipReasonEnum values ('ExcludedByType',6);
insert into MailAVSkipReasonEnum values ('ExcludedByMask',7);
insert into MalwareTypeEnum values ('Unknown',0);
insert into MalwareTypeEnum values ('Virware',1);
insert into MalwareTypeEnum values ('Trojware',2);
insert into MalwareTypeEnum values ('Malware',3);
insert into MalwareTypeEnum values ('Adware',4);
insert into MalwareTypeEnum values ('Pornware',5);
insert into MalwareTypeEnum values ('Riskware',6);
insert into MalwareTypeEnum values ('PasswordProtectedExe',7);
insert into MalwareTypeEnum values ('Xfiles',20);
insert into MalwareTypeEnum values ('Software',21);
insert into MalwareTypeEnum values ('Hidden',22);
insert into MalwareTypeEnum values ('Pupware',23);
insert into MalwareTypeEnum values ('Undetect',30);
insert into MalwareTypeEnum values ('Banner',40);
insert into MalwareTypeEnum values ('Attack',50);
insert into MalwareTypeEnum values ('Registry',51);
insert into MalwareTypeEnum values ('Suspicion',52);
insert into MalwareTypeEnum values ('Vulnerability',60);
insert into MalwareTypeEnum values ('Phishing',70);
insert into MalwareTypeEnum values ('Attachment',80);
insert into MalwareTypeEnum values ('Urgent',90);
insert into MalwareTypeEnum values ('SuspicUrl',100);
insert into MalwareTypeEnum values ('Behavioral',110);
insert into MireBackupActionEnum values ('BackupDone',0);
insert into MireBackupActionEnum values ('AbortNotEnoughSpace',1);
insert into MireBackupActionEnum values ('SkipUnchangedFile',2);
insert into MireBackupActionEnum values ('SkipStorageFolder',3);
insert into MireBackupActionEnum values ('SkipBadFileType',4);
insert into MireBackupActionEnum values ('SkipLargeFile',5);
insert into MireBackupErrorReasonEnum values ('Error',0);
insert into MireBackupErrorReasonEnum values ('NotFound',1);
insert into MireBackupErrorReasonEnum values ('NoRights',2);
insert into MireBackupErrorReasonEnum values ('Locked',3);
insert into MireBackupErrorReasonEnum values ('WriteError',4);
insert into MireBackupErrorReasonEnum values ('NoSpace',5);
insert into MireBackupErrorReasonEnum values ('ReadError',6);
insert into MireBackupErrorReasonEnum values ('NoInternet',7);
insert into MireBackupErrorReasonEnum values ('ServiceProviderError',8);
insert into MireBackupErrorReasonEnum values ('FileExists',9);
insert into MireBackupObjectTypeEnum values ('File',1);
insert into MireBackupObjectTypeEnum values ('Folder',2);
insert into MireBackupRestoreActionEnum values ('RestoreDone',0);
insert into MireBackupRestoreActionEnum values ('CreateFolder',1);
insert into MireBackupTaskResultEnum values ('Ok',0);
insert into MireBackupTaskResultEnum values ('StorageDbReadError',1);
insert into MireBackupTaskResultEnum values ('StoragePathInvalid',2);
insert into MireBackupTaskResultEnum values ('StorageCanNotOpen',3);
insert into MireBackupTaskResultEnum values ('NeworkNotAvailable',4);
insert into MireBackupTaskResultEnum values ('WrongLogin',5);
insert into MireBackupTaskResultEnum values ('WrongPassword',6);
insert into MireBackupTaskResultEnum values ('WrongRestorePath',7);
insert into MireBackupTaskResultEnum values ('StoragePasswordError',8);
insert into MireBackupTaskResultEnum values ('NotValidBackupSource',9);
insert into MireBackupTaskResultEnum values ('FunctionalityNotAvailable',10);
insert into MireBackupTaskResultEnum values ('StorageBusy',11);
insert into MireBackupTaskResultEnum values ('OnlineBackupProviderNotAvailable',12);
insert into MireBackupTaskResultEnum values ('OnlineBackupNotEnoughSpace',13);
insert into MireBackupTaskResultEnum values ('NotEnoughDiskSpace',14);
insert into MireBackupTaskResultEnum values ('StorageNotFound',15);
insert into MireBackupTaskResultEnum values ('AccessDenied',16);
insert into MireBackupTaskResultEnum values ('InvalidStorageVersion',17);
insert into MireBackupTaskResultEnum values ('OperationCanceled',18);
insert into MireBackupTaskResultEnum values ('StorageWriteError',19);
insert into MireBackupTaskResultEnum values ('StorageReadError',20);
insert into MireBackupTaskResultEnum values ('LocalFileReadError',21);
insert into MireBackupTaskResultEnum values ('LocalFileWriteError',22);
insert into MireBackupTaskResultEnum values ('UndefinedError',23);
insert into MireBackupTaskTypeEnum values ('Backup',0);
insert into MireBackupTaskTypeEnum values ('Restore',1);
insert into MonitoringTaskStateEnum values ('TaskStarted',0);
insert into MonitoringTaskStateEnum values ('TaskStopped',1);
insert into MonitoringTaskStateEnum values ('TaskFailed',2);
insert into MonitoringTaskStateEnum values ('TaskPaused',4);
insert into MonitoringTaskStateEnum values ('TaskResumed',5);
insert into NetworkAttackBlockerProtocol values ('Undefined',0);
insert into NetworkAttackBlockerProtocol values ('ICMP',1);
insert into NetworkAttackBlockerProtocol values ('IGMP',2);
insert into NetworkAttackBlockerProtocol values ('TCP',6);
insert into NetworkAttackBlockerProtocol values ('UDP',17);
insert into NetworkAttackBlockerProtocol values ('GRE',47);
insert into NetworkAttackBlockerProtocol values ('ICMPv6',58);
insert into NetworkAttackBlockerReaction values ('IpBlocked',0);
insert into NetworkAttackBlockerReaction values ('IpNotBlocked',1);
insert into NetworkAttackBlockerReaction values ('IpCannotBeBlocked',2);
insert into OASObjectTypeEnum values ('File',0);
insert into ODSObjectTypeEnum values ('File',0);
insert into ODSObjectTypeEnum values ('Folder',1);
insert into ODSObjectTypeEnum values ('BootSector',2);
insert into ODSObjectTypeEnum values ('Process',3);
insert into ODSObjectTypeEnum values ('Module',4);
insert into ODSObjectTypeEnum values ('Memory',5);
insert into ODSObjectTypeEnum values ('MailMessage',6);
insert into ODSObjectTypeEnum values ('MailAttach',7);
insert into ODSObjectTypeEnum values ('RegistryKey',8);
insert into ODSObjectTypeEnum values ('Startup',9);
insert into ODSScanTypeEnum values ('CustomScan',0);
insert into ODSScanTypeEnum values ('VulnerabilityScan',1);
insert into ODSScanTypeEnum values ('RootkitScan',2);
insert into ODSScanTypeEnum values ('QuickScan',3);
insert into ODSScanTypeEnum values ('ActiveThreatCure',4);
insert into ODSScanTypeEnum values ('FullScan',5);
insert into ODSScanTypeEnum values ('IdleScan',6);
insert into ODSScanTypeEnum values ('StartupScan',7);
insert into OnDemandTaskStateEnum values ('TaskStarted',0);
insert into OnDemandTaskStateEnum values ('TaskStopped',1);
insert into OnDemandTaskStateEnum values ('TaskFailed',2);
insert into OnDemandTaskStateEnum values ('TaskCompleted',3);
insert into OnDemandTaskStateEnum values ('TaskPaused',4);
insert into OnDemandTaskStateEnum values ('TaskResumed',5);
insert into ParentalControlAppControlEndActionEnum values ('AppControlTurnedOff',0);
insert into ParentalControlAppControlEndActionEnum values ('AllowedWhiteList',1);
insert into ParentalControlAppControlEndActionEnum values ('AllowedUnknownApp',2);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedDayLimitExhausted',3);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedTimePeriodRestriction',4);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedOutage',5);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedBlackList',6);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedAgeRestriction',7);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedForbiddenAppCategory',8);
insert into ParentalControlAppControlEndActionEnum values ('TerminatedForbiddenContent',9);
insert into ParentalControlAppControlStartActionEnum values ('AppControlTurnedOn',0);
insert into ParentalControlAppControlStartActionEnum values ('AllowedWhiteList',1);
insert into ParentalControlAppControlStartActionEnum values ('AllowedUnknownApp',2);
insert into ParentalControlAppControlStartActionEnum values ('BlockedBlackList',3);
insert into ParentalControlAppControlStartActionEnum values ('BlockedDayLimitExhausted',4);
insert into ParentalControlAppControlStartActionEnum values ('BlockedTimePeriodRestriction',5);
insert into ParentalControlAppControlStartActionEnum values ('BlockedOutage',6);
insert into ParentalControlAppControlStartActionEnum values ('BlockedAgeRestriction',7);
insert into ParentalControlAppControlStartActionEnum values ('BlockedForbiddenContent',8);
insert into ParentalControlAppControlStartActionEnum values ('BlockedForbiddenAppCategory',9);
insert into ParentalControlComputerControlEndActionEnum values ('WorkAllowed',0);
insert into ParentalControlComputerControlEndActionEnum values ('ControlTurnedOff',1);
insert into ParentalControlComputerControlEndActionEnum values ('TerminatedTimeLimitIsOver',2);
insert into ParentalControlComputerControlEndActionEnum values ('TerminatedScheduleTimeIsViolated',3);
insert into ParentalControlComputerControlEndActionEnum values ('TerminatedOutage',4);
insert into ParentalControlComputerControlEndActionEnum values ('BlockedLimitIsOver',5);
insert into ParentalControlComputerControlEndActionEnum values ('BlockedTimeIsViolated',6);
insert into ParentalControlComputerControlEndActionEnum values ('BlockedOutage',7);
insert into ParentalControlComputerControlStartActionEnum values ('WorkAllowed',0);
insert into ParentalControlComputerControlStartActionEnum values ('ControlTurnedOn',1);
insert into ParentalControlDownloadActionEnum values ('Allowed',0);
insert into ParentalControlDownloadActionEnum values ('BlockedByCategory',1);
insert into ParentalControlFileContentCategoryEnum values ('Unknown',0);
insert into ParentalControlFileContentCategoryEnum values ('Audio',1);
insert into ParentalControlFileContentCategoryEnum values ('Video',2);
insert into ParentalControlFileContentCategoryEnum values ('Application',3);
insert into ParentalControlFileContentCategoryEnum values ('Archive',4);
insert into ParentalControlInternetControlEndActionEnum values ('NoActivity',0);
insert into ParentalControlInternetControlEndActionEnum values ('TimeLimit',1);
insert into ParentalControlInternetControlEndActionEnum values ('TimeSpace',2);
insert into ParentalControlInternetControlEndActionEnum values ('Outage',3);
insert into ParentalControlInternetControlEndActionEnum values ('Shutdown',4);
insert into ParentalControlInternetControlEndActionEnum values ('NotControlled',5);
insert into ParentalControlInternetControlStartActionEnum values ('Allowed',0);
insert into ParentalControlInternetControlStartActionEnum values ('BlockedTimeLimit',1);
insert into ParentalControlInternetControlStartActionEnum values ('BlockedTimeSpace',2);
insert into ParentalControlInternetControlStartActionEnum values ('BlockedOutage',3);
insert into ParentalControlInternetControlStartActionEnum values ('NotControlled',4);
insert into ParentalControlMessageActionEnum values ('AllowedUndefined',0);
insert into ParentalControlMessageActionEnum values ('AllowedWhiteList',1);
insert into ParentalControlMessageActionEnum values ('AllowedUnknownContact',2);
insert into ParentalControlMessageActionEnum values ('BlockedUndefined',3);
insert into ParentalControlMessageActionEnum values ('BlockedBlackList',4);
insert into ParentalControlMessageActionEnum values ('BlockedWhiteList',5);
insert into ParentalControlMessageActionEnum values ('BlockedUnknownContact',6);
insert into ParentalControlMessageActionEnum values ('BlockedPersonalInfo',7);
insert into ParentalControlMessageDirectionEnum values ('Inbound',1);
insert into ParentalControlMessageDirectionEnum values ('Outbount',2);
insert into ParentalControlMessageProtocolEnum values ('None',0);
insert into ParentalControlMessageProtocolEnum values ('HTTP',1);
insert into ParentalControlMessageProtocolEnum values ('SMTP',2);
insert into ParentalControlMessageProtocolEnum values ('ICQ',3);
insert into ParentalControlMessageProtocolEnum values ('MSN',4);
insert into ParentalControlMessageProtocolEnum values ('JBR',5);
insert into ParentalControlMessageProtocolEnum values ('IRC',6);
insert into ParentalControlMessageProtocolEnum values ('MMP',7);
insert into ParentalControlMessageProtocolEnum values ('Yahoo',8);
insert into ParentalControlMessageProtocolEnum values ('Myspace',9);
insert into ParentalControlMessageProtocolEnum values ('Facebook',10);
insert into ParentalControlMessageProtocolEnum values ('Twitter',11);
insert into ParentalControlWebsiteActionEnum values ('AllowedUndefined',0);
insert into ParentalControlWebsiteActionEnum values ('AllowedWhiteList',1);
insert into ParentalControlWebsiteActionEnum values ('AllowedCategory',2);
insert into ParentalControlWebsiteActionEnum values ('BlockedUndefined',3);
insert into ParentalControlWebsiteActionEnum values ('BlockedBlackList',4);
insert into ParentalControlWebsiteActionEnum values ('BlockedUncontrolled',5);
insert into ParentalControlWebsiteActionEnum values ('BlockedCategory',6);
insert into ParentalControlWebsiteActionEnum values ('BlockedPersonalInfo',7);
insert into ParentalControlWebsiteCategoryEnum values ('Unknown',0);
insert into ParentalControlWebsiteCategoryEnum values ('Porno',1);
insert into ParentalControlWebsiteCategoryEnum values ('IllegalSoftware',2);
insert into ParentalControlWebsiteCategoryEnum values ('Drugs',3);
insert into ParentalControlWebsiteCategoryEnum values ('Violence',4);
insert into ParentalControlWebsiteCategoryEnum values ('Uncensored',5);
insert into ParentalControlWebsiteCategoryEnum values ('Weapons',6);
insert into ParentalControlWebsiteCategoryEnum values ('Gambling',7);
insert into ParentalControlWebsiteCategoryEnum values ('ChatForum',8);
insert into ParentalControlWebsiteCategoryEnum values ('WebMail',9);
insert into ParentalControlWebsiteCategoryEnum values ('OnlineShops',10);
insert into ParentalControlWebsiteCategoryEnum values ('SocialNets',11);
insert into ParentalControlWebsiteCategoryEnum values ('JobSites',12);
insert into ParentalControlWebsiteCategoryEnum values ('Proxy',13);
insert into ParentalControlWebsiteCategoryEnum values ('CreditCards',14);
insert into ParentalControlWebsiteCategoryEnum values ('CasualGames',15);
insert into ParentalControlWebsiteCategoryEnum values ('PaymentSystems',16);
insert into ParentalControlWebsiteCategoryEnum values ('Banks',17);
insert into ParentalControlWebsiteCategoryEnum values ('Discrimination',18);
insert into ParentalControlWebsiteCategoryEnum values ('OnlineShopWithOwnPaymentSystem',20);
insert into ParentalControlWebsiteCategoryEnum values ('PoliceDecision',21);
insert into ParentalControlWebsiteCategoryEnum values ('SoftwareAudioVideo',22);
insert into ParentalControlWebsiteCategoryEnum values ('GamblingLotteriesSweepstakes',27);
insert into ParentalControlWebsiteCategoryEnum values ('InternetCommunicationMedia',28);
insert into ParentalControlWebsiteCategoryEnum values ('ECommerce',34);
insert into ParentalControlWebsiteCategoryEnum values ('ComputerGames',35);
insert into ParentalControlWebsiteCategoryEnum values ('Religions',36);
insert into ParentalControlWebsiteCategoryEnum values ('News',37);
insert into ParentalControlWebsiteCategoryEnum values ('PornoAndErotic',38);
insert into ParentalControlWebsiteCategoryEnum values ('Nudism',39);
insert into ParentalControlWebsiteCategoryEnum values ('Lingerie',40);
insert into ParentalControlWebsiteCategoryEnum values ('SexEducation',41);
insert into ParentalControlWebsiteCategoryEnum values ('EighteenPlusDating',42);
insert into ParentalControlWebsiteCategoryEnum values ('LGBT',43);
insert into ParentalControlWebsiteCategoryEnum values ('SexShops',44);
insert into PupwareBrowserSettingsTypeEnum values ('Undefined',0);
insert into PupwareBrowserSettingsTypeEnum values ('ConfigurationFile',1);
insert into PupwareBrowserSettingsTypeEnum values ('StartPage',2);
insert into PupwareBrowserSettingsTypeEnum values ('Toolbar',3);
insert into PupwareBrowserSettingsTypeEnum values ('Plugin',4);
insert into PupwareBrowserSettingsTypeEnum values ('Extension',5);
insert into PupwareBrowserSettingsTypeEnum values ('SearchEngine',6);
insert into PupwareBrowserTypeEnum values ('Undefined',0);
insert into PupwareBrowserTypeEnum values ('InternetExplorer',1);
insert into PupwareBrowserTypeEnum values ('FireFox',2);
insert into PupwareBrowserTypeEnum values ('GoogleChrome',3);
insert into PupwareBrowserTypeEnum values ('Opera',4);
insert into PupwareBrowserTypeEnum values ('Safari',5);
insert into PupwareBrowserTypeEnum values ('YandexBrowser',6);
insert into PupwareBrowserTypeEnum values ('AppleApplicationSupport',7);
insert into PupwareSettingsChangeResultEnum values ('Undefined',0);
insert into PupwareSettingsChangeResultEnum values ('Allowed',1);
insert into PupwareSettingsChangeResultEnum values ('Blocked',2);
insert into PupwareSettingsChangeResultEnum values ('BlockedByUser',3);
insert into PupwareSettingsChangeResultEnum values ('RollbackFailed',4);
insert into PupwareSystemSettingsTypeEnum values ('BrowserSettingsChange',0);
insert into PupwareSystemSettingsTypeEnum values ('DefaultBrowserChange',1);
insert into PupwareSystemSettingsTypeEnum values ('ProxySettingsChange',2);
insert into PupwareSystemSettingsTypeEnum values ('NetworkSettingsChange',3);
insert into PupwareSystemSettingsTypeEnum values ('SystemSettingsChange',4);
insert into RollbackResultCodeEnum values ('Failed',-1);
insert into RollbackResultCodeEnum values ('Succeeded',0);
insert into StageTypeEnum values ('UpdatingFiles',112);
insert into StageTypeEnum values ('RollingBackFiles',114);
insert into StageTypeEnum values ('GeneratingFileListToDownload',118);
insert into SystemWatcherActionEnum values ('MalwareDetected',0);
insert into SystemWatcherActionEnum values ('MalwareTerminated',1);
insert into SystemWatcherActionEnum values ('MalwareDeleted',2);
insert into SystemWatcherActionEnum values ('MalwareIgnored',3);
insert into SystemWatcherActionEnum values ('MalwareActionsRolledBack',4);
insert into SystemWatcherActionEnum values ('MalwareBlocked',5);
insert into SystemWatcherActionEnum values ('MalwareCured',6);
insert into SystemWatcherActionEnum values ('MalwareAllowed',7);
insert into SystemWatcherRollbackResultEnum values ('RollbackFileDeleted',0);
insert into SystemWatcherRollbackResultEnum values ('RollbackFileRestored',1);
insert into SystemWatcherRollbackResultEnum values ('RollbackFileRenamed',2);
insert into SystemWatcherRollbackResultEnum values ('RollbackRegistryObjectDeleted',3);
insert into SystemWatcherRollbackResultEnum values ('RollbackRegistryObjectRestored',4);
insert into SystemWatcherRollbackResultEnum values ('RollbackProcessTerminated',5);
insert into TaskEventEnum values ('NetworkAttackBlockerTaskStateChangedEvent',0);
insert into TaskEventEnum values ('NetworkAttackEvent',1);
insert into TaskEventEnum values ('UpdaterTaskStateChangedEvent',2);
insert into TaskEventEnum values ('RollbackTaskStateChangedEvent',3);
insert into TaskEventEnum values ('UpdaterSourceSelectedEvent',4);
insert into TaskEventEnum values ('UpdaterProxySelectedEvent',5);
insert into TaskEventEnum values ('UpdaterDNSResolvedEvent',6);
insert into TaskEventEnum values ('UpdaterFileDownloadedEvent',7);
insert into TaskEventEnum values ('UpdaterFileUpdatedEvent',8);
insert into TaskEventEnum values ('UpdaterComponentNotUpdatedEvent',9);
insert into TaskEventEnum values ('UpdaterRuntimeErrorEvent',10);
insert into TaskEventEnum values ('UpdaterTaskFinishedEvent',11);
insert into TaskEventEnum values ('RollbackTaskFinishedEvent',12);
insert into TaskEventEnum values ('UpdaterConnectingHostEvent',13);
insert into TaskEventEnum values ('UpdaterStageChangedEvent',14);
insert into TaskEventEnum values ('InstantMessengerTaskStateChangedEvent',15);
insert into TaskEventEnum values ('InstantMessagePhishingDetectedEvent',16);
insert into TaskEventEnum values ('InstantMessageMalwareDetectedEvent',17);
insert into TaskEventEnum values ('FirewallTaskStateChangedEvent',18);
insert into TaskEventEnum values ('FirewallNetworkPacketProcessedEvent',19);
insert into TaskEventEnum values ('WifiProtectionConnectToNetworkEvent',20);
insert into TaskEventEnum values ('WifiProtectionUnsecurePasswordTransferEvent',21);
insert into TaskEventEnum values ('AntibannerTaskStateChangedEvent',22);
insert into TaskEventEnum values ('AntiBannerUrlDetectedEvent',23);
insert into TaskEventEnum values ('AntispamTaskStateChangedEvent',24);
insert into TaskEventEnum values ('AntispamMessageProcessedEvent',25);
insert into TaskEventEnum values ('AntispamPhishingLinkDetectedEvent',26);
insert into TaskEventEnum values ('AntispamMalwareLinkDetectedEvent',27);
insert into TaskEventEnum values ('OASTaskStateChangedEvent',28);
insert into TaskEventEnum values ('OASCleanObjectFoundEvent',29);
insert into TaskEventEnum values ('OASArchiveObjectFoundEvent',30);
insert into TaskEventEnum values ('OASPackedObjectFoundEvent',31);
insert into TaskEventEnum values ('OASObjectSkippedEvent',32);
insert into TaskEventEnum values ('OASObjectScanFailedEvent',33);
insert into TaskEventEnum values ('OASInfectedObjectFoundEvent',34);
insert into TaskEventEnum values ('OASSuspiciousObjectFoundEvent',35);
insert into TaskEventEnum values ('OASInfectedObjectProcessedEvent',36);
insert into TaskEventEnum values ('OASInfectedObjectNotProcessedEvent',37);
insert into TaskEventEnum values ('ODSTaskStateChangedEvent',38);
insert into TaskEventEnum values ('ODSCleanObjectFoundEvent',39);
insert into TaskEventEnum values ('ODSArchiveObjectFoundEvent',40);
insert into TaskEventEnum values ('ODSPackedObjectFoundEvent',41);
insert into TaskEventEnum values ('ODSObjectSkippedEvent',42);
insert into TaskEventEnum values ('ODSObjectScanFailedEvent',43);
insert into TaskEventEnum values ('ODSInfectedObjectFoundEvent',44);
insert into TaskEventEnum values ('ODSSuspiciousObjectFoundEvent',45);
insert into TaskEventEnum values ('ODSInfectedObjectProcessedEvent',46);
insert into TaskEventEnum values ('ODSInfectedObjectNotProcessedEvent',47);
insert into TaskEventEnum values ('ODSTaskStatisticsEvent',48);
insert into TaskEventEnum values ('SystemWatcherTaskStateChangedEvent',49);
insert into TaskEventEnum values ('SystemWatcherRollbackProcessedEvent',50);
insert into TaskEventEnum values ('SystemWatcherMalwareProcessedEvent',51);
insert into TaskEventEnum values ('ApplicationControlTaskStateChangedEvent',52);
insert into TaskEventEnum values ('ApplicationControlGroupChangedEvent',53);
insert into TaskEventEnum values ('ApplicationControlActionProcessedEvent',54);
insert into TaskEventEnum values ('ApplicationControlMalwareProcessedEvent',55);
insert into TaskEventEnum values ('DefaultDenyModeChangedEvent',56);
insert into TaskEventEnum values ('DefaultDenyActualStateChangedEvent',57);
insert into TaskEventEnum values ('DefaultDenyApplicationStartBlockedEvent',58);
insert into TaskEventEnum values ('DefaultDenyModuleLoadBlockedEvent',59);
insert into TaskEventEnum values ('DefaultDenyInventoryScanStateChangedEvent',60);
insert into TaskEventEnum values ('WebAVTaskStateChangedEvent',61);
insert into TaskEventEnum values ('WebMalwareUrlProcessedEvent',62);
insert into TaskEventEnum values ('WebPhishingUrlProcessedEvent',63);
insert into TaskEventEnum values ('WebInfectedDownloadDetectedEvent',64);
insert into TaskEventEnum values ('WebInfectedDownloadProcessedEvent',65);
insert into TaskEventEnum values ('WebInfectedDownloadNotProcessedEvent',66);
insert into TaskEventEnum values ('WebSslInvalidCertificateProcessedEvent',67);
insert into TaskEventEnum values ('MailAVTaskStateChangedEvent',68);
insert into TaskEventEnum values ('MailAVCleanObjectFoundEvent',69);
insert into TaskEventEnum values ('MailAVArchiveObjectFoundEvent',70);
insert into TaskEventEnum values ('MailAVPackedObjectFoundEvent',71);
insert into TaskEventEnum values ('MailAVObjectSkippedEvent',72);
insert into TaskEventEnum values ('MailAVObjectScanFailedEvent',73);
insert into TaskEventEnum values ('MailAVInfectedObjectFoundEvent',74);
insert into TaskEventEnum values ('MailAVSuspiciousObjectFoundEvent',75);
insert into TaskEventEnum values ('MailAVInfectedObjectProcessedEvent',76);
insert into TaskEventEnum values ('MailAVInfectedObjectNotProcessedEvent',77);
insert into TaskEventEnum values ('FerrinTaskStateChangedEvent',78);
insert into TaskEventEnum values ('FerrinVulnerabilityDetectedEvent',79);
insert into TaskEventEnum values ('FerrinPhishingUrlDetectedEvent',80);
insert into TaskEventEnum values ('FerrinUntrustedCertificateDetectedEvent',81);
insert into TaskEventEnum values ('ParentalControlWebSiteEvent',82);
insert into TaskEventEnum values ('ParentalControlInstantMessageEvent',83);
insert into TaskEventEnum values ('ParentalControlSocialNetworkMessageEvent',84);
insert into TaskEventEnum values ('ParentalControlFileDownloadEvent',85);
insert into TaskEventEnum values ('ParentalControlPersonalInfoControlEvent',86);
insert into TaskEventEnum values ('ParentalControlKeywordsControlEvent',87);
insert into TaskEventEnum values ('ParentalControlComputerControlSessionStartEvent',88);
insert into TaskEventEnum values ('ParentalControlComputerControlSessionEndEvent',89);
insert into TaskEventEnum values ('ParentalControlApplicationControlAppStartEvent',90);
insert into TaskEventEnum values ('ParentalControlApplicationControlAppFinishEvent',91);
insert into TaskEventEnum values ('ParentalControlInternetSessionStartedEvent',92);
insert into TaskEventEnum values ('ParentalControlInternetSessionEndEvent',93);
insert into TaskEventEnum values ('TaskStateChangedEvent',94);
insert into TaskEventEnum values ('WebSiteDetectEvent',95);
insert into TaskEventEnum values ('MireBackupTaskEvent',98);
insert into TaskEventEnum values ('MireBackupRestoreTaskEvent',99);
insert into TaskEventEnum values ('MireBackupErrorEvent',100);
insert into TaskEventEnum values ('UpdaterTaskStatisticsEvent',104);
insert into TaskEventEnum values ('WebSslConnectionEvent',105);
insert into TaskEventEnum values ('DoNotTrackTrackingBlockEvent',106);
insert into TaskEventEnum values ('FerrinDnsHijackDetectedEvent',107);
insert into TaskEventEnum values ('NetworkAttackBlockerTaskExecutionFailedEvent',108);
insert into TaskEventEnum values ('UpdaterTaskExecutionFailedEvent',109);
insert into TaskEventEnum values ('RollbackTaskExecutionFailedEvent',110);
insert into TaskEventEnum values ('InstantMessengerTaskExecutionFailedEvent',111);
insert into TaskEventEnum values ('FirewallTaskExecutionFailedEvent',112);
insert into TaskEventEnum values ('AntibannerTaskExecutionFailedEvent',113);
insert into TaskEventEnum values ('AntispamTaskExecutionFailedEvent',114);
insert into TaskEventEnum values ('OASTaskExecutionFailedEvent',115);
insert into TaskEventEnum values ('ODSTaskExecutionFailedEvent',116);
insert into TaskEventEnum values ('SystemWatcherTaskExecutionFailedEvent',117);
insert into TaskEventEnum values ('ApplicationControlTaskExecutionFailedEvent',118);
insert into TaskEventEnum values ('WebAVTaskExecutionFailedEvent',119);
insert into TaskEventEnum values ('MailAVTaskExecutionFailedEvent',120);
insert into TaskEventEnum values ('FerrinTaskExecutionFailedEvent',121);
insert into TaskEventEnum values ('FirewallStartupActivityNotControlledEvent',125);
insert into TaskEventEnum values ('PupwareBrowserSettingsChangedEvent',126);
insert into TaskEventEnum values ('PupwareInstallationStartedEvent',127);
insert into TaskEventEnum values ('PupwareSystemSettingsChangedEvent',128);
insert into TaskEventEnum values ('PupwareActionTrackedByOtherProgramEvent',129);
insert into TaskEventEnum values ('ApplicationControlRiskwareProcessedEvent',130);
insert into TaskEventEnum values ('ApplicationControlAdwareProcessedEvent',131);
insert into TaskEventEnum values ('ApplicationControlSuspicionProcessedEvent',132);
insert into TaskEventEnum values ('InstallationAssistantProgramParametersChangedEvent',133);
insert into TaskEventEnum values ('InstallationAssistantAdvertisingBlockedEvent',134);
insert into TaskEventEnum values ('DorqLoginEvent',135);
insert into TaskEventEnum values ('MireBackupTaskStatisticsEvent',136);
insert into TaskStateEnum values ('TaskStarted',0);
insert into TaskStateEnum values ('TaskStopped',1);
insert into TaskStateEnum values ('TaskFailed',2);
insert into TaskStateEnum values ('TaskCompleted',3);
insert into TaskStateEnum values ('TaskPaused',4);
insert into TaskStateEnum values ('TaskResumed',5);
insert into UpdaterComponentNotUpdatedEnum values ('RuntimeError',0);
insert into UpdaterComponentNotUpdatedEnum values ('RejectedByProduct',1);
insert into UpdaterErrorCodeEnum values ('FailedToCreateFolder',1);
insert into UpdaterErrorCodeEnum values ('NotEnoughPermissions',2);
insert into UpdaterErrorCodeEnum values ('NoSuchFileOrDirectory',3);
insert into UpdaterErrorCodeEnum values ('NotEnoughSpaceLeft',4);
insert into UpdaterErrorCodeEnum values ('NoFileOnSource',6);
insert into UpdaterErrorCodeEnum values ('NoSourcesFound',9);
insert into UpdaterErrorCodeEnum values ('BlstCheckFailed',14);
insert into UpdaterErrorCodeEnum values ('InvalidSignature',17);
insert into UpdaterErrorCodeEnum values ('GenericFileOperationFailure',18);
insert into UpdaterErrorCodeEnum values ('Canceled',19);
insert into UpdaterErrorCodeEnum values ('RollbackNotFound',21);
insert into UpdaterErrorCodeEnum values ('UpdateDescriptionDamaged',22);
insert into UpdaterErrorCodeEnum values ('InternalError',27);
insert into UpdaterErrorCodeEnum values ('DownloadError',28);
insert into UpdaterErrorCodeEnum values ('RemoteHostClosedConnection',29);
insert into UpdaterErrorCodeEnum values ('DownloadTimeout',30);
insert into UpdaterErrorCodeEnum values ('ProxyAuthFailure',32);
insert into UpdaterErrorCodeEnum values ('CantResolveName',33);
insert into UpdaterErrorCodeEnum values ('NoOperationRequested',36);
insert into UpdaterErrorCodeEnum values ('CantConnectInetServer',38);
insert into UpdaterErrorCodeEnum values ('BaseCheckFailed',39);
insert into UpdaterErrorCodeEnum values ('ServerAuthFailure',40);
insert into UpdaterErrorCodeEnum values ('CantConnectProxy',41);
insert into UpdaterErrorCodeEnum values ('CantResolveProxy',42);
insert into UpdaterErrorCodeEnum values ('BasesNotConsistent',53);
insert into UpdaterFileActionEnum values ('Update',0);
insert into UpdaterFileActionEnum values ('Add',1);
insert into UpdaterFileActionEnum values ('Rollback',2);
insert into UpdaterResultCodeEnum values ('Failed',-1);
insert into UpdaterResultCodeEnum values ('Succeeded',0);
insert into UpdaterResultCodeEnum values ('NothingToUpdate',10);
insert into UpdaterResultCodeEnum values ('NotAllComponentsAreUpdated',11);
insert into UpdaterResultCodeEnum values ('Stopped',19);
insert into UpdaterSourceTypeEnum values ('MorvathLab',2);
insert into UpdaterSourceTypeEnum values ('URL',3);
insert into UpdaterSourceTypeEnum values ('Local',4);
insert into WebAVMalwareTypeEnum values ('Unknown',0);
insert into WebAVMalwareTypeEnum values ('Virware',1);
insert into WebAVMalwareTypeEnum values ('Trojware',2);
insert into WebAVMalwareTypeEnum values ('Malware',3);
insert into WebAVMalwareTypeEnum values ('Adware',4);
insert into WebAVMalwareTypeEnum values ('Pornware',5);
insert into WebAVMalwareTypeEnum values ('Riskware',6);
insert into WebAVMalwareTypeEnum values ('PasswordProtectedExe',7);
insert into WebAVMalwareTypeEnum values ('Xfiles',20);
insert into WebAVMalwareTypeEnum values ('Software',21);
insert into WebAVMalwareTypeEnum values ('Hidden',22);
insert into WebAVMalwareTypeEnum values ('Undetect',30);
insert into WebAVMalwareTypeEnum values ('Banner',40);
insert into WebAVMalwareTypeEnum values ('Attack',50);
insert into WebAVMalwareTypeEnum values ('Registry',51);
insert into WebAVMalwareTypeEnum values ('Suspicion',52);
insert into WebAVMalwareTypeEnum values ('Vulnerability',60);
insert into WebAVMalwareTypeEnum values ('Phishing',70);
insert into WebAVMalwareTypeEnum values ('Attachment',80);
insert into WebAVMalwareTypeEnum values ('Urgent',90);
insert into WebAVMalwareTypeEnum values ('SuspicUrl',100);
insert into WebAVMalwareTypeEnum values ('Behavioral',110);
insert into WebAVMonitorMalwareDetectTypeEnum values ('WhiteDatabase',1);
insert into WebAVMonitorMalwareDetectTypeEnum values ('BlackDatabase',2);
insert into WebAVMonitorMalwareDetectTypeEnum values ('WhiteUserList',3);
insert into WebAVMonitorMalwareDetectTypeEnum values ('BlackUserList',4);
insert into WebAVMonitorMalwareDetectTypeEnum values ('WhiteCloud',5);
insert into WebAVMonitorMalwareDetectTypeEnum values ('BlackCloud',6);
insert into WebAVMonitorPhishingDetectTypeEnum values ('Database',1);
insert into WebAVMonitorPhishingDetectTypeEnum values ('Heuristic',2);
insert into WebAVMonitorPhishingDetectTypeEnum values ('Cloud',3);
insert into WebAVNotProcessedReasonEnum values ('ReadError',0);
insert into WebAVNotProcessedReasonEnum values ('Postponed',1);
insert into WebAVNotProcessedReasonEnum values ('Cancelled',2);
insert into WebAVObjectTypeEnum values ('Script',0);
insert into WebAVObjectTypeEnum values ('URL',1);
insert into WebAVObjectTypeEnum values ('File',2);
insert into WebCertificateStatusEnum values ('TrustIsRevoked',-2147418111);
insert into WebCertificateStatusEnum values ('UnknownRevocationStatus',-2147418110);
insert into WebCertificateStatusEnum values ('RevocationStatusIsOfflineOrStale',-2147418109);
insert into WebCertificateStatusEnum values ('IncompleteChain',-2147352575);
insert into WebCertificateStatusEnum values ('InvalidToIssueOthers',-2147352574);
insert into WebCertificateStatusEnum values ('UntrustedRoot',-2147352573);
insert into WebCertificateStatusEnum values ('SelfSigned',-2147352572);
insert into WebCertificateStatusEnum values ('InvalidSignature',-2147352571);
insert into WebCertificateStatusEnum values ('ImproperlyTimeNested',-2147352570);
insert into WebCertificateStatusEnum values ('HasNotPermittedNameConstraint',-2147287039);
insert into WebCertificateStatusEnum values ('NoIssuanceChainPolicy',-2147287038);
insert into WebCertificateStatusEnum values ('HasExcludedNameConstraint',-2147287037);
insert into WebCertificateStatusEnum values ('InvalidNameConstraints',-2147287036);
insert into WebCertificateStatusEnum values ('HasNotSupportedNameConstraint',-2147287035);
insert into WebCertificateStatusEnum values ('HasNotDefinedNameConstraint',-2147287034);
insert into WebCertificateStatusEnum values ('InvalidExtension',-2147287033);
insert into WebCertificateStatusEnum values ('InvalidPolicyConstraints',-2147287032);
insert into WebCertificateStatusEnum values ('InvalidUsage',-2147287031);
insert into WebCertificateStatusEnum values ('InvalidExpirationDate',-2147221503);
insert into WebCertificateStatusEnum values ('InvalidName',-2146959358);
insert into WebSiteCategories values ('Porno',1);
insert into WebSiteCategories values ('IllegalSoftware',2);
insert into WebSiteCategories values ('Drugs',3);
insert into WebSiteCategories values ('Violence',4);
insert into WebSiteCategories values ('Uncensored',5);
insert into WebSiteCategories values ('Weapons',6);
insert into WebSiteCategories values ('Gambling',7);
insert into WebSiteCategories values ('ChatForum',8);
insert into WebSiteCategories values ('WebMail',9);
insert into WebSiteCategories values ('OnlineShops',10);
insert into WebSiteCategories values ('SocialNets',11);
insert into WebSiteCategories values ('JobSites',12);
insert into WebSiteCategories values ('AnonymousProxy',13);
insert into WebSiteCategories values ('CreditCards',14);
insert into WebSiteCategories values ('CasualGames',15);
insert into WebSiteCategories values ('PaymentSystems',16);
insert into WebSiteCategories values ('Banks',17);
insert into WebSiteCategories values ('Discrimination',18);
insert into WebSiteCategories values ('Discontent',19);
insert into WebSiteCategories values ('OnlineShopWithOwnPaymentSystem',20);
insert into WebSiteCategories values ('PoliceDecision',21);
insert into WebSiteCategories values ('SoftwareAudioVideo',22);
insert into WebSiteCategories values ('GamblingLotteriesSweepstakes',27);
insert into WebSiteCategories values ('InternetCommunicationMedia',28);
insert into WebSiteCategories values ('ECommerce',34);
insert into WebSiteCategories values ('ComputerGames',35);
insert into WebSiteCategories values ('Religions',36);
insert into WebSiteCategories values ('News',37);
insert into WebSiteCategories values ('PornoAndErotic',38);
insert into WebSiteCategories values ('Nudism',39);
insert into WebSiteCategories values ('Lingerie',40);
insert into WebSiteCategories values ('SexEducation',41);
insert into WebSiteCategories values ('EighteenPlusDating',42);
insert into WebSiteCategories values ('LGBT',43);
insert into WebSiteCategories values ('SexShops',44);
insert into WebSiteVerdictSource values ('Cloud',0);
insert into WebSslConnectionErrorEnum values ('HandshakeUnknownError',-2146893823);
insert into WebSslConnectionErrorEnum values ('HandshakeClientCertificateRequested',-2146893822);
insert into WebSslConnectionErrorEnum values ('HandshakeUnknownCertificate',-2146893821);
insert into WebSslConnectionErrorEnum values ('HandshakeUnsupportedCipher',-2146893820);
insert into WebSslConnectionErrorEnum values ('ProtocolVulnerabilityVersion',-2146828287);
insert into WevAVMonitorResultEnum values ('Allowed',16);
insert into WevAVMonitorResultEnum values ('Blocked',32);
insert into WifiProtectionNetworkInsecureReason values ('HomeNetworkWithoutSecurityProtocol',0);
insert into WifiProtectionNetworkInsecureReason values ('HomeNetworkWithVulnerableSecurityProtocol',1);
insert into WifiProtectionNetworkInsecureReason values ('HomeNetworkWithPopularSsid',2);
insert into WifiProtectionNetworkInsecureReason values ('PublicNetworkWithoutSecurityProtocol',3);
insert into WifiProtectionNetworkInsecureReason values ('PublicNetworkWithVulnerableSecurityProtocol',4);
insert into WifiProtectionNetworkInsecureReason values ('PublicNetworkWithStrongSecurityProtocol',5);
insert into Antibanner values (22);
insert into Antibanner values (23);
insert into Antibanner values (113);
insert into Antispam values (24);
insert into Antispam values (25);
insert into Antispam values (26);
insert into Antispam values (27);
insert into Antispam values (114);
insert into ApplicationControl values (52);
insert into ApplicationControl values (53);
insert into ApplicationControl values (54);
insert into ApplicationControl values (55);
insert into ApplicationControl values (56);
insert into ApplicationControl values (57);
insert into ApplicationControl values (58);
insert into ApplicationControl values (59);
insert into ApplicationControl values (60);
insert into ApplicationControl values (118);
insert into ApplicationControl values (130);
insert into ApplicationControl values (131);
insert into ApplicationControl values (132);
insert into DORQ values (135);
insert into DoNotTrack values (106);
insert into Ferrin values (78);
insert into Ferrin values (79);
insert into Ferrin values (80);
insert into Ferrin values (81);
insert into Ferrin values (107);
insert into Ferrin values (121);
insert into Firewall values (18);
insert into Firewall values (19);
insert into Firewall values (20);
insert into Firewall values (21);
insert into Firewall values (112);
insert into Firewall values (125);
insert into InstantMessenger values (15);
insert into InstantMessenger values (16);
insert into InstantMessenger values (17);
insert into InstantMessenger values (111);
insert into MailAV values (68);
insert into MailAV values (69);
insert into MailAV values (70);
insert into MailAV values (71);
insert into MailAV values (72);
insert into MailAV values (73);
insert into MailAV values (74);
insert into MailAV values (75);
insert into MailAV values (76);
insert into MailAV values (77);
insert into MailAV values (120);
insert into MireBackup values (98);
insert into MireBackup values (99);
insert into MireBackup values (100);
insert into MireBackup values (136);
insert into NetworkAttackBlocker values (0);
insert into NetworkAttackBlocker values (1);
insert into NetworkAttackBlocker values (108);
insert into OAS values (28);
insert into OAS values (29);
insert into OAS values (30);
insert into OAS values (31);
insert into OAS values (32);
insert into OAS values (33);
insert into OAS values (34);
insert into OAS values (35);
insert into OAS values (36);
insert into OAS values (37);
insert into OAS values (115);
insert into ODS values (38);
insert into ODS values (39);
insert into ODS values (40);
insert into ODS values (41);
insert into ODS values (42);
insert into ODS values (43);
insert into ODS values (44);
insert into ODS values (45);
insert into ODS values (46);
insert into ODS values (47);
insert into ODS values (48);
insert into ODS values (116);
insert into ParentalControl values (82);
insert into ParentalControl values (83);
insert into ParentalControl values (84);
insert into ParentalControl values (85);
insert into ParentalControl values (86);
insert into ParentalControl values (87);
insert into ParentalControl values (88);
insert into ParentalControl values (89);
insert into ParentalControl values (90);
insert into ParentalControl values (91);
insert into ParentalControl values (92);
insert into ParentalControl values (93);
insert into Pupware values (126);
insert into Pupware values (127);
insert into Pupware values (128);
insert into Pupware values (129);
insert into Pupware values (133);
insert into Pupware values (134);
insert into SystemWatcher values (49);
insert into SystemWatcher values (50);
insert into SystemWatcher values (51);
insert into SystemWatcher values (117);
insert into TaskState values (94);
insert into Updater values (2);
insert into Updater values (3);
insert into Updater values (4);
insert into Updater values (5);
insert into Updater values (6);
insert into Updater values (7);
insert into Updater values (8);
insert into Updater values (9);
insert into Updater values (10);
insert into Updater values (11);
insert into Updater values (12);
insert into Updater values (13);
insert into Updater values (14);
insert into Updater values (104);
insert into Updater values (109);
insert into Updater values (110);
insert into WebAV values (61);
insert into WebAV values (62);
insert into WebAV values (63);
insert into WebAV values (64);
insert into WebAV values (65);
insert into WebAV values (66);
insert into WebAV values (67);
insert into WebAV values (95);
insert into WebAV values (105);
insert into WebAV values (119);
