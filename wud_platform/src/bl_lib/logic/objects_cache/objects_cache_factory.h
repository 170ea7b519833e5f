// Makes object caches, in files of their own or in the older store of reports. Who asks for a cache
// owns it.
#pragma once

#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ObjectsCacheFactory final : public Logic<IObjectsCacheFactory> {
 public:
  ObjectsCacheFactory(LogicEnvironment& environment, qon::objptr_t<IReportDb> reportDb);

  result_t CreateBufferedCache(const ObjectsCacheSettings& settings,
                               IBufferedObjectsCache** cache) override;
  result_t CreateCache(const ObjectsCacheSettings& settings, IObjectsCache** cache) override;

 private:
  const qon::objptr_t<IReportDb> m_reportDb;
};

}  // namespace bl
