/*
 * Serves the state of the databases from one record and one type, which Set replaces together
 * under the mutex. Both interfaces read the same record, so their release times agree.
 */
#include "platform/testing/bases.h"

#include "platform/testing/host_service.h"
#include "platform/windows/clock.h"

namespace fake {
namespace {
const HostService<Bases, product::IBasesInfoProvider, product::IDatabasesInfo> kBases;
const HostService<BasesLoadEvents, product::IBasesLoadEventsSource> kEvents;
}  // namespace

// The times are taken once, so the databases age as the clock goes on.
Bases::Bases() {
  m_info.basesTime = m_info.buildTime = windows::GetSystemTimeAsFileTime();
  m_info.state = product::BasesInfo::kDateValid;
}
Bases::~Bases() = default;

// Replaces the whole record: fields that the caller leaves out do not keep their earlier values.
void Bases::Set(const product::BasesInfo& info, product::BasesType type) {
  std::scoped_lock lock(m_lock);
  m_info = info;
  m_type = type;
}

qon::result_t Bases::GetBasesInfo(product::BasesInfo& info) {
  std::scoped_lock lock(m_lock);
  info = m_info;
  return qon::sOk;
}

qon::result_t Bases::GetBasesType(product::BasesType& type) {
  std::scoped_lock lock(m_lock);
  type = m_type;
  return qon::sOk;
}

qon::result_t Bases::GetInfo(product::DatabasesInfo& info) {
  std::scoped_lock lock(m_lock);
  // Clears what the caller had in it; only the release time is filled in.
  info = {};
  info.releaseTime = m_info.basesTime;
  return qon::sOk;
}

}  // namespace fake
