/*
 * New report files are gathered in one step, and put in order and cut to size in another. After a
 * crash the traces are held back until the dumps among the files are known, and just the related
 * ones return, behind the other files. Without a crash all that the scanner found stays, but for
 * reports already packed.
 */
#include "report_collection.h"

#include <algorithm>
#include <unordered_map>

#include "clr_information.h"
#include "qon/trace.h"
#include "related_traces.h"
#include "report_packer.h"

namespace bl {
namespace {

constexpr std::uint64_t kMaximumPackedSize = 1 << 30;

ReportFiles TakeTraces(ReportFiles& files) {
  const auto traces = std::stable_partition(files.begin(), files.end(), [](const auto& file) {
    return file.kind != ReportFileKind::kTrace;
  });
  ReportFiles taken(traces, files.end());
  files.erase(traces, files.end());
  return taken;
}

// A small file may still fit after a large one that did not.
ReportFiles WithinLimit(ReportFiles files, qon::ITracer* tracer) {
  std::uint64_t total = 0;
  std::erase_if(files, [&](const ReportFileRecord& file) {
    // Only kept files add to total, so those in front have the first claim. With 700, 400 and 300
    // MiB the second is skipped, and the third still fits at 1000 of 1024.
    if (total + file.packedSize < kMaximumPackedSize) {
      total += file.packedSize;
      return false;
    }
    QON_TRACE(tracer, 700) << file.path << " skipped because already collected info exceeds limits";
    return true;
  });
  return files;
}

}  // namespace

ReportFiles CollectNewReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                                  qon::FileTime since, bool isAfterCrash, qon::ITracer* tracer) {
  using enum ReportFileKind;
  ReportFiles files = scanner.FindNew(folders, {kBlueScreen, kArchive, kDump, kTrace}, since);
  std::erase_if(files, [](const auto& file) { return IsPackedReport(file.path); });
  if (isAfterCrash) {
    const ReportFiles traces = TakeTraces(files);
    if (HasFullDumpOfUserInterface(files) && IsFolderOfProduct(folders.traceFolder)) {
      CollectClrInformation(folders.traceFolder, files, tracer);
    }
    const ReportFiles related = SelectRelatedTraces(files, traces);
    files.insert(files.end(), related.begin(), related.end());
  }
  return files;
}

ReportFiles ArrangeReportFiles(ReportFiles files, const ReportFiles& shownBefore,
                               qon::ITracer* tracer) {
  std::unordered_map<std::u16string_view, std::size_t> places;
  // The keys are views of the paths in shownBefore. A path listed twice keeps its first place.
  for (const ReportFileRecord& file : shownBefore) places.emplace(file.path, places.size());
  const auto placeOf = [&places](const ReportFileRecord& file) {
    const auto place = places.find(file.path);
    // Files not shown before share the place behind all others, and the stable sort keeps them in
    // their order.
    return place == places.end() ? places.size() : place->second;
  };
  std::ranges::stable_sort(files, {}, placeOf);
  return WithinLimit(std::move(files), tracer);
}

}  // namespace bl
