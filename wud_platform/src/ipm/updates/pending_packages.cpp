#include "wud_platform/src/ipm/updates/pending_packages.h"

#include <algorithm>

namespace bl::ipm {

PendingPackages::PendingPackages(const qon::objptr_t<IPersistentStorage>& storage)
    : m_value(OpenPersistentValue<std::string>(storage, "UpdateContentTask",
                                               "UpdateContentSettings", "")) {
  const auto stored = GetPersistentValue<std::string>(m_value);
  for (std::size_t at = 0; at < stored.size();) {
    const std::size_t end = std::min(stored.find(';', at), stored.size());
    const std::string id = stored.substr(at, end - at);
    if (id.find_first_not_of(" \t\r\n\v\f") != id.npos) ids.push_back(id);
    at = end + 1;
  }
}

void PendingPackages::Add(const std::string& id) {
  if (std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
}

std::string PendingPackages::Store() {
  std::string text;
  for (const std::string& id : ids) text += id + ";";
  SetPersistentValue(m_value, text);
  return text;
}

}  // namespace bl::ipm
