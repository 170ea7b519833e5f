/*
 * Traces which of the product's necessary files are missing, and on request lists the data folder.
 * Once objects are initialised, the folder of the databases and the data folder are checked; the
 * delayed startup signal lists the data folder whatever the checks found. Paths and names come
 * from environment variables at the time of the signal, and a check whose variables are empty is
 * skipped. Listings run as tasks of their own and only if a diagnostics switch is on.
 */
#include "trace_data_directory_contents.h"

#include "common/recursive_directory_walk.h"
#include "platform/qon/host_control.h"
#include "platform/qon/service_hooks.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

// Enough to show C:\Data\a\b when C:\Data is listed.
constexpr std::uint32_t kListingDepth = 2;

// Any result but sOk counts as missing, also a failure to look.
bool IsThere(const std::u16string& folder, std::u16string_view name) {
  return qon::filesystem::CheckExists(qon::filesystem::Join(folder, name)) == qon::sOk;
}

// A folder that cannot be read is not called empty.
bool IsEmpty(const std::u16string& folder) {
  qon::FileFind search;
  result_t result = search.Open(folder);
  // Passes over the entries for the folder itself and its parent, which do not make it full. It
  // ends with sOk at a real name, with sFalse when there are no more, and with another code on an
  // error.
  while (result == qon::sOk && qon::FileFind::IsDotOrDotDot(search.GetName())) {
    result = search.Next();
  }
  return result == qon::sFalse;
}

bool HasXmlFiles(const std::u16string& folder) {
  windows::FileSearch search;
  windows::EntryData found;
  return search.FindFirst(qon::filesystem::Join(folder, u"*.xml"), found);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<TraceDataDirectoryContents>(0xD18CFCAA);

TraceDataDirectoryContents::TraceDataDirectoryContents(LogicEnvironment& environment)
    : Logic(environment, "TraceDataDirectoryContents") {
  Connect(Signals().OnObjectInitDone, &TraceDataDirectoryContents::OnObjectInitDone);
  Connect(Signals().OnStartupDelayed, &TraceDataDirectoryContents::OnStartupDelayed);
}

result_t TraceDataDirectoryContents::OnObjectInitDone() {
  // Whatever the checks find is only traced or flagged; the result stays sOk, so missing files do
  // not fail the initialisation.
  CheckBasesFolder();
  CheckDataFolderFiles();
  return qon::sOk;
}

void TraceDataDirectoryContents::CheckBasesFolder() {
  const std::u16string folder = ExpandEnvironmentString(u"%Bases%");
  if (folder.empty()) return;
  // No return here: an empty folder has no *.xml files either, so it gets both lines and the flag.
  if (IsEmpty(folder)) {
    QON_TRACE(Tracer(), 500) << "AV bases directory \"" << folder << "\" is empty";
  }
  if (HasXmlFiles(folder)) return;
  QON_TRACE(Tracer(), 500) << folder << " has no *.xml files";
  // The host need not offer this interface; then the trace is all there is.
  const auto control = qon::TryGetInterface<qon::IDiagnosticsControl>(GetServiceLocator());
  if (control) Guard([&] { return control->SetFlag(0); });
}

// Files may be there in their packed form or in the other; the traces name the packed one.
void TraceDataDirectoryContents::CheckDataFolderFiles() {
  const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
  const std::u16string packedHelper = ExpandEnvironmentString(u"%NyqHlpPackedFileName%");
  const std::u16string helper = ExpandEnvironmentString(u"%NyqHlpFileName%");
  const std::u16string packedConfig = ExpandEnvironmentString(u"%NyqClntPackedConfigName%");
  const std::u16string config = ExpandEnvironmentString(u"%NyqClntConfigName%");
  // One missing variable drops the whole check, that of settings.kvdb included.
  if (folder.empty() || packedHelper.empty() || helper.empty() || packedConfig.empty() ||
      config.empty()) {
    return;
  }
  constexpr const char16_t* kSettings = u"settings.kvdb";
  const bool hasHelper = IsThere(folder, packedHelper) || IsThere(folder, helper);
  const bool hasConfig = IsThere(folder, packedConfig) || IsThere(folder, config);
  const bool hasSettings = IsThere(folder, kSettings);
  // Before the single lines and only once, however many of the three are missing.
  if (!hasHelper || !hasConfig || !hasSettings) TraceFolderContents(folder);
  if (!hasHelper) QON_TRACE(Tracer(), 300) << packedHelper << " not exist";
  if (!hasConfig) QON_TRACE(Tracer(), 300) << packedConfig << " not exist";
  if (!hasSettings) QON_TRACE(Tracer(), 500) << kSettings << " not exist";
}

void TraceDataDirectoryContents::OnStartupDelayed() {
  const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
  if (folder.empty()) {
    QON_TRACE(Tracer(), 300) << "Failed to get path";
    return;
  }
  TraceFolderContents(folder);
}

void TraceDataDirectoryContents::TraceFolderContents(const std::u16string& folder) {
  if (!IsDirectoryListingEnabled()) return;
  // The task may run after this call has returned, so it has its own copy of the folder and takes
  // the module's tracer instead of touching this object.
  FireAsync([folder] { DumpDirectoryContent(ModuleTracer().Get(), folder, kListingDepth); });
}

bool TraceDataDirectoryContents::IsDirectoryListingEnabled() const {
  const auto switches = qon::TryGetInterface<qon::IDiagnosticsSwitches>(GetServiceLocator());
  const auto isOn = [&](std::uint32_t feature) {
    bool enabled = false;
    return qon::QON_SUCCEEDED(switches->IsEnabled(feature, enabled)) && enabled;
  };
  // The order matters: isOn uses the pointer, which is null when there is no such service. Either
  // feature is enough, and one that cannot be queried counts as off.
  return switches && (isOn(1) || isOn(2));
}

}  // namespace bl
