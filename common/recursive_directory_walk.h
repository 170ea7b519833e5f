// Goes through the entries of a folder and of the folders below it. A folder that can be entered is
// entered as soon as it is reached: its entries come in its place, "." and ".." among them. Links
// are entries like files, unless the walk is asked to follow them; then its owner has to keep it
// from going round.
//
//   RecursiveDirectoryWalk walk;
//   for (result_t more = walk.Open(folder); more == qon::sOk; more = walk.Increment()) { ... }
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/qon/tracer.h"
#include "qon/system.h"

namespace bl {

class RecursiveDirectoryWalk {
 public:
  static constexpr std::uint32_t kNoLimit = 0x7FFFFFFF;
  using MayEnter = std::function<bool(const qon::FindData& folder)>;

  RecursiveDirectoryWalk() = default;
  explicit RecursiveDirectoryWalk(MayEnter mayEnter, bool followLinks = false)
      : m_mayEnter(std::move(mayEnter)), m_followLinks(followLinks) {}

  // Folders deeper than `maxDepth` are not entered; the first folder has the depth 1.
  qon::result_t Open(std::u16string_view folder, std::uint32_t maxDepth = kNoLimit);
  // 1 at the end.
  qon::result_t Increment();

  const qon::FindData& Current() const { return m_levels.back().search.Current(); }
  // Of the present entry; empty at the end.
  std::u16string CurrentDirectory() const;

 private:
  struct Level {
    std::u16string path;
    qon::FileFind search;
  };

  qon::result_t OpenLevel(std::u16string path);
  bool Descend();

  const MayEnter m_mayEnter;  // empty for all
  const bool m_followLinks = false;
  std::uint32_t m_maxDepth = kNoLimit;
  std::vector<Level> m_levels;  // the innermost last
};

// Writes the path of every entry into the trace.
void DumpDirectoryContent(qon::ITracer* tracer, std::u16string_view folder, std::uint32_t maxDepth);

}  // namespace bl
