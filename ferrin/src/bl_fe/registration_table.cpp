/*
 * Turns a fixed table of components into registrations with the LogicFactory. A row gives the
 * name, the class id and the kind; the LogicConstructor found by that id gives the dependencies,
 * the interfaces and the function that constructs. Registering builds nothing: each row leaves a
 * creator with the factory. When the factory runs one, Create obtains the dependencies from that
 * same factory, which may set off the creation of further components, then constructs the
 * component and configures it.
 */
#include "registration_table.h"

#include <algorithm>
#include <iterator>

#include "configuration_hooks.h"
#include "wud_platform/bl/configuration_helpers.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// The class id is what binds a row to its LogicConstructor; the name serves for the registration
// and for error messages. A row without a constructor stops the registration, and the test of this
// table also refuses a constructor without a row, and an id that stands here twice. Moving a row
// can change who answers a shared interface, because the later registration wins: 0x0428BEA6 is to
// be answered by 0xAB2D6279, reporting::LegacyEventSink. Rows that name no kind are logics.
const LogicRow kRows[] = {
    {"Scheduler", 0x96227971},
    {"UIServiceLocatorRegistry", 0xAB58ECBF},
    {"DeviceGuardLogic", 0xDE2C1ADA},
    {"BsodAssertConfig", 0xA8431AEE},
    {"ProtectionState", 0x4DDB0CA9},
    {"StatisticsLogic", 0x18C79D60},
    {"ProductHotfix", 0xCF4DD8DE},
    {"MspWatcher", 0x760D4E11},
    {"ProductStateNotifications", 0x98F143C1},
    {"resource_saving_modes::ResourceSavingTaskManager", 0x6E2315E1},
    {"RebootManager", 0xA128D98C},
    {"RebootAfterUpdate", 0x6DFBA59D},
    {"UiLoadControl", 0xAE3DD5CF},
    {"ActiveDisinfectionManager", 0x5CBE0954},
    {"AdvancedDisinfectionService", 0x5DD19386},
    {"AdvancedDisinfectionNotificationHandler", 0x0F58BEDE},
    {"AskThreatDisinfectAction", 0xF6918BA4},
    {"FullScanCompletedEventSource", 0x67B164D7},
    {"PowerSavingMode", 0xB3D6407F},
    {"FixProfileNames", 0xC5C22A44},
    {"BalloonQueue", 0x84607B0F},
    {"NotificationReporter", 0x80F2ED81},
    {"DriverBlockingsLog", 0xE3AB1A10},
    {"QscanSchedule", 0x7178F69B},
    {"HipsSettingsCustomizer", 0x07E36C7B},
    {"MachineIdService", 0x3C73E443},
    {"BlLoc", 0x9AC14AC4},
    {"BalloonSilentMode", 0x3F5FA45A},
    {"UpdateHistory", 0xFD860723},
    {"HostFileController", 0x36F47906},
    {"NetDetectLogic", 0xB6FDD023},
    {"StartupMode", 0xCE747BC1},
    {"UpdatableSettingsService", 0xB2285FCA},
    {"VarnFileMonitorStarter", 0x3D5E3AD0},
    {"CrashOnceIn100Years", 0x14DA9621},
    {"UpdateState", 0x5E7B58BD},
    {"BasesState", 0x1F5A5EDD},
    {"FakeQpx", 0x12F8C63D},
    {"FlushReportdb", 0xF8C0D26F},
    {"StationLocked", 0xBD34EE23},
    {"LocalizationShortcut", 0x07D82481},
    {"VirtualAndSecuredKeyboard", 0x263C3E56},
    {"TraceDataDirectoryContents", 0xD18CFCAA},
    {"BlStatisticsProvider", 0xA94DD402},
    {"ComponentsUpdater", 0x215A12B3},
    {"UpdaterIdentity", 0x5006D783},
    {"IpmServerRequestController", 0xF17F5EAF},
    {"IPMCheckContentUpdatesController", 0x104C23C5},
    {"IdleDetector", 0xCB72F637},
    {"OsUpgrade", 0x0D9520ED},
    {"ThreatDisinfectEvents", 0xB2A78EED},
    {"QbSupport", 0x91D4FCD0},
    {"RetranslateOldReportAntimalwareEvents", 0x9D58E0F1},
    {"AlertLogic", 0xF353FD5F},
    {"PauseTasksInHibernation", 0xB164E47B},
    {"ConnectedStandby", 0xFB0F83BD},
    {"ShouldShowAlertLogic", 0x5D673CCD},
    {"Eula", 0x8D8FAB27},
    {"RestoreAfterWindowsRefresh", 0xB9891AA7},
    {"ProxyProvider", 0xF54C7DA0, RowKind::kService},
    {"TicketProvider", 0xDE3809FD},
    {"NyqInfoProvider", 0xDC8B875A},
    {"ProductStatesProvider", 0xE6B8592C},
    {"ProductSettingsUpgrader", 0xEDDA2305},
    {"SystemWatcherLogic", 0xC4622095, RowKind::kService},
    {"IPMService", 0x89406ADF},
    {"ParamResolver", 0x03000CD6},
    {"ObjectsCacheFactory", 0xE0495362},
    {"RollbackInfoCache", 0x9CF84DB1},
    {"NyqCache", 0x93F2F96B},
    {"ReportDb", 0x997D7B90},
    {"NewsNotifications", 0xAD120E81},
    {"TestStatisticsProvider", 0x78F18E1B},
    {"PersistentStorage", 0x0D7D3938},
    {"ThreadPool", 0x792B8838},
    {"SystemInfoSaverLogic", 0xED49340A},
    {"ErrorReportingLogic", 0xCDFDA768},
    {"CostAwareNetworking", 0xF843FA8E},
    {"SelfDefenceLogic", 0xE524A168},
    {"AutoUpdate", 0x288A7440},
    {"WebtoolbarServiceProvider", 0xF61DA3A5},
    {"OxrInstallerService", 0x73E0F64C},
    {"NetWatchController", 0x8C677082},
    {"ApplicationCategorizer", 0x6867BF56},
    {"NetWatchCompanion", 0x799277EF},
    {"DelayedStart", 0x2190401B},
    {"AvEngineStartupMonitor", 0x0E784D97},
    {"LegacyAskActionServices", 0x8C641794},
    {"InitModeResetter", 0xF5DE3142},
    {"RemoteConnectionChecker", 0x68A04806},
    {"MemoryManagementLogic", 0xC28C7F89},
    {"MemoryStatusWatchdog", 0x9DF4CE44},
    {"CustomBuildInfo", 0x02457276},
    {"ResetSettings", 0x0E19CF29},
    {"SelfProtectedProcesses", 0xFAED4DDE},
    {"reporting::ReportsWriter", 0x3F3D3F61},
    {"reporting::LegacyEventSink", 0xAB2D6279},
    {"UpdateController", 0x45276F6E},
    {"UserInteractionLinkInfo", 0x6C6AFF2D},
    {"HypervisorController", 0x7ED8479C},
    {"OrvikShortcutManager", 0xE9C6044F},
    {"product_update::ProductUpdate", 0xD5976219},
    {"product_update::ForceUpdateSettingsExporter", 0xA352E0E7},
    {"Agreements", 0x4DCC803F},
    {"ResourcesProvider", 0x0CDEFBA5},
    {"IntegrityControlWarmer", 0xCAF11846},
    {"AMBackgroundActivities", 0xFEBA8C5F},
    {"ProductStateWatcher", 0x08641892},
    {"ThreatsState", 0x0DD4BC40},
    {"ScanTaskStateProvider", 0x7F4BFF0D},
    {"SafeScanLogic", 0x02A8565D},
    {"ScanSystemMemoryProfileDecider", 0x9DCA9015},
    {"ThreatSettingsProviderLogic", 0x7B2E7BF5},
    {"ipm_localization_provider", 0x845253B3},
    {"AVEngineScanLevel", 0xBEB93299},
    {"UiSessionsProvider", 0x95FAAFDA},
    {"ShellServiceFacade", 0x8E9A921E},
    {"PasswordHandler", 0x23A2B984},
    {"NyqNetworkSettingsNotification", 0xFFF824B3},
    {"BasesLoadHandler", 0xF7D9D38D},
    {"ProductExitLocker", 0x4EC8BA8B},
    {"ProtectionStartController", 0x4E38775D},
    {"BasesNotificationLogic", 0x5C4D9C59},
    {"RecommendationsNotification", 0x2680CC98},
    {"notification_center::ForceUpdateRecommendationsLogic", 0x2AD01F89},
    {"ThreatsNotificationLogic", 0x1E1072F3},
    {"notification_center::IpmNewsNotificationLogic", 0x0B6C9EDE},
    {"IpmUserPreferencesPersistentStorageLogic", 0x26245176, RowKind::kService},
    {"FerrinNotificationCenterLogic", 0x38E6F396},
    {"ActionExecuterDispatcherLogic", 0x2EB22B49},
    {"ThreatsActionsRegistratorLogic", 0xF6DAB306},
    {"BasesActionsRegistratorLogic", 0x0F45364C},
    {"RecommendationActionsRegistratorLogic", 0x4DB2DA14},
    {"IpmNewsActionRegistratorLogic", 0x337EA873},
    {"IpmNewsActionHandler", 0x257C1986},
    {"OrvikPartnersScriptController", 0xAA5A7C19},
    {"SafeBrowserProfilesController", 0xD2A81391},
    {"ImportPostponedConfigurationsLogic", 0x5E869F33},
    {"NyqNeedUpdate", 0x076246E0},
    {"PluginsSupportLogic", 0xE5CF7D80},
    {"fe::ReportingPermissionChecker", 0x02F6A87C},
    {"AntiPhishingIntegrationLogic", 0x2D7CA11D},
    {"AntiPhishingStateLogic", 0xA8E34D03},
    {"WebConsoleEventPublishingLogic", 0x09517B24},
    {"ShowMissedBalloons", 0xAEA10D3D},
    {"TrafficInterception", 0xDF3F2E97},
    {"AskActionService", 0xAC7E353F},
    {"PrepareFerrinUninstallStatistics", 0x2A7AC0E6},
    {"NavtSignatureCheckerLogic", 0xDE670B41},
    {"ApplicationVerifierController", 0x7D323FEE},
    {"PylAlertCustomizerLogic", 0x4AD6C486},
    {"FlushMsiCriticalSettings", 0xF176C643},
    {"ArkDriversChecker", 0xDA4EC206},
    {"IpmParametersConfigurator", 0xFB15E7AF},
    {"IPMRequestParametersCollector", 0x21A3AAEF},
    {"ReinstallCertificates", 0xE96ED7EF},
    {"UserActivities", 0x66F5F11A},
    {"PatchResetSIObjectDB", 0x2F52FEB1},
};

// A dependency that may be absent never fails the creation; one that must exist fails it with its
// own exception.
LogicFactory::Instance Obtain(LogicFactory& factory,
                              const LogicConstructor::Dependency& dependency) {
  if (!dependency.isOptional) {
    LogicFactory::Instance found = factory.GetInterface(dependency.id);
    // The factory may also answer with nothing instead of throwing. That becomes an exception
    // here, so that a constructor can use what it needs without checking for null. An exception of
    // the factory itself passes through unchanged.
    if (!found) detail::ThrowLogicNotAvailable(dependency.id);
    return found;
  }
  // Whatever std::exception stopped the dependency, even one from deep inside its own creation,
  // ends as null. The constructor finds null in that place and has to check for it.
  try {
    return factory.GetInterface(dependency.id);
  } catch (const std::exception&) {
    return nullptr;
  }
}

// Runs when the factory wants the component, not at the registration. An exception from a needed
// dependency or from the construction leaves through here, and no half-made component is returned.
LogicFactory::Instance Create(LogicFactory& factory, const LogicConstructor& constructor) {
  // Has its full size from the start because it is filled from the back: the dependency at index i
  // stays at index i, where construct looks for it. With three of them the loop obtains 2, 1 and
  // 0. The index is unsigned, so it is compared before it is decremented; with none the body does
  // not run.
  LogicConstructor::Dependencies needed(constructor.needed.size());
  // The last one first: that is the order in which components come to life.
  for (std::size_t i = needed.size(); i-- > 0;) needed[i] = Obtain(factory, constructor.needed[i]);
  // The local variable keeps the environment at hand for both the construction and the
  // configuration, which work with a plain reference to it.
  const auto environment = GetLogic<ILogicEnvironment>(factory);
  // The cast is not checked at run time. Whatever answers ILogicEnvironment in this factory has to
  // be a LogicEnvironment.
  auto& logicEnvironment = static_cast<LogicEnvironment&>(*environment);
  LogicFactory::Instance component = constructor.construct(logicEnvironment, needed);
  // A constructor may return nothing; then there is nothing to configure, and the null goes back
  // to the factory. Otherwise the configuration is done before anyone who asked for the component
  // receives it.
  if (component) Configure(constructor.clsid, *component, logicEnvironment.Core().get());
  return component;
}

// Leaves out of all offered interfaces those that are meant for the inside, and keeps the order of
// the rest. From A, B, C with B inside only, A and C remain. An id that stands in insideOnly but
// not in all has no effect, and with an empty insideOnly the whole list is shown.
std::vector<qon::InterfaceId> GetShownInterfaces(const OfferedInterfaces& offered) {
  std::vector<qon::InterfaceId> shown;
  std::copy_if(offered.all.begin(), offered.all.end(), std::back_inserter(shown), [&](auto id) {
    const auto& inside = offered.insideOnly;
    return std::find(inside.begin(), inside.end(), id) == inside.end();
  });
  return shown;
}

}  // namespace

// A view of the static table, without a copy; it stays valid as long as the program runs.
std::span<const LogicRow> LogicRows() { return kRows; }

// To be called once for each factory: the test of this table expects a second call to throw. A
// failure in the middle does not undo the rows registered before it.
void RegisterLogicTable(LogicFactory& factory) {
  for (const LogicRow& row : kRows) {
    const LogicConstructor* constructor = LogicConstructor::Find(row.clsid);
    // Checked before the pointer is used below, and at the registration, so that a component that
    // nobody makes shows up at once with its name and not at the first request for it.
    if (!constructor) throw std::logic_error(std::string("nobody makes ") + row.name);
    // The creator outlives this loop, so it takes a copy of the pointer and no reference to a
    // local variable. The LogicConstructor itself has to live as long as the factory may create
    // components.
    const auto creator = [constructor](LogicFactory& f) { return Create(f, *constructor); };
    const OfferedInterfaces& offered = constructor->offered;
    // A logic is registered with two lists, everything it offers and what of it is shown outside.
    // A service has the full list alone; insideOnly is not consulted for it, so entries there have
    // no effect on a row of kind kService.
    if (row.kind == RowKind::kLogic) {
      factory.RegisterLogic(row.clsid, offered.all, GetShownInterfaces(offered), creator, true,
                            row.name);
    } else {
      factory.RegisterService(row.clsid, offered.all, creator, true, row.name);
    }
  }
}

}  // namespace bl
