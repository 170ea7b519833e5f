/*
 * Writes records as XML files with the storage factory and serializer of the host, so that tests
 * can lay out content on its drive. The constructor also registers the settings service with the
 * host. Write and WriteIndex each fill a record, and WriteRecord puts it on the disk.
 */
#include "content_files.h"

#include "platform/qon/storage.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/logic/settings/updatable_settings_service.h"
#include "wud_platform/src/ipm/content_exchange.h"
#include "wud_platform/src/ipm/content_folders.h"

namespace bl::ipm {

ContentFiles::ContentFiles(fake::Host& host, LogicEnvironment& environment) : m_host(host) {
  const auto states = qon::MakeObject<qon::Object<IProductStatesReader>>();
  const auto service = MakeLogic<UpdatableSettingsService>(environment, states);
  host.Register(qon::objptr_t<IUpdatableSettingsService>(service));
}

void ContentFiles::Write(const std::u16string& path, std::vector<qon::anyptr_t> items) const {
  UpdatableSettings settings;
  settings.Items = std::move(items);
  WriteRecord(path, settings);
}

void ContentFiles::WriteIndex(const std::u16string& folder,
                              const std::vector<std::string>& ids) const {
  Response index;
  // Only the id is given; the second field keeps its default.
  for (const std::string& id : ids) index.content.push_back({id, {}});
  WriteRecord(ContentFolders::IndexOf(folder), index);
}

void ContentFiles::WriteRecord(const std::u16string& path, qon::RecordRef record) const {
  const auto check = [](qon::result_t result) { qon::CheckResult(result, "content_files", 0); };
  check(qon::filesystem::CreateDirectories(qon::filesystem::GetParentPath(path)));
  // An earlier file goes first, so that the new record does not meet its content. The result is
  // not checked, since there may be no such file.
  qon::filesystem::DeleteFile(path);
  qon::objptr_t<qon::IStorage> file;
  check(qon::GetInterface<qon::IXmlStorageFactory>(m_host.Locator())
            ->CreateXmlStorageFromFile(path, /*readOnly=*/false, file.Ref()));
  check(
      qon::GetInterface<qon::IStorageSerializer>(m_host.Locator())->Serialize(file.Get(), record));
  check(file->Flush());
}

}  // namespace bl::ipm
