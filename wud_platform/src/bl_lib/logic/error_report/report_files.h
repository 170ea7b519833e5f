// Finds the files that tell of failures: dumps, traces, archives and texts. Each kind has its
// folder and its extensions.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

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

class ReportFileScanner {
 public:
  using Kinds = std::initializer_list<ReportFileKind>;

  ReportFileScanner(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_tester(locator), m_tracer(tracer) {}

  // Files that were written after a time and are large enough to tell something, in the order of
  // the kinds. Links are left out: what they lead to is not the product's to send.
  ReportFiles FindNew(const ReportFolders& folders, Kinds kinds, qon::FileTime since);
  // Files that were not written after a time.
  ReportFiles FindOld(const ReportFolders& folders, Kinds kinds, qon::FileTime until);

 private:
  using Listing = std::vector<windows::FileData>;  // with whole paths as names
  struct Search {
    const ReportFolders& folders;
    bool isForNew;
    qon::FileTime time;
  };

  ReportFiles Find(const Search& search, Kinds kinds);
  void AddFiles(const Search& search, ReportFileKind kind, const Listing& files,
                ReportFiles& found);
  Listing ListFolder(const std::u16string& folder) const;
  Listing ListTraceFolder(const std::u16string& folder) const;
  Listing ListBlueScreenDumps(const ReportFolders& folders) const;
  bool IsLargeEnough(const windows::FileData& file, std::uint64_t minimalSize) const;
  bool IsOfProduct(const std::u16string& dump);

  DumpTester m_tester;
  qon::ITracer* const m_tracer;
};

}  // namespace bl
