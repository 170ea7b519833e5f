#include "own_folders.h"

#include "common/own_folder.h"
#include "common/system_owned.h"
#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "startup_helpers.h"

namespace bl {
namespace {

// Those above others come first.
constexpr std::u16string_view kFolders[] = {
    u"%Bases%",
    u"%DataFolder%",
    u"%DataFolder%\\ipm",
    u"%Report%",
    u"%Report%\\Database",
    u"%DataRoot%\\PostponedAddConfiguration",
    u"%TraceRoot%\\SafeBrowser",
    u"%TraceRoot%\\SafeBrowser\\%ProductType%",
};

// Empty when the host doesn't know it.
std::u16string Expand(qon::IServiceLocator* locator, std::u16string_view text) {
  std::u16string path;
  const qon::result_t result = AskHost<qon::IEnvironment>(
      locator, [&](auto& environment) { return environment.Expand(std::u16string(text), path); });
  const bool isKnown = qon::QON_SUCCEEDED(result) && qon::filesystem::IsAbsolutePath(path) &&
                       path.find(u'%') == path.npos;
  return isKnown ? path : std::u16string();
}

// The folders in which users make entries, too.
bool TakeFoldersAbove(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  const std::u16string root = Expand(locator, u"%DataRoot%");
  // Until now nothing kept the traces' folder from being empty, and so from becoming a link.
  const std::pair<std::u16string, Links> folders[] = {
      {std::u16string(qon::filesystem::GetParentPath(root)), Links::kOfSystem},
      {root, Links::kOfSystem},
      {Expand(locator, u"%TraceRoot%"), Links::kNone}};
  bool wasAnyUsers = false;
  for (const auto& [path, links] : folders) {
    if (!IsBelowProgramData(path)) continue;
    qon::Guard(tracer, [&] { wasAnyUsers |= TakeFromUser(path, links); });
  }
  return wasAnyUsers;
}

void MakeOwnFolders(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  for (const std::u16string_view folder : kFolders) {
    const std::u16string path = Expand(locator, folder);
    if (path.empty()) continue;
    const qon::result_t result = qon::Guard(tracer, [&] { return MakeOwnFolder(path); });
    if (qon::QON_SUCCEEDED(result)) continue;
    QON_TRACE(tracer, 300) << path << " is open to users: " << qon::ResultText{result};
  }
}

}  // namespace

// Somebody may put a link of his there after the first look.
void SecureOwnFolders(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  constexpr int kMostAttempts = 100;
  int attempts = 0;
  TakeFoldersAbove(locator, tracer);
  do {
    MakeOwnFolders(locator, tracer);
  } while (TakeFoldersAbove(locator, tracer) && ++attempts < kMostAttempts);
  // The updater reads the list of its sites without asking who has made it.
  const std::u16string sites = Expand(locator, u"%DataFolder%\\updcfg.xml");
  if (!sites.empty()) qon::Guard(tracer, [&] { RemoveForeign(sites); });
}

}  // namespace bl
