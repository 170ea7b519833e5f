#include "own_folders.h"

#include "common/own_folder.h"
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

}  // namespace

void SecureOwnFolders(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  const auto take = [&](const std::u16string& path, Links allowed) {
    if (!path.empty()) qon::Guard(tracer, [&] { TakeFromUser(path, allowed); });
  };
  const std::u16string root = Expand(locator, u"%DataRoot%");
  take(std::u16string(qon::filesystem::GetParentPath(root)), Links::kOfSystem);
  take(root, Links::kOfSystem);
  // Until now nothing kept it from being empty, and so from becoming a link.
  take(Expand(locator, u"%TraceRoot%"), Links::kNone);
  for (const std::u16string_view folder : kFolders) {
    const std::u16string path = Expand(locator, folder);
    if (path.empty()) continue;
    const qon::result_t result = qon::Guard(tracer, [&] { return MakeOwnFolder(path); });
    if (qon::QON_SUCCEEDED(result)) continue;
    QON_TRACE(tracer, 300) << path << " is open to users: " << qon::ResultText{result};
  }
}

}  // namespace bl
