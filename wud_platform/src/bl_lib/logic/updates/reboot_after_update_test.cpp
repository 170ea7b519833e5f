#include "reboot_after_update.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/update_events.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using product::IUpdateProcessEvents;
using Calls = std::vector<std::string>;

using qon::in_file_time::kSecond;

// Notes times as seconds from now.
class Manager final : public qon::Object<IRebootManager> {
 public:
  explicit Manager(std::shared_ptr<fake::CallLog> calls) : m_calls(std::move(calls)) {}
  result_t SetServiceRestartTime(std::uint64_t time) override { return Note("service", time); }
  result_t SetOsRebootTime(std::uint64_t time) override { return Note("os", time); }
  result_t RestartGui() override { return m_calls->Add("gui"), qon::sOk; }

 private:
  result_t Note(const char* call, std::uint64_t time) {
    m_calls->Add(call, (time - fake::StoppedClock::kDefaultTime) / kSecond);
    return qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> m_calls;
};

struct Entry {
  const char16_t* keywords;
  std::uint64_t seconds = 0;
  std::uint32_t needsRestart = 1;
};
struct Component {
  const char16_t* id;
  std::vector<Entry> entries;
};

TEST(RebootAfterUpdate, AsksForWhatTheUpdatedComponentsWant) {
  const struct {
    const char* name;
    std::vector<Component> components;
    Calls calls;
  } cases[] = {
      {"the earlier service restart",
       {{u"A", {{u"restart_service", 9}}}, {u"B", {{u"restart_service", 5}}}},
       {"service 5"}},
      {"a reboot before the service restart",
       {{u"A", {{u"restart_os", 3}, {u"restart_service", 5}}}},
       {"os 3"}},
      {"a reboot after it",
       {{u"A", {{u"restart_os", 7}}}, {u"B", {{u"restart_service", 5}}}},
       {"os 7", "service 5"}},
      {"several keywords in any case", {{u"A", {{u"RESTART_OS;restart_gui", 1}}}}, {"os 1", "gui"}},
      {"the skins", {{u"A", {{u"restart_skins"}}}}, {"gui"}},
      {"an entry that needs no restart", {{u"A", {{u"restart_os", 1, 0}}}}, {}},
      {"an entry without keywords", {{u"A", {{u"", 1}}}}, {}},
      {"the same of a driver", {{u"qiv16", {{u"", 1}}}}, {"os 1"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    fake::StoppedClock clock;
    TestEnvironment host;
    const auto component = MakeLogic<RebootAfterUpdate>(
        host.Environment(), qon::objptr_t<IRebootManager>(qon::MakeObject<Manager>(host.calls)));
    auto& updater = host.Get<fake::UpdateEvents>();
    const auto run = [&] {
      for (const Component& updated : c.components) {
        product::UpdateReport report;
        report.component = updated.id;
        for (const Entry& entry : updated.entries) {
          // Parts of a second are cut off.
          report.entries.push_back(
              {entry.needsRestart, entry.keywords, entry.seconds * kSecond + kSecond / 2});
        }
        updater.Fire(&IUpdateProcessEvents::OnUpdateReport, report);
      }
    };
    run();
    updater.Fire(&IUpdateProcessEvents::OnUpdateStarted);
    updater.Fire(&IUpdateProcessEvents::OnUpdateFinished, 0u);
    EXPECT_EQ(host.calls->Take(), Calls());
    run();
    updater.Fire(&IUpdateProcessEvents::OnUpdateFinished, 0u);
    EXPECT_EQ(host.calls->Take(), c.calls);

    bool isRequested = false;
    component->IsRebootRequested(isRequested);
    EXPECT_EQ(isRequested, !c.calls.empty());
  }
}

}  // namespace
}  // namespace bl
