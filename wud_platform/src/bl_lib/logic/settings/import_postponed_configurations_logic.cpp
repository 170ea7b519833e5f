#include "import_postponed_configurations_logic.h"

#include "common/system_owned.h"
#include "configuration_folder.h"
#include "platform/product/configuration_installer.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"

namespace bl {
namespace {

// The name of a folder and this name: a file beside it that lists what was installed.
constexpr std::u16string_view kInstalled = u".installed";

std::u16string GetMark(const std::u16string& path) { return path + std::u16string(kInstalled); }

std::string ReadMark(const std::u16string& path) {
  const auto files = ReadSystemOwned(GetMark(path));
  return files && files->empty() ? ListFiles(path)  // older versions have listed none
                                 : files.value_or("");
}

// A mark that outlives its folder would keep the next one of that name from being installed.
void RemoveUselessMark(std::u16string_view path) {
  if (!path.ends_with(kInstalled)) return;
  const std::u16string_view folder = path.substr(0, path.size() - kInstalled.size());
  if (qon::filesystem::CheckExists(folder) == qon::sFalse) qon::filesystem::DeleteFile(path);
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ImportPostponedConfigurationsLogic, IPersistentStorage>(0x5E869F33);

ImportPostponedConfigurationsLogic::ImportPostponedConfigurationsLogic(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : PipelinedLogic(environment, "PostponedConfigurationsImporter"), m_storage(storage) {
  Connect(Signals().OnStartupDelayed, &ImportPostponedConfigurationsLogic::OnStartupDelayed);
}

void ImportPostponedConfigurationsLogic::OnStartupDelayed() { StartImport(); }

result_t ImportPostponedConfigurationsLogic::StartImport() {
  if (m_isStarted.exchange(true)) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Import started";
  Guard([&] { PostTask([this] { Import(); }); });
  return qon::sOk;
}

// Whoever waits for the end must not wait forever.
void ImportPostponedConfigurationsLogic::Import() {
  RetryUntilDone(&ImportPostponedConfigurationsLogic::ImportAll);
  NotifySinks(&IPostponedConfigurationsEvents::OnImportFinished);
}

// Whoever owns the folder could exchange what is in it.
result_t ImportPostponedConfigurationsLogic::ImportAll() {
  if (AreOldSettingsDue(m_storage)) {
    QON_TRACE(Tracer(), 500) << "Import waits for the settings of an older version";
    return qon::eNotReady;
  }
  const std::u16string folder =
      qon::filesystem::Join(ExpandEnvironmentString(u"%DataRoot%"), u"PostponedAddConfiguration");
  windows::File held;
  if (!OpenSystemOwned(folder, held)) {
    if (qon::filesystem::CheckExists(folder) == qon::sOk) TraceForeign(folder);
    return qon::sOk;
  }
  for (const std::u16string& path : FindConfigurations(folder)) {
    if (IsStopping()) break;
    RetryUntilDone(path, [=, this] { return ImportOnce(path); });
  }
  return qon::sOk;
}

// A folder that cannot be removed in time is found again at the next start, when the user may have
// changed what it has set.
result_t ImportPostponedConfigurationsLogic::ImportOnce(const std::u16string& path) {
  windows::File held;
  if (!OpenConfiguration(path, held)) {
    // A virus scanner or a backup may read it.
    if (windows::GetLastError() == windows::ERROR_SHARING_VIOLATION) return qon::eLocked;
    TraceForeign(path);
    return qon::sOk;
  }
  std::string installed = ReadMark(path);
  if (!HasOnly(path, installed)) {
    if (!ImportConfiguration(path)) return qon::sOk;
    installed = ListFiles(path);  // with what the installer may have left there
    windows::WriteFileAtomically(GetMark(path), installed);
  }
  held.Close();
  RetryUntilDone(path, [=, this] { return Remove(path, installed); });
  return qon::sOk;
}

// Unless a newer configuration has come in its place.
result_t ImportPostponedConfigurationsLogic::Remove(const std::u16string& path,
                                                    const std::string& installed) const {
  if (!HasOnly(path, installed)) return qon::sOk;
  const result_t result = qon::filesystem::RemoveAll(path);
  if (qon::QON_SUCCEEDED(result)) {
    qon::filesystem::DeleteFile(GetMark(path));
  } else {
    QON_TRACE(Tracer(), 500) << "Failed to remove postponed configuration folder: " << path
                             << ", rc = " << qon::Hex(result);
  }
  return result;
}

void ImportPostponedConfigurationsLogic::TraceForeign(const std::u16string& path) const {
  QON_TRACE(Tracer(), 300) << "Left alone, as others than the system may have written it: " << path;
}

std::vector<std::u16string> ImportPostponedConfigurationsLogic::FindConfigurations(
    const std::u16string& folder) const {
  qon::FileFind search;
  result_t result = qon::OpenFolderSearch(search, folder);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Could not open dir " << folder << " rc = " << qon::Hex(result);
    return {};
  }
  std::vector<std::u16string> paths;
  for (; result == qon::sOk; result = search.Next()) {
    if (qon::FileFind::IsDotOrDotDot(search.GetName())) continue;
    std::u16string path = folder + u'\\' + search.GetName();
    if (IsConfiguration(path)) paths.push_back(std::move(path));
  }
  return paths;
}

bool ImportPostponedConfigurationsLogic::IsConfiguration(const std::u16string& path) const {
  if (qon::filesystem::CheckIsDirectory(path) != qon::sOk) {
    QON_TRACE(Tracer(), 700) << "File " << path << " is not a directory";
    RemoveUselessMark(path);
    return false;
  }
  QON_TRACE(Tracer(), 700) << "Found " << path << " in postponed configurations for import";
  return true;
}

bool ImportPostponedConfigurationsLogic::ImportConfiguration(const std::u16string& path) const {
  QON_TRACE(Tracer(), 700) << "Importing postponed configuration " << path;
  qon::objptr_t<product::IConfigurationInstaller> installer;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), installer),
                   "logic\\import_postponed_configurations_logic", 106);
  const result_t result = installer->Install(path, 1);
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Import configuration succeeded.";
    return true;
  }
  QON_TRACE(Tracer(), 300) << "Failed to install configuration, rc = " << qon::Hex(result);
  return result == product::IConfigurationInstaller::eRejected;
}

}  // namespace bl
