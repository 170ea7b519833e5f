// The databases of the anti-malware engine:
//
//   host.Get<fake::Bases>().Set({.basesTime = yesterday});
//   host.Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded, info, 0u);
#pragma once

#include <mutex>

#include "platform/product/bases.h"
#include "platform/testing/event_source.h"

namespace fake {

// Full ones that have just been released, until a test says something else.
class Bases final : public qon::Object<product::IBasesInfoProvider, product::IDatabasesInfo> {
 public:
  Bases();
  ~Bases() override;

  void Set(const product::BasesInfo& info, product::BasesType type = product::BasesType::kFull);

  qon::result_t GetBasesInfo(product::BasesInfo& info) override;
  qon::result_t GetBasesType(product::BasesType& type) override;
  qon::result_t GetInfo(product::DatabasesInfo& info) override;

 private:
  std::mutex m_lock;
  product::BasesInfo m_info;
  product::BasesType m_type = product::BasesType::kFull;
};

using BasesLoadEvents = EventSource<product::IBasesLoadEventsSource, product::IBasesLoadEvents>;

}  // namespace fake
