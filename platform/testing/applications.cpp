/*
 * Keeps records of programs in a map by id and finds them by id or by path, under one mutex.
 */
#include "platform/testing/applications.h"

#include "platform/testing/host_service.h"
#include "platform/windows/text_case.h"

namespace fake {
namespace {
const HostService<Applications, product::IApplicationInfoProvider, product::IApplicationId>
    kService;
}  // namespace

// Ids 1 and 2 are thus taken from the start; adding a record with one of them replaces it.
Applications::Applications() {
  Add({.id = 1, .path = u"System"});
  Add({.id = 2, .path = u"Unknown"});
}
Applications::~Applications() = default;

void Applications::Add(product::ApplicationRecord application) {
  std::scoped_lock lock(m_lock);
  // std::move is only a cast here: the id is read before the assignment empties the record.
  m_applications[application.id] = std::move(application);
}

result_t Applications::GetInfo(std::uint64_t id, product::ApplicationRecord& record) {
  std::scoped_lock lock(m_lock);
  const auto found = m_applications.find(id);
  if (found == m_applications.end()) return eUnknown;
  record = found->second;
  return qon::sOk;
}

result_t Applications::GetIdByPath(const std::u16string& path, std::uint64_t& id) {
  std::scoped_lock lock(m_lock);
  // Goes through the ids in ascending order, so the lowest one wins if several records share a
  // path.
  for (const auto& [knownId, application] : m_applications) {
    if (!windows::EqualNoCase(application.path, path)) continue;
    id = knownId;
    return qon::sOk;
  }
  return eUnknown;
}

}  // namespace fake
