#include "clr_information.h"

#include <algorithm>
#include <cstdio>

#include "platform/windows/folders.h"
#include "platform/windows/image_headers.h"
#include "platform/windows/last_error.h"
#include "platform/windows/text_case.h"
#include "platform/windows/version_info.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\error_reporting_logic";

struct ClrImage {
  windows::ImageHeaders headers;
  windows::FixedFileInfo version;
};

// Traces why a call of Windows has failed.
qon::result_t Fail(qon::ITracer* tracer, const char* text) {
  const std::uint32_t error = windows::GetLastError();
  QON_TRACE(tracer, 300) << text << error;
  return qon::Win32ErrorToResult(error);
}

qon::result_t ReadImage(const std::u16string& path, ClrImage& image, qon::ITracer* tracer) {
  if (!windows::ReadImageHeaders(path, image.headers)) {
    return Fail(tracer, "Failed to obtain the clr image info, winerr ");
  }
  if (!windows::GetFileVersionInfo(path, image.version)) {
    return Fail(tracer, "Failed to get file version info, winerr ");
  }
  return qon::sOk;
}

std::string Describe(const ClrImage& image) {
  const auto& [high, low, productHigh, productLow] = image.version;
  char text[128];
  const int length = std::snprintf(
      text, sizeof text, "[clr_info]\r\nimageSize=%x\r\ntimestamp=%x\r\nversionString=%u.%u.%u.%u",
      image.headers.sizeOfImage, image.headers.timeDateStamp, high >> 16, high & 0xFFFF, low >> 16,
      low & 0xFFFF);
  return {text, static_cast<std::size_t>(length)};
}

qon::result_t Save(const std::u16string& path, const ClrImage& image, qon::ITracer* tracer) {
  if (windows::WriteFileAtomically(path, Describe(image))) return qon::sOk;
  QON_TRACE(tracer, 300) << "Failed to create file " << path << ", errno "
                         << windows::GetLastError();
  return qon::eUnspecified;
}

void AddFile(const std::u16string& path, ReportFileKind kind, ReportFiles& files,
             qon::ITracer* tracer) {
  std::uint64_t size = 0;
  const bool isThere = qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(path, size));
  if (qon::TraceFailedCheck(tracer, kSource, 762,
                            "QON_SUCCEEDED(qon::filesystem::GetFileSize(filePath, size))", isThere,
                            "Failed to get " + qon::ToUtf8(path))) {
    files.push_back({.kind = kind, .path = path, .size = size, .packedSize = size >> 2});
  }
}

}  // namespace

bool HasFullDumpOfUserInterface(const ReportFiles& files) {
  return std::any_of(files.begin(), files.end(), [](const ReportFileRecord& file) {
    const std::u16string path = file.isSelected ? windows::ToUpper(file.path) : std::u16string();
    return path.find(u".GUI") != path.npos && path.find(u".FULL") != path.npos;
  });
}

void CollectClrInformation(const std::u16string& traceFolder, ReportFiles& files,
                           qon::ITracer* tracer) {
  const std::u16string system = windows::SHGetFolderPath(windows::CSIDL_WINDOWS);
  if (system.empty()) {
    Fail(tracer, "Failed to expand net framework path, winerr ");
    return;
  }
  const std::u16string framework = system + u"\\Microsoft.NET\\Framework\\v4.0.30319\\";
  const std::u16string runtime = framework + u"clr.dll";
  ClrImage image;
  const qon::result_t read = ReadImage(runtime, image, tracer);
  if (!qon::QON_SUCCEEDED(read)) {
    QON_TRACE(tracer, 300) << "Failed to get file info, path " << runtime << ", error "
                           << qon::Hex(read);
    return;
  }
  const std::u16string description = qon::filesystem::Join(traceFolder, u"clr.ini");
  const qon::result_t saved = Save(description, image, tracer);
  if (!qon::QON_SUCCEEDED(saved)) {
    QON_TRACE(tracer, 300) << "Failed to save clr info file, error " << qon::Hex(saved);
    return;
  }
  AddFile(description, ReportFileKind::kClrInformation, files, tracer);
  AddFile(framework + u"sos.dll", ReportFileKind::kClrLibrary, files, tracer);
  AddFile(framework + u"mscordacwks.dll", ReportFileKind::kClrLibrary, files, tracer);
}

}  // namespace bl
