// The reports writer at work in a product of its own.
#pragma once

#include <chrono>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "reporting/writer/reports_writer.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::reporting {

using sqlite_wrappers::SqliteDb;
using Clock = std::chrono::steady_clock;

inline constexpr const char16_t* kPath =
    u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\Database\\reports.db";

// Processor time, of the thread or of the process.
inline double Milliseconds(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
}

inline double SecondsSince(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Looks at the file each time the writer has written.
class Watcher final : public qon::Object<IReportsWriterEventsSink> {
 public:
  result_t OnReportsChanged() override {
    if (!m_db) m_db = std::make_unique<SqliteDb>(kPath, nullptr);
    last = m_db->Prepare("select max(id) from TaskEvent").Step().GetInt64(0);
    return qon::sOk;
  }
  std::atomic<std::int64_t> last{0};

 private:
  std::unique_ptr<SqliteDb> m_db;
};

struct Product {
  explicit Product(std::uint32_t megabytes) {
    core.tracer->SetLevel(300);
    tessel::cProductSettings settings;
    settings.LimitReportsSize = megabytes != 0;
    settings.ReportsMegabytes = megabytes;
    settings.LimitReportsTime = 0;
    core.Signals().OnSettingsApplied(settings);
    writer->Subscribe(watcher.Get());
    core.Signals().OnStartup(false);
    // Who reads may be in the writer's way, which tries again after a second then.
    while (fake::QueryDatabaseAsUser(kPath, "select count(*) from Version") != "1") {
      clock.Advance(1);
    }
  }
  ~Product() {
    core.Signals().OnStop();
    writer->Unsubscribe(watcher.Get());
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Watcher> watcher = qon::MakeObject<Watcher>();
  const qon::objptr_t<ReportsWriter> writer = MakeLogic<ReportsWriter>(core.Environment());

  // Returns when so many reports are committed.
  void Await(std::int64_t reports) {
    while (watcher->last < reports) {
      clock.Advance(1000);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
};

}  // namespace bl::reporting
