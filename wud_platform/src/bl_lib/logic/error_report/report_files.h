// Finds the files that tell of failures: dumps, traces, archives and texts. Each kind has its
// folder and its extensions.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/auto_switch_user.h"
#include "dump_tester.h"
#include "platform/qon/tracer.h"
#include "platform/windows/file.h"
#include "wud_platform/bl/interfaces/error_reporting.h"

namespace bl {

using ReportFiles = std::vector<ReportFileRecord>;

// What is left of an archive when the product ends while it packs. Nobody but the clean-up wants
// it.
inline constexpr ReportFileKind kUnfinishedArchive{100};

// Whether nobody else keeps files in a folder with traces. Elsewhere only those count that the
// product has named.
bool IsFolderOfProduct(const std::u16string& traceFolder);

// Where reports are. A user outside may have named any folder, with anybody's files in it: what
// lies there is touched with his rights.
struct ReportPlaces : ReportFolders {
  ReportPlaces(const ReportFolders& folders = {}) : ReportFolders(folders) {}
  // The service itself looks in the first folders. Not even users may read all that is there.
  ReportPlaces(const ReportFolders& ofService, const ReportFolders& named, windows::Token namedBy);

  // Holds for the calling thread, as long as the answer lives.
  std::unique_ptr<AutoSwitchUser> ActForOwnerOf(const std::u16string& path) const;

  std::optional<windows::Token> user;
  ReportFolders ofUser;  // those of the folders that only he has named
};

class ReportFileScanner {
 public:
  using Kinds = std::initializer_list<ReportFileKind>;

  ReportFileScanner(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_tester(locator), m_tracer(tracer) {}

  // Files that were written after the last ones were shown and are large enough to tell something,
  // in the order of the kinds. Links are left out: what they lead to is not the product's to send.
  ReportFiles FindNew(const ReportPlaces& folders, Kinds kinds, qon::FileTime lastShown);
  // Files that were not written after a time.
  ReportFiles FindOld(const ReportPlaces& folders, Kinds kinds, qon::FileTime until);

 private:
  using Listing = std::vector<std::u16string>;  // whole paths
  struct Search {
    const ReportPlaces& folders;
    bool isForNew;
    qon::FileTime time;
  };

  ReportFiles Find(const Search& search, Kinds kinds);
  void AddFiles(const Search& search, ReportFileKind kind, const Listing& files,
                ReportFiles& found);
  Listing ListFolder(const ReportPlaces& folders, const std::u16string& folder) const;
  Listing ListTraceFolder(const ReportPlaces& folders) const;
  Listing ListBlueScreenDumps(const ReportPlaces& folders) const;
  bool GetData(const ReportPlaces& folders, const std::u16string& path,
               windows::FileData& data) const;
  bool IsLargeEnough(const std::u16string& path, std::uint64_t size,
                     std::uint64_t minimalSize) const;
  bool IsOfProduct(const ReportPlaces& folders, const std::u16string& dump);

  DumpTester m_tester;
  qon::ITracer* const m_tracer;
};

}  // namespace bl
