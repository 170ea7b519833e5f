/*
 * Sends protection notifications through the fake message system and reads the log back. One test
 * checks how a record is filled in, the other which records survive and in what order. The clock
 * stands still, so the recorded time can be compared exactly.
 */
#include "driver_blockings_log.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

class DriverBlockingsLogTest : public ::testing::Test {
 protected:
  // Fills all the texts whatever the kind, so that picking the wrong one is noticed.
  void Block(std::uint32_t kind, std::int64_t processId = 4) {
    tessel::cProtectionNotify notification;
    notification.m_nPid = processId;
    notification.kind = kind;
    notification.text1 = u"file";
    notification.text2 = u"key";
    notification.text3 = u"value";
    notification.text4 = u"process";
    host.tessel.Send(tessel::kSelfDefenceClass, tessel::kProtectionNotify,
                     qon::RecordRef(notification));
  }
  std::vector<BlockingRecord> Get() {
    // Starts with three records to show that the log replaces what the caller passes in and
    // doesn't append to it.
    std::vector<BlockingRecord> records(3);
    EXPECT_EQ(log->GetBlockings(records), qon::sOk);
    return records;
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestEnvironment host;
  // Declared last, so the log is created after the fakes and let go before them.
  const qon::objptr_t<DriverBlockingsLog> log = MakeLogic<DriverBlockingsLog>(host.Environment());
};

TEST_F(DriverBlockingsLogTest, TellsWhoWantedWhat) {
  machine->processes.push_back({.id = 88, .imagePath = u"C:\\bad.exe"});
  const std::pair<std::uint32_t, std::u16string> objects[] = {
      {1, u"file"}, {2, u"process"}, {3, u"key[value]"}, {0, u""}};
  for (std::uint32_t kind = 1; kind <= 4; ++kind) Block(kind, 88);
  // The machine has no process 89, so its record must come without a path but still with its id.
  Block(1, 89);
  const auto records = Get();
  ASSERT_EQ(records.size(), 5u);
  for (std::size_t i = 0; i < std::size(objects); ++i) {
    EXPECT_EQ(records[i].kind, objects[i].first);
    EXPECT_EQ(records[i].object, objects[i].second);
    EXPECT_EQ(records[i].imagePath, u"C:\\bad.exe");
    EXPECT_EQ(records[i].time, clock.kDefaultTime);
  }
  EXPECT_EQ(records[4].imagePath, u"");
  EXPECT_EQ(records[4].processId, 89u);
}

TEST_F(DriverBlockingsLogTest, KeepsTheLastTwoHundred) {
  // Goes round the buffer twice and 50 slots further, so the oldest record lies in the middle:
  // slots 50 to 199 hold 251 to 400, slots 0 to 49 hold 401 to 450.
  for (int process = 1; process <= 450; ++process) Block(1, process);
  const auto records = Get();
  ASSERT_EQ(records.size(), 200u);
  for (std::size_t i = 0; i < records.size(); ++i) EXPECT_EQ(records[i].processId, 251 + i);
}

}  // namespace
}  // namespace bl
