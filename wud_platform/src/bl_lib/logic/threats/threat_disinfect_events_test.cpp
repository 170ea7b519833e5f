/*
 * Drives ThreatDisinfectEvents with fake product components and checks what comes out at its two
 * ends, the records given to the event sink and the messages sent through tessel. Events fired
 * through the fakes reach the logic only if it has subscribed; rollbacks are passed to it
 * directly. The fixture begins without a task, and FromTask ties the shared context to one from
 * then on. Records pile up in the sink until Take empties it, so tests take them between two
 * counts.
 */
#include "threat_disinfect_events.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/detections.h"
#include "platform/testing/disinfection_events.h"
#include "platform/testing/threat_context.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using product::IDisinfectionEvents;
using product::IRollbackEvents;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

struct Reports final : qon::Object<ILegacyEventSink> {
  void Process(std::uint32_t, qon::RecordRef record, std::uint32_t messageClass,
               std::uint32_t) override {
    records.push_back(*record.As<tessel::cDetectObjectInfo>());
    lastClass = messageClass;
  }
  std::vector<tessel::cDetectObjectInfo> Take() { return std::exchange(records, {}); }
  std::vector<tessel::cDetectObjectInfo> records;
  std::uint32_t lastClass = 0;
};

class ThreatDisinfectEventsTest : public ::testing::Test {
 protected:
  ThreatDisinfectEventsTest() {
    context->object.name = u"C:\\virus.exe";
    context->verdict.threatName = "Worm.A";
  }

  // The task has to be started before its profile can give a runtime id. The two properties belong
  // together: one says that a task is the source, the other says which.
  void FromTask() {
    core.tasks.StartTask("Scan_Objects");
    context->properties->Put(product::threat_property_id::kSourceKind, product::kTaskSource);
    context->properties->Put(product::threat_property_id::kTaskId,
                             core.tasks.Profile("Scan_Objects").m_nRuntimeId);
  }
  // Parameters and arguments are separate packs, so a pointer to the fake context converts to the
  // interface pointer that the event declares.
  template <class... Parameters, class... Arguments>
  void Fire(result_t (IDisinfectionEvents::*event)(Parameters...), Arguments... arguments) {
    core.Get<fake::DisinfectionEvents>().Fire(event, arguments...);
  }
  std::size_t CountMessages() { return core.tessel.Messages(tessel::kDetectionClass).size(); }

  // Members are built in this order and destroyed in reverse, so the core and the sink exist
  // before the logic that is given them.
  TestCore core;
  const qon::objptr_t<Reports> reports = qon::MakeObject<Reports>();
  const qon::objptr_t<fake::ThreatContext> context = qon::MakeObject<fake::ThreatContext>();
  const qon::objptr_t<ThreatDisinfectEvents> events =
      MakeLogic<ThreatDisinfectEvents>(core.Environment(), reports);
};

TEST_F(ThreatDisinfectEventsTest, ReportsDetectionsEvenIfTheTaskIsUnknown) {
  Fire(&IDisinfectionEvents::OnDetected, context.Get());
  ASSERT_THAT(reports->records, SizeIs(1));
  // The context names no task yet, and the detection is still reported, with kNoTask as its id.
  EXPECT_EQ(reports->Take()[0].m_nTaskId, tessel::kNoTask);
  FromTask();
  Fire(&IDisinfectionEvents::OnDetected, context.Get());
  ASSERT_THAT(reports->records, SizeIs(1));
  EXPECT_EQ(reports->records[0].m_sTaskType, u"ods");
  EXPECT_EQ(reports->records[0].m_sDetectName, u"Worm.A");
  EXPECT_EQ(CountMessages(), 2u);
  EXPECT_LT(events->OnDetected(nullptr), 0);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("wrong context"));
}

TEST_F(ThreatDisinfectEventsTest, ReportsWhatBecameOfAThreat) {
  // Each row holds an action, its result and the expected status. The result counts as much as the
  // action: 0x20 gives 11 when it succeeds and 12 when access is denied.
  const struct {
    std::uint32_t action;
    result_t result;
    std::uint32_t status;
  } cases[] = {{0x20, 0, 11}, {0x20, qon::eAccessDenied, 12},    {0x8000, 0, 0},
               {0x80, 1, 15}, {0x100000, qon::eAccessDenied, 0}, {0x10, qon::eLocked, 10}};
  for (const bool isTask : {false, true}) {
    if (isTask) FromTask();
    for (const auto& c : cases) {
      Fire(&IDisinfectionEvents::OnTreatAction, c.action, context.Get(), c.result);
      ASSERT_THAT(reports->records, SizeIs(1)) << c.action;
      const auto record = reports->Take()[0];
      EXPECT_EQ(record.m_nObjectStatus, c.status) << c.action;
      EXPECT_EQ(record.m_sObjectName, u"C:\\virus.exe");
      EXPECT_EQ(record.m_sTaskType, isTask ? u"ods" : u"SW2");
    }
  }
  core.tessel.Forget();
  // The table has 0x100000 reported when it fails; when it succeeds there is no record.
  Fire(&IDisinfectionEvents::OnTreatAction, 0x100000u, context.Get(), qon::sOk);
  Fire(&IDisinfectionEvents::OnTreated, 0x20u, context.Get());
  EXPECT_THAT(reports->records, IsEmpty());
  EXPECT_EQ(CountMessages(), 0u);
}

TEST_F(ThreatDisinfectEventsTest, ReportsUntreatedThreatsOfTasksOnly) {
  // Only the source differs between the two calls: no record without a task, and status 10 with
  // one.
  Fire(&IDisinfectionEvents::OnUntreated, 1u, context.Get(), qon::sOk);
  EXPECT_THAT(reports->records, IsEmpty());
  FromTask();
  Fire(&IDisinfectionEvents::OnUntreated, 1u, context.Get(), qon::sOk);
  ASSERT_THAT(reports->records, SizeIs(1));
  EXPECT_EQ(reports->records[0].m_nObjectStatus, 10u);
}

// Fails for the second of its three objects.
struct Collection final : qon::Object<product::IObjectsCollection> {
  struct Part final : qon::Object<product::IObjectInfo> {
    explicit Part(std::uint32_t i) : index(i) {}
    // The name is filled in even when the call fails, so a record named b would show that the
    // result was ignored.
    result_t GetObjectInfo(product::ObjectInfo& object) override {
      object.name = {static_cast<char16_t>(u'a' + index)};
      return index == 1 ? qon::eNotFound : qon::sOk;
    }
    const std::uint32_t index;
  };
  result_t GetSize(std::uint32_t& count) override { return count = 3, qon::sOk; }
  // Detach hands the reference to the caller, so the part lives on after the temporary pointer is
  // gone.
  result_t GetObjectInfo(std::uint32_t index, product::IObjectInfo** object) override {
    *object = qon::MakeObject<Part>(index).Detach();
    return qon::sOk;
  }
};

TEST_F(ThreatDisinfectEventsTest, ReportsTheObjectsOfAThreatOneByOne) {
  context->services[product::IObjectsCollection::iid] = qon::MakeObject<Collection>();
  for (const bool isTask : {false, true}) {
    if (isTask) FromTask();
    Fire(&IDisinfectionEvents::OnTreatAction, 0x20u, context.Get(), qon::sOk);
    const auto records = reports->Take();
    ASSERT_THAT(records, SizeIs(2));
    EXPECT_EQ(records[0].m_sObjectName, u"c");
    EXPECT_EQ(records[1].m_sObjectName, u"a");
  }
}

TEST_F(ThreatDisinfectEventsTest, ReportsRollbacks) {
  product::RollbackActionInfo action;
  // The two places end differently: the first needs a separator and gets a forward slash like the
  // one it already has, while the second brings its own.
  action.location1 = u"C:/tmp";
  action.name1 = u"a.txt";
  action.location2 = u"D:\\";
  action.name2 = u"b.txt";
  EXPECT_EQ(events->OnAction(context.Get(), action, qon::sOk), qon::sOk);
  action.actionType = 1;
  EXPECT_EQ(events->OnAction(context.Get(), action, qon::sOk), qon::sOk);
  EXPECT_EQ(events->OnFinished(context.Get(), 7, qon::sOk), qon::sOk);
  const auto records = reports->Take();
  ASSERT_THAT(records, SizeIs(3));
  EXPECT_EQ(records[0].m_sObjectName, u"C:/tmp/a.txt");
  EXPECT_EQ(records[0].m_nObjectStatus, 11u);
  EXPECT_EQ(records[1].m_sObjectName, u"D:\\b.txt");
  EXPECT_EQ(records[1].m_nObjectStatus, 32u);
  EXPECT_EQ(records[2].m_nObjectStatus, 42u);

  // A rollback that failed is no failure of the handler, which returns sOk and writes no record.
  EXPECT_EQ(events->OnAction(context.Get(), action, qon::eAccessDenied), qon::sOk);
  EXPECT_EQ(events->OnFinished(context.Get(), 7, qon::eAccessDenied), qon::sOk);
  action.objectType = 2;
  EXPECT_LT(events->OnAction(context.Get(), action, qon::sOk), 0);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("action type 1 for registry"));
  EXPECT_THAT(reports->records, IsEmpty());
  // Rollback records go to the sink alone; even the three successful ones above left no detection
  // message.
  EXPECT_EQ(CountMessages(), 0u);
}

TEST_F(ThreatDisinfectEventsTest, FindsAnAntiMalwareComponentThatComesLater) {
  auto& threats = core.Get<fake::DisinfectionEvents>();
  // A refused subscription must not stop the logic from being made; it has to be subscribed after
  // the delayed startup signal. The two sinks counted are the fixture's and the late one's.
  threats.Refuse(qon::eNotReady);
  const auto late = MakeLogic<ThreatDisinfectEvents>(core.Environment(), reports);
  threats.Refuse(qon::sOk);
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(threats.CountSinks(), 2u);
  EXPECT_EQ(core.Get<fake::RollbackEvents>().CountSinks(), 2u);
}

TEST_F(ThreatDisinfectEventsTest, ReportsObjectsThatWereLookedAt) {
  core.Get<fake::ObjectProcessingEvents>().Fire(
      &product::IObjectProcessingEvents::OnProcessObjectDone, 5u,
      product::ObjectInfo{0x5004, u"C:\\a"}, false);
  ASSERT_THAT(reports->records, SizeIs(1));
  EXPECT_EQ(reports->records[0].m_nObjectStatus, 1u);
  EXPECT_EQ(reports->lastClass, tessel::kObjectEventsClass);
}

}  // namespace
}  // namespace bl
