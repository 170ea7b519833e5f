#include "wud_platform/src/product_update/setup_program.h"

#include "common/own_folder.h"
#include "common/system_owned.h"
#include "platform/qon/file_factory.h"
#include "platform/windows/last_error.h"
#include "platform/windows/version_info.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "signature/signature_check.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {
namespace {

using qon::result_t;

constexpr const char* kSource = "setup_process_wrapper";
constexpr const char16_t* kSetupFileName = u"oxr_7D65C94A-2E46-4ABA-A075-8DB61D2FD6CD.exe";

result_t CheckSize(qon::IStream& program) {
  std::uint64_t size = 0;
  const result_t result = program.GetSize(&size);
  if (!qon::QON_SUCCEEDED(result)) return result;
  return size != 0 && size <= kMaximumSetupSize ? qon::sOk : qon::eInvalidSignature;
}

result_t CheckSignature(qon::IServiceLocator* locator, qon::ITracer* tracer,
                        const std::function<bool()>& isWanted, qon::IStream& program) {
  const std::u16string keys = ExpandVariableOrThrow(locator, u"%ProductRoot%");
  const signature::Verdict verdict = signature::CheckStorage(
      tracer, qon::filesystem::Join(keys, u"zt.pbv"), qon::filesystem::Join(keys, u"oper.pbv"),
      kSetupFileName, &program, isWanted);
  switch (verdict) {
    case signature::Verdict::kValid:
      return qon::sOk;
    case signature::Verdict::kForged:
      return qon::eInvalidSignature;
    case signature::Verdict::kUndecided:
      break;
  }
  return qon::eNotReady;
}

// All versions are signed under one name: an old one, with holes that everybody knows, would pass
// for the new one.
result_t CheckVersion(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  windows::FixedFileInfo info;
  if (!windows::GetFileVersionInfo(GetSetupPath(locator), info)) {
    const std::uint32_t error = windows::GetLastError();
    const bool hasNone = error == windows::ERROR_RESOURCE_NAME_NOT_FOUND;
    return hasNone ? qon::eInvalidSignature : qon::Win32ErrorToResult(error);
  }
  const std::u16string present = ExpandVariableOrThrow(locator, u"%ProductVersion%");
  qon::Check(!present.empty(), kSource, 92);
  // Either of the two versions may be left out.
  const std::uint64_t product =
      std::uint64_t{info.productVersionHigh} << 32 | info.productVersionLow;
  const std::uint64_t file = std::uint64_t{info.fileVersionHigh} << 32 | info.fileVersionLow;
  const std::uint64_t version = product != 0 ? product : file;
  QON_TRACE(tracer, 500) << "product update\tSetup version " << std::hex << version << ", present "
                         << present;
  return version < PackVersion(present) ? qon::eInvalidSignature : qon::sOk;
}

result_t OpenAndCheck(qon::IServiceLocator* locator, qon::ITracer* tracer,
                      const std::function<bool()>& isWanted, qon::objptr_t<qon::IStream>& file) {
  using qon::IFileFactory;
  const std::u16string path = GetSetupPath(locator);
  if (!IsSetupFolderSafe(locator) || qon::filesystem::CheckExists(path) == qon::sFalse) {
    return qon::eInvalidSignature;
  }
  const auto files = qon::GetInterface<IFileFactory>(locator, IFileFactory::clsid);
  result_t result = files->Open(path, IFileFactory::kRead, IFileFactory::kShareRead,
                                IFileFactory::Disposition::kOpenExisting,
                                IFileFactory::kNormalAttributes, file.Ref());
  if (qon::QON_SUCCEEDED(result)) result = CheckSize(*file);
  if (qon::QON_SUCCEEDED(result)) result = CheckSignature(locator, tracer, isWanted, *file);
  if (qon::QON_SUCCEEDED(result)) result = CheckVersion(locator, tracer);
  return result;
}

}  // namespace

std::u16string GetSetupFolder(qon::IServiceLocator* locator) {
  return qon::filesystem::Join(ExpandVariableOrThrow(locator, u"%DataFolder%"), u"Setup");
}
std::u16string GetSetupPath(qon::IServiceLocator* locator) {
  return qon::filesystem::Join(GetSetupFolder(locator), kSetupFileName);
}

bool IsSetupFolderSafe(qon::IServiceLocator* locator) {
  const std::u16string path = GetSetupFolder(locator);
  windows::File folder;
  return OpenSystemOwned(path, folder) && !IsOpenToOthers(folder) &&
         qon::filesystem::CheckIsDirectory(path) == qon::sOk;
}

// Users read the agreements that lie there, and may start the program themselves.
void MakeSetupFolder(qon::IServiceLocator* locator) {
  const std::u16string folder = GetSetupFolder(locator);
  qon::CheckResult(MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(folder))), kSource,
                   120);
  if (qon::filesystem::CheckExists(folder) != qon::sFalse) {
    qon::CheckResult(RemoveEntry(folder), kSource, 119);
  }
  qon::CheckResult(MakeOwnFolder(folder), kSource, 120);
}

result_t HoldTrustedSetup(qon::IServiceLocator* locator, qon::ITracer* tracer,
                          const std::function<bool()>& isWanted,
                          qon::objptr_t<qon::IStream>& program) {
  qon::objptr_t<qon::IStream> file;
  const result_t result =
      qon::Guard(tracer, [&] { return OpenAndCheck(locator, tracer, isWanted, file); });
  if (result == qon::sOk) {
    program = std::move(file);
    return qon::sOk;
  }
  const std::u16string path = GetSetupPath(locator);
  if (result != qon::eInvalidSignature) {
    QON_TRACE(tracer, 300) << "product update\tCannot check " << path << ", res: " << std::hex
                           << result;
    return qon::eNotReady;
  }
  QON_TRACE(tracer, 300) << "product update\tInvalid signature of " << path;
  // What was not even opened lies in a folder that may lead anywhere.
  if (std::exchange(file, nullptr)) qon::filesystem::DeleteFile(path);
  return result;
}

}  // namespace bl::product_update
