/*
 * Finds the folder of reports through the environment of the host and deletes the files of the
 * store below it. GetReportsFolder settles first whether the folder may be touched at all, and a
 * failure there ends the work before anything is deleted. DeleteDb then walks the tree and asks
 * IsToBeDeleted about each entry.
 */
#include "reporting/old_store/report_db_diagnostics.h"

#include "common/recursive_directory_walk.h"
#include "common/system_owned.h"
#include "platform/qon/thread_pool.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/trace.h"

namespace bl {
namespace {

using qon::result_t;

constexpr const char* kSource = "logic\\report_db_diagnostics";

result_t GetReportsFolder(qon::IServiceLocator* locator, qon::ITracer* tracer,
                          std::u16string& folder) {
  qon::objptr_t<qon::IEnvironment> environment;
  const result_t found =
      qon::TraceFailedResult(tracer, kSource, 57, "qon::GetInterface(&m_sl, environment.Ref())",
                             qon::GetInterface(locator, environment));
  if (!qon::QON_SUCCEEDED(found)) return found;
  const result_t expanded = qon::TraceFailedResult(
      tracer, kSource, 58,
      "environment->ExpandEnvironmentVars(qon::detail::WcharArrayConverter(L\"%Report%\"), "
      "reportsFolder)",
      environment->Expand(u"%Report%", folder));
  if (!qon::QON_SUCCEEDED(expanded)) return expanded;
  // Everything below the folder goes: it had better be the right one, and no link that somebody has
  // made before the product came.
  return qon::filesystem::IsAbsolutePath(folder) && !IsForeign(folder) ? qon::sOk
                                                                       : qon::eInvalidPathName;
}

// Goes by what follows the last dot, in any case of letters: "a.rpt.tmp" and "none" go, "B.RPT"
// stays. Folders stay too, even when they are left empty.
bool IsToBeDeleted(const qon::FindData& entry) {
  if (!entry.IsFile()) return false;
  const std::size_t dot = entry.name.rfind(u'.');
  return dot == entry.name.npos ||
         !windows::EqualNoCase(std::u16string_view(entry.name).substr(dot + 1), u"rpt");
}

result_t DeleteDb(qon::ITracer* tracer, const std::u16string& folder) {
  // Keeps the walk out of folders of this name at any depth, so "Scan\DATABASE\b" is not even
  // looked at.
  RecursiveDirectoryWalk walk(
      [](const qon::FindData& entry) { return !windows::EqualNoCase(entry.name, u"Database"); });
  result_t result = walk.Open(folder);
  for (; result == qon::sOk; result = walk.Increment()) {
    if (!IsToBeDeleted(walk.Current())) continue;
    const std::u16string path = qon::filesystem::Join(walk.CurrentDirectory(), walk.Current().name);
    // A file that can't be deleted is traced and passed over; it neither stops the walk nor shows
    // in the result.
    const result_t deleted = qon::filesystem::DeleteFile(path);
    QON_TRACE(tracer, 700) << "Remove file " << path << ", res: " << qon::Hex(deleted);
  }
  // The loop ends on anything but sOk. A failure of the walk is handed on, while other codes of
  // success count as plain success.
  return result < 0 ? result : qon::sOk;
}

}  // namespace

result_t DeleteReportDbFiles(qon::IServiceLocator* locator) {
  const auto tracer = qon::TryGetInterface<qon::ITracer>(locator);
  std::u16string folder;
  const result_t result =
      qon::TraceFailedResult(tracer.Get(), kSource, 49, "GetReportsFolder(reportsFolder)",
                             GetReportsFolder(locator, tracer.Get(), folder));
  if (!qon::QON_SUCCEEDED(result)) return result;
  return qon::TraceFailedResult(tracer.Get(), kSource, 50, "DeleteDb(reportsFolder)",
                                DeleteDb(tracer.Get(), folder));
}

}  // namespace bl
