// Keeps small values under the product's key in the registry. Each is read when it is first
// opened, and written when it changes: at once, or as soon as the registry allows it. A default is
// only written in place of another value.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PersistentStorage final : public Logic<IPersistentStorage> {
 public:
  explicit PersistentStorage(LogicEnvironment& environment);
  ~PersistentStorage() override;

  void Lock() override;
  bool TryLock() override;
  void Unlock() override;
  qon::objptr_t<IPersistentValue> OpenValue(const std::string& section, const std::string& name,
                                            const qon::variant_t& defaultValue,
                                            Secrecy secrecy) override;
  qon::objptr_t<IPersistentStruct> OpenStruct(const std::string& section, const std::string& name,
                                              qon::RecordRef defaultValue,
                                              Secrecy secrecy) override;

  // What the values share with the storage, which they may outlive.
  struct Shared;

 private:
  void WriteLater(std::function<result_t()> write);
  result_t WriteRefused();

  template <class Value>
  using Cache = std::map<std::pair<std::string, std::string>, qon::objptr_t<Value>>;

  const std::shared_ptr<Shared> m_shared;
  // Guarded by the lock of the storage, which is not the component's own.
  Cache<IPersistentValue> m_values;
  Cache<IPersistentStruct> m_structs;
  std::vector<std::function<result_t()>> m_refused;

  RetriedStep m_writeRefused = MakeRetriedStep([this] { return WriteRefused(); });  // ends first
};

}  // namespace bl
