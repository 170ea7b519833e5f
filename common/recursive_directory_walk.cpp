#include "common/recursive_directory_walk.h"

#include "qon/filesystem.h"
#include "qon/trace.h"

namespace bl {

using qon::result_t;

result_t RecursiveDirectoryWalk::Open(std::u16string_view folder, std::uint32_t maxDepth) {
  m_maxDepth = maxDepth;
  m_levels.clear();
  const result_t result = OpenLevel(std::u16string(folder));
  if (!qon::QON_SUCCEEDED(result)) return result;
  while (Descend()) {
  }
  return qon::sOk;
}

result_t RecursiveDirectoryWalk::OpenLevel(std::u16string path) {
  qon::FileFind search;
  const result_t result = qon::OpenFolderSearch(search, path);
  if (qon::QON_SUCCEEDED(result)) m_levels.push_back({std::move(path), std::move(search)});
  return result;
}

bool RecursiveDirectoryWalk::Descend() {
  const qon::FindData& entry = Current();
  const bool isLink = entry.IsDirectoryReparsePoint() || entry.IsFileReparsePoint();
  return (entry.IsDirectory() || (isLink && m_followLinks)) &&
         !qon::FileFind::IsDotOrDotDot(entry.name) && m_levels.size() < m_maxDepth &&
         (!m_mayEnter || m_mayEnter(entry)) &&
         qon::QON_SUCCEEDED(OpenLevel(qon::filesystem::Join(CurrentDirectory(), entry.name)));
}

result_t RecursiveDirectoryWalk::Increment() {
  while (!m_levels.empty()) {
    const result_t result = m_levels.back().search.Next();
    if (!qon::QON_SUCCEEDED(result)) return result;
    if (result == qon::sOk) {
      while (Descend()) {
      }
      return qon::sOk;
    }
    m_levels.pop_back();
  }
  return qon::sFalse;
}

std::u16string RecursiveDirectoryWalk::CurrentDirectory() const {
  return m_levels.empty() ? std::u16string() : m_levels.back().path;
}

void DumpDirectoryContent(qon::ITracer* tracer, std::u16string_view folder,
                          std::uint32_t maxDepth) {
  if (!tracer) return;
  QON_TRACE(tracer, 700) << "Directory " << folder << " content is";
  RecursiveDirectoryWalk walk;
  std::uint32_t count = 0;
  result_t result = walk.Open(folder, maxDepth);
  for (; result == qon::sOk; result = walk.Increment()) {
    QON_TRACE(tracer, 700) << qon::filesystem::Join(walk.CurrentDirectory(), walk.Current().name);
    ++count;
  }
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 700) << "Total " << count << " items in " << folder;
  } else {
    QON_TRACE(tracer, 300) << "Enumeration failed, res = " << qon::Hex(result);
  }
}

}  // namespace bl
