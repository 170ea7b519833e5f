#include "import_postponed_configurations_logic.h"

#include "common/system_owned.h"
#include "platform/product/configuration_installer.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// The name of a folder and this name an empty file beside it, once the folder is installed.
constexpr std::u16string_view kInstalled = u".installed";

bool IsMarked(const std::u16string& mark) {
  windows::File file;
  return qon::filesystem::CheckIsDirectory(mark) == qon::sFalse && OpenSystemOwned(mark, file);
}

// A mark that outlives its folder would keep the next one of that name from being installed.
void RemoveUselessMark(std::u16string_view path) {
  if (!path.ends_with(kInstalled)) return;
  const std::u16string_view folder = path.substr(0, path.size() - kInstalled.size());
  if (qon::filesystem::CheckExists(folder) == qon::sFalse) qon::filesystem::DeleteFile(path);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<ImportPostponedConfigurationsLogic>(0x5E869F33);

ImportPostponedConfigurationsLogic::ImportPostponedConfigurationsLogic(
    LogicEnvironment& environment)
    : PipelinedLogic(environment, "PostponedConfigurationsImporter") {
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
  Guard([&] { ImportAll(); });
  NotifySinks(&IPostponedConfigurationsEvents::OnImportFinished);
}

// Whoever owns the folder could exchange what is in it.
void ImportPostponedConfigurationsLogic::ImportAll() const {
  const std::u16string folder =
      qon::filesystem::Join(ExpandEnvironmentString(u"%DataRoot%"), u"PostponedAddConfiguration");
  windows::File held;
  if (!OpenSystemOwned(folder, held)) {
    if (qon::filesystem::CheckExists(folder) == qon::sOk) TraceForeign(folder);
    return;
  }
  for (const std::u16string& path : FindConfigurations(folder)) {
    if (IsStopping()) return;
    ImportOnce(path);
  }
}

// A folder that cannot be removed is found again at the next start, when the user may have changed
// what it has set.
void ImportPostponedConfigurationsLogic::ImportOnce(const std::u16string& path) const {
  windows::File held;
  if (!OpenSystemOwned(path, held) || IsOpenToOthers(held)) return TraceForeign(path);
  const std::u16string mark = path + std::u16string(kInstalled);
  if (!IsMarked(mark)) {
    if (!ImportConfiguration(path)) return;
    windows::WriteFileAtomically(mark, {});
  }
  held.Close();
  const result_t result = qon::filesystem::RemoveAll(path);
  if (qon::QON_SUCCEEDED(result)) {
    qon::filesystem::DeleteFile(mark);
  } else {
    QON_TRACE(Tracer(), 500) << "Failed to remove postponed configuration folder: " << path
                             << ", rc = " << qon::Hex(result);
  }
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
