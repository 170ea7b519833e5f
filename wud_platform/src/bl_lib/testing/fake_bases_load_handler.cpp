#include "fake_bases_load_handler.h"

namespace bl {

FakeBasesLoadHandler::FakeBasesLoadHandler() = default;
FakeBasesLoadHandler::~FakeBasesLoadHandler() = default;

void FakeBasesLoadHandler::Load(const product::BasesInfo& info, product::BasesType type,
                                BasesInfoEventReason reason) {
  {
    std::scoped_lock lock(m_lock);
    m_bases = {info, type};
  }
  NotifySinks(&IBasesInfoEvents::OnBasesInfoChanged, info, type, reason);
}

std::optional<FakeBasesLoadHandler::Bases> FakeBasesLoadHandler::Loaded() {
  std::scoped_lock lock(m_lock);
  return m_bases;
}

qon::result_t FakeBasesLoadHandler::GetBasesInfo(product::BasesInfo& info) {
  const auto bases = Loaded();
  if (!bases) return qon::eNotReady;
  info = bases->info;
  return qon::sOk;
}

qon::result_t FakeBasesLoadHandler::GetBasesType(product::BasesType& type) {
  const auto bases = Loaded();
  if (!bases) return qon::eNotReady;
  type = bases->type;
  return qon::sOk;
}

}  // namespace bl
