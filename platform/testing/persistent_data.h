// The persistent data of the host's services, in memory:
//
//   EXPECT_EQ(host.Get<fake::PersistentData>().Get("QPX-agent"), "secret");
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/qon/persistent_data.h"

namespace fake {

class PersistentData final
    : public qon::Object<qon::IPersistentDataFactory, qon::IPersistentDataFolder> {
 public:
  PersistentData();
  ~PersistentData() override;

  // Of the storage "data" in the product's data folder; empty for what isn't there.
  std::string Get(const std::string& key) const;

  qon::result_t SetRootFolder(const std::u16string& path) override;
  qon::result_t OpenStorage(const std::u16string& name, qon::IPersistentDataStorage** out) override;

 private:
  class Storage;
  using Values = std::map<std::string, std::string>;

  mutable std::mutex m_lock;
  std::u16string m_folder;
  std::map<std::u16string, Values> m_storages;  // by path
};

}  // namespace fake
