/*
 * Checks how detection codes are turned into record codes, how a threat's properties are read
 * through its source, and how a record is filled from a threat. The fixture shares one fake
 * context: the constructor gives it an object, a test puts in a verdict or properties, and the
 * function under test copies them into a record. For the task header, the id found there is looked
 * up among the fake tasks of the core. Records are reused between calls, so the order of calls
 * within a test matters.
 */
#include "common/threat_info.h"

#include <gtest/gtest.h>

#include "platform/qon/service_locator.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/detections.h"
#include "platform/testing/threat_context.h"
#include "qon/record.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

TEST(ThreatInfo, KnowsWhatTheRecordsKnow) {
  // Pairs of a detect status and the object status it turns into. Several share a result: 1 and 6
  // give 2, 2 and 4 give 4, and 0, 5 and 8 give 0.
  const std::pair<std::uint32_t, std::uint32_t> statuses[] = {{0, 0}, {1, 2}, {2, 4}, {4, 4},
                                                              {5, 0}, {6, 2}, {7, 1}, {8, 0}};
  for (const auto& [detect, object] : statuses) {
    EXPECT_EQ(DetectStatusToObjectStatus(detect), object) << detect;
  }
  EXPECT_EQ(ToRecordObjectType(0x10006), 0x10006u);
  EXPECT_EQ(ToRecordObjectType(0x3001), 0u);
}

TEST(ThreatInfo, AsksTheSourceForItsProperties) {
  const auto context = qon::MakeObject<fake::ThreatContext>();
  context->properties->Put(product::threat_property_id::kSourceKind, product::kTaskSource);
  qon::objptr_t<qon::IObject> source;
  context->GetThreatSource(source.Ref());
  qon::variant_t value;
  EXPECT_EQ(GetThreatProperty(*source, product::threat_property_id::kSourceKind, value), qon::sOk);
  EXPECT_EQ(value, qon::variant_t(product::kTaskSource));
  EXPECT_EQ(GetThreatProperty(*qon::MakeObject<qon::Object<qon::IServiceLocator>>(), 16, value),
            qon::eNoInterface);
}

class ThreatRecords : public ::testing::Test {
 protected:
  ThreatRecords() { context->object = {0x5004, u"C:\\virus.exe"}; }

  template <class T>
  void Put(std::uint32_t id, T value) {
    context->properties->Put(id, value);
  }

  TestCore core;
  const qon::objptr_t<fake::ThreatContext> context = qon::MakeObject<fake::ThreatContext>();
};

TEST_F(ThreatRecords, HoldWhatWasFound) {
  using namespace product::threat_property_id;
  context->verdict = {1, 2, 3, 4, "Worm.A", {1001}};
  Put(kNotCuredReason, std::uint32_t{7});
  Put(kRecordId, std::uint64_t{8});
  Put(kRecordType, std::uint32_t{9});
  // Longer than the 16 bytes of an MD5: the copy has to end with the field, whose last byte is
  // checked below.
  Put(kMd5, qon::Blob(20, 5));
  tessel::cInfectedObjectInfo record;
  record.m_nBaseRecordRevision = 6;
  ASSERT_EQ(Context2InfectedObjectInfo(*context, record), qon::sOk);
  EXPECT_EQ(record.m_sInfectedObjectName, u"C:\\virus.exe");
  EXPECT_EQ(record.m_sDetectName, u"Worm.A");
  EXPECT_EQ(record.m_nObjectType, 0x5004u);
  EXPECT_EQ(record.m_nObjectStatus, 4u);
  EXPECT_EQ(record.m_nDetectType, 4u);
  EXPECT_EQ(record.m_nDangerLevel, 2u);
  EXPECT_EQ(record.m_nNotCuredReason, 7u);
  EXPECT_EQ(record.m_qwBaseRecordId, 8u);
  EXPECT_EQ(record.m_nBaseRecordRevision, 6u);  // not told: as it was
  EXPECT_EQ(record.m_nBaseRecordType, 9u);
  EXPECT_EQ(record.m_abMD5[15], 5);

  // A shorter value replaces just its own 8 bytes. Byte 8 still holds the 5 of the call before, as
  // the record is the same.
  Put(kMd5, qon::Blob(8, 1));
  ASSERT_EQ(Context2DetectObjectInfo(*context, record), qon::sOk);
  EXPECT_EQ(record.m_abMD5[7], 1);
  EXPECT_EQ(record.m_abMD5[8], 5);

  // Without properties the call still succeeds, and the reason becomes 1 instead of keeping the 7.
  context->properties = nullptr;
  ASSERT_EQ(Context2InfectedObjectInfo(*context, record), qon::sOk);
  EXPECT_EQ(record.m_nNotCuredReason, 1u);
}

TEST_F(ThreatRecords, NameTheTaskThatFoundTheThreat) {
  core.tasks.StartTask("Scan_Objects");
  const std::uint32_t taskId = core.tasks.Profile("Scan_Objects").m_nRuntimeId;
  const std::uint32_t id = product::threat_property_id::kTaskId;
  tessel::cInfectedObjectInfo record;
  EXPECT_EQ(FillTaskHeader(*context, core.tasks, record), qon::eNotFound);
  // An id put as a signed number gives another error than a missing one, and the record then names
  // no task.
  Put(id, std::int32_t{1});
  EXPECT_EQ(FillTaskHeader(*context, core.tasks, record), qon::Code(0x80000187));
  EXPECT_EQ(record.m_nTaskId, tessel::kNoTask);

  // The service's own id counts as success without a task: the type is empty and the process is
  // -1, not the 0 of the scan below.
  Put(id, product::kAntimalwareService);
  EXPECT_EQ(FillTaskHeader(*context, core.tasks, record), qon::sFalse);
  EXPECT_EQ(record.m_sTaskType, u"");
  EXPECT_EQ(record.m_nPid, -1);

  Put(id, taskId);
  EXPECT_EQ(FillTaskHeader(*context, core.tasks, record), qon::sOk);
  EXPECT_EQ(record.m_nPid, 0);  // no process is to blame
  EXPECT_EQ(record.m_sTaskType, u"ods");
  EXPECT_EQ(record.m_sTaskName, u"Scan_Objects");
  Put(id, taskId + 100);
  EXPECT_LT(FillTaskHeader(*context, core.tasks, record), 0);
}

TEST(ThreatInfo, ThreatMayHaveNoSource) {
  struct Threat final : qon::Object<product::IThreatContext> {
    // Success with the pointer left untouched: the caller has to look at the pointer too, and must
    // leave taskId as it was.
    qon::result_t GetThreatSource(qon::IObject**) override { return qon::sOk; }
  };
  std::uint32_t taskId = 7;
  EXPECT_EQ(GetContextTaskId(*qon::MakeObject<Threat>(), taskId), qon::eNotFound);
  EXPECT_EQ(taskId, 7u);
}

TEST(ThreatInfo, KnowsAStartFromTheCommandLine) {
  struct : tessel::Object {
    qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override {
      return id == 0x2050100E ? tessel::AccessValue(userInterface, access) : kUnknownProperty;
    }
    // All bits set is what counts as the command line here; the 7 below does not.
    std::uint64_t userInterface = ~0ull;
  } requester;
  tessel::cPreprocessStartTaskParams parameters;
  EXPECT_FALSE(IsCommandLineStart(parameters));
  parameters.requester = &requester;
  EXPECT_TRUE(IsCommandLineStart(parameters));
  parameters.isScheduled = 1;
  EXPECT_FALSE(IsCommandLineStart(parameters));
  // Taken back, so that the next refusal can come from the interface alone.
  parameters.isScheduled = 0;
  requester.userInterface = 7;
  EXPECT_FALSE(IsCommandLineStart(parameters));
}

}  // namespace
}  // namespace bl
