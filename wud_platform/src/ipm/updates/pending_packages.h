// The ids of update packages that wait for the item that they change. They outlive a run.
#pragma once

#include <string>
#include <vector>

#include "wud_platform/bl/interfaces/persistent_storage.h"

namespace bl::ipm {

class PendingPackages {
 public:
  explicit PendingPackages(const qon::objptr_t<IPersistentStorage>& storage);

  // Behind the others, unless it is there.
  void Add(const std::string& id);
  // Writes the list, and gives its stored form: each id with ";" behind it.
  std::string Store();

  std::vector<std::string> ids;

 private:
  const StoredValue<std::string> m_value;
};

}  // namespace bl::ipm
