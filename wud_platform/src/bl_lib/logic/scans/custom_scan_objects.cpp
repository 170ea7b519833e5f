#include "custom_scan_objects.h"

#include <algorithm>

#include "common/sqlite_db.h"
#include "platform/qon/file_factory.h"
#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/sync.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\scan_task_state_provider";

enum ScanObjectType : std::uint32_t { kDrive = 1, kFolder = 2, kFile = 3 };

constexpr std::uint32_t kPackedFormats[] = {
    0x00529C9A, 0x1234B771, 0x12676E52, 0x19E63EC9, 0x1FF0EB84, 0x3AA3D4CE,
    0x4D022403, 0x733D50EA, 0x7E84AABF, 0xCBA41A77, 0xD9F2E9A1,
};

qon::result_t OpenFile(qon::IServiceLocator* locator, const std::u16string& path,
                       qon::IStream** file) {
  using qon::IFileFactory;
  qon::objptr_t<IFileFactory> files;
  const qon::result_t found =
      locator->GetService(IFileFactory::iid, IFileFactory::clsid, files.RefVoid());
  if (!qon::QON_SUCCEEDED(found)) return found;
  return files->Open(path, IFileFactory::kRead, IFileFactory::kShareRead,
                     IFileFactory::Disposition::kOpenExisting, 0, file);
}

}  // namespace

CustomScanObjects::Objects CustomScanObjects::GetCustomScanObjectsFromProfile(
    const tessel::cProfileBase& task) {
  if (task.m_nRuntimeId == tessel::kNoTask) {
    QON_TRACE(m_tracer, 300) << "Can't get custom scan objects from profile, invalid runtime id";
    return {};
  }
  const auto* settings = task.m_cfg.m_settings.As<tessel::cObjectsScanSettings>();
  if (!settings) {
    QON_TRACE(m_tracer, 300) << "Can't get custom scan objects from profile, invalid settings";
    return {};
  }
  Objects objects;
  for (const tessel::cScanObject& object : settings->objects) {
    if (const auto type = MapType(object)) {
      objects.push_back({object.name, *type});
    } else {
      QON_TRACE(m_tracer, 300) << "Unknown scan object type: " << object.type;
    }
  }
  return objects;
}

std::optional<CustomScanObjectType> CustomScanObjects::MapType(const tessel::cScanObject& object) {
  try {
    switch (object.type) {
      case kDrive:
        return windows::GetDriveType(object.name) == windows::DRIVE_REMOVABLE
                   ? CustomScanObjectType::RemovableDisk
                   : CustomScanObjectType::Disk;
      case kFolder:
        return CustomScanObjectType::Folder;
      case kFile: {
        bool isPacked = false;
        if (!qon::QON_SUCCEEDED(IsPackedFile(object.name, isPacked))) {
          QON_TRACE(m_tracer, 500) << "Can't recognize file " << object.name;
        }
        return isPacked ? CustomScanObjectType::Packed : CustomScanObjectType::File;
      }
    }
  } catch (...) {
    qon::ManageException(m_tracer, "");
  }
  return std::nullopt;
}

qon::result_t CustomScanObjects::IsPackedFile(const std::u16string& path, bool& isPacked) {
  qon::objptr_t<qon::IStream> file;
  const qon::result_t opened = qon::TraceFailedResult(
      m_tracer, kSource, 1020,
      "qon::CreateIOFromFile(path.c_str(), qon::ReadAccess | qon::ShareRead, qon::OpenExisting, 0, "
      "io.Ref())",
      OpenFile(m_locator, path, file.Ref()), "Can't create io from file.");
  if (!qon::QON_SUCCEEDED(opened)) return opened;

  const auto recognizer = GetRecognizer();
  if (!qon::TraceFailedCheck(m_tracer, kSource, 1024, "!!m_ioRecognizer", bool(recognizer))) {
    return qon::eNotInitialized;
  }
  product::RecognizedFormat format;
  const qon::result_t result = recognizer->Recognize(file.Get(), format);
  if (result == qon::sFalse) {
    QON_TRACE(m_tracer, 700) << "Data is recognized but format is unknown";
  } else if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Can't recognize IO " << qon::ResultText{result};
  } else {
    isPacked = std::ranges::find(kPackedFormats, format.id) != std::end(kPackedFormats);
  }
  return result;
}

// The component that recognises formats may be missing, and come later.
qon::objptr_t<product::IIoRecognizer> CustomScanObjects::GetRecognizer() {
  if (auto known = qon::CopyUnder(m_lock, m_recognizer)) return known;
  qon::objptr_t<product::IIoRecognizer> recognizer;
  const auto formats = qon::TryGetInterface<product::IFormatRecognizer>(m_locator);
  if (formats) {
    formats->CreateRecognizer({product::IFormatRecognizer::kAllCategories}, recognizer.Ref());
  }
  std::scoped_lock lock(m_lock);
  return m_recognizer = recognizer;
}

CustomScanObjects::Objects CustomScanObjects::GetCustomScanObjectsFromReports(
    const tessel::cProfileBase& task) const {
  Objects objects;
  if (task.m_nRuntimeId == tessel::kNoTask) {
    QON_TRACE(m_tracer, 300) << "Can't get custom scan objects from reports, invalid runtime id";
    return objects;
  }
  try {
    std::shared_ptr<sqlite_wrappers::SqliteDb> db;
    m_reports->OpenExternalConnection(db);
    qon::Check(db != nullptr, kSource, 1070);
    auto rows = db->Prepare("SELECT name, type FROM CustomScanObjects WHERE taskId = ?");
    rows.Bind(task.m_nRuntimeId);
    while (rows.Step().HasRow()) {
      objects.push_back(
          {rows.GetColumnText16(0), static_cast<CustomScanObjectType>(rows.GetInt64(1))});
    }
  } catch (...) {
    qon::ManageException(m_tracer, "");
  }
  return objects;
}

}  // namespace bl
