/*
 * Puts the product's libraries on a test machine's drives and carries the host's memory from one
 * life of the machine to the next. SaveMemory gathers the tasks, the settings and the secure items
 * into one StoredMemory and turns it into bytes by way of a StorageContent. LoadMemory goes the
 * same way back and hands each part to the component it came from.
 */
#include <dlfcn.h>

#include <filesystem>

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/testing/product_host.h"
#include "platform/testing/secure_storage.h"
#include "platform/testing/settings.h"

namespace fake {

struct StoredSettings {
  static constexpr qon::SerialId serid = 0x5C4ED005;
  std::u16string service;
  // Can hold settings of any type, since each service has its own.
  qon::anyptr_t settings;
  QON_FIELDS(StoredSettings, service, settings)
};
struct StoredItem {
  static constexpr qon::SerialId serid = 0x5C4ED006;
  std::uint32_t id = 0;
  std::vector<std::uint8_t> data;
  QON_FIELDS(StoredItem, id, data)
};
struct StoredMemory {
  static constexpr qon::SerialId serid = 0x5C4ED007;
  std::string tasks;
  std::vector<StoredSettings> settings;
  std::vector<StoredItem> items;
  QON_FIELDS(StoredMemory, tasks, settings, items)
};

void InstallProduct(DriveRoot& drives) {
  // They are built beside the library that holds this code.
  Dl_info self;
  // Gives the path of the binary that contains this function. If that is /build/libhost.so, the
  // libraries are taken from /build/product. canonical resolves links first and throws when the
  // path doesn't exist.
  dladdr(reinterpret_cast<void*>(&InstallProduct), &self);
  const auto built = std::filesystem::canonical(self.dli_fname).parent_path() / "product";
  for (const char* name : {"product_info.dll", "cbi.dll"}) {
    drives.LinkNative(u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\" + qon::FromUtf8(name),
                      built / name);
  }
}

std::string ProductHost::SaveMemory() const {
  StoredMemory memory{.tasks = tasks.Save()};
  for (const auto& [service, settings] : Get<Settings>().All()) {
    // The network's services get passwords in the clear, which no disk is to see.
    if (!service.starts_with(u"network_services.")) memory.settings.push_back({service, settings});
  }
  for (const auto& [id, data] : Get<SecureStorage>().All()) memory.items.push_back({id, data});
  qon::StorageContent content;
  ToContent(memory, content);
  return ToBinary(content);
}

// Both decoding steps come before the first change, so damaged bytes leave the host as it was.
// Nothing is cleared beforehand, so this is meant for a fresh host.
qon::result_t ProductHost::LoadMemory(const std::string& saved) {
  qon::StorageContent content;
  StoredMemory memory;
  if (const qon::result_t result = FromBinary(saved, content); result < 0) return result;
  if (const qon::result_t result = FromContent(content, memory); result < 0) return result;
  for (const StoredSettings& stored : memory.settings) {
    Get<Settings>().Set(stored.service, stored.settings);
  }
  for (const StoredItem& stored : memory.items) {
    Get<SecureStorage>().WriteItem(stored.id, stored.data);
  }
  // Comes last, when settings and items are already in place; they stay there even if the tasks
  // fail to load.
  return tasks.Load(memory.tasks);
}

}  // namespace fake

QON_RECORD(fake::StoredSettings)
QON_RECORD(fake::StoredItem)
QON_RECORD(fake::StoredMemory)
