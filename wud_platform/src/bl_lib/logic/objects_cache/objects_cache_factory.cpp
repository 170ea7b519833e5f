/*
 * Chooses and builds a cache by its settings and can put memory in front of it. The constructors
 * report failure by throwing, and Guard turns that into a result, so nothing is thrown at the
 * caller. A buffered cache takes its store from CreateCache and so fails for the same reasons.
 */
#include "objects_cache_factory.h"

#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/buffered_sqlite_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/report_db_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/sqlite_cache.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<ObjectsCacheFactory, IReportDb>(0xE0495362, Inside<IObjectsCacheFactory>());

ObjectsCacheFactory::ObjectsCacheFactory(LogicEnvironment& environment,
                                         qon::objptr_t<IReportDb> reportDb)
    : Logic(environment, "ObjectsCacheFactory"), m_reportDb(std::move(reportDb)) {}

result_t ObjectsCacheFactory::CreateCache(const ObjectsCacheSettings& settings,
                                          IObjectsCache** cache) {
  return Guard([&] {
    // Any type but kSqliteFile means the store of reports, even a value that the enumeration does
    // not name.
    if (settings.type == ObjectsCacheType::kSqliteFile) {
      *cache = qon::MakeObject<SqliteCache>(GetServiceLocator(), settings).Detach();
    } else {
      *cache = qon::MakeObject<ReportDbCache>(GetServiceLocator(), m_reportDb, settings).Detach();
    }
  });
}

result_t ObjectsCacheFactory::CreateBufferedCache(const ObjectsCacheSettings& settings,
                                                  IBufferedObjectsCache** cache) {
  // Detach hands the reference to the caller only once the cache is complete. Until then the smart
  // pointer owns the store and releases it if the buffer cannot be made.
  return Guard([&] {
    qon::objptr_t<IObjectsCache> store;
    const result_t created = qon::TraceFailedResult(Tracer(), "logic\\objects_cache_factory", 0,
                                                    "CreateCache(settings, dbCache.Ref())",
                                                    CreateCache(settings, store.Ref()));
    if (!qon::QON_SUCCEEDED(created)) return created;
    *cache = qon::MakeObject<BufferedSqliteCache>(GetServiceLocator(), store).Detach();
    return qon::sOk;
  });
}

}  // namespace bl
