/*
 * Keeps key and value storages in memory, one map for each folder and name. SetRootFolder has to
 * come before OpenStorage, which finds or makes the map and hands out a Storage that writes into
 * it. Get lets a test look into the same maps. They all take the one lock of the PersistentData.
 */
#include "platform/testing/persistent_data.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

const HostService<PersistentData, qon::IPersistentDataFactory> kService;

// Copies byte for byte, zeros included, so binary keys and values stay whole.
std::string Text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

}  // namespace

class PersistentData::Storage final : public qon::Object<qon::IPersistentDataStorage> {
 public:
  Storage(qon::objptr_t<PersistentData> owner, Values& values)
      : m_owner(std::move(owner)), m_values(values) {}

  qon::result_t CreateValue(std::span<const std::uint8_t> key,
                            std::span<const std::uint8_t> value) override {
    std::scoped_lock lock(m_owner->m_lock);
    // try_emplace leaves an existing value as it is; changing one is left to ReplaceValue, which
    // in turn never adds a key.
    const bool isNew = m_values.try_emplace(Text(key), Text(value)).second;
    return isNew ? qon::sOk : qon::eAlreadyExists;
  }
  qon::result_t ReplaceValue(std::span<const std::uint8_t> key,
                             std::span<const std::uint8_t> value) override {
    std::scoped_lock lock(m_owner->m_lock);
    const auto found = m_values.find(Text(key));
    if (found == m_values.end()) return qon::eNotFound;
    found->second = Text(value);
    return qon::sOk;
  }

 private:
  // Keeps the maps and the lock alive for as long as a client holds the storage.
  const qon::objptr_t<PersistentData> m_owner;
  // Stays valid while other storages are opened, since a std::map doesn't move its elements and
  // none is erased here.
  Values& m_values;
};

PersistentData::PersistentData() = default;
PersistentData::~PersistentData() = default;

std::string PersistentData::Get(const std::string& key) const {
  std::scoped_lock lock(m_lock);
  for (const auto& [path, values] : m_storages) {
    const auto found = values.find(key);
    // The backslash makes it the whole name: a storage "mydata" doesn't match. With several
    // folders the first match in path order wins.
    if (path.ends_with(u"\\data") && found != values.end()) return found->second;
  }
  return {};
}

qon::result_t PersistentData::SetRootFolder(const std::u16string& path) {
  std::scoped_lock lock(m_lock);
  // Storages that are already open keep the map of the former folder.
  m_folder = path;
  return qon::sOk;
}

qon::result_t PersistentData::OpenStorage(const std::u16string& name,
                                          qon::IPersistentDataStorage** out) {
  std::scoped_lock lock(m_lock);
  // The name is joined to the folder, so opening the same name twice under one folder gives two
  // handles on the same values.
  if (m_folder.empty()) return qon::eNotInitialized;
  *out = qon::MakeObject<Storage>(qon::objptr_t<PersistentData>(this),
                                  m_storages[m_folder + u'\\' + name])
             .Detach();
  return qon::sOk;
}

}  // namespace fake
