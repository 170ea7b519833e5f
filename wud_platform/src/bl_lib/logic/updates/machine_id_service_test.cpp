#include "machine_id_service.h"

#include <gmock/gmock.h>

#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using Guid = std::array<std::uint8_t, 16>;

constexpr char16_t kFirst[] = u"{00112233-4455-6677-8899-AABBCCDDEEFF}";
constexpr char16_t kSecond[] = u"ffeeddcc-bbaa-9988-7766-554433221100";

// Runs nothing until it is told to.
struct Pool final : qon::Object<IThreadPool> {
  result_t RunAsync(qon::ITask* task, std::uint32_t) override {
    if (qon::QON_SUCCEEDED(result)) tasks.emplace_back(task);
    return result;
  }
  void RunAll() {
    for (const auto& task : std::exchange(tasks, {})) task->Run();
  }
  result_t result = qon::sOk;
  std::vector<qon::objptr_t<qon::ITask>> tasks;
};

class MachineIdServiceTest : public ::testing::Test {
 protected:
  MachineIdServiceTest() {
    SetMachine(kFirst);
    Restart();
  }
  void SetMachine(const char16_t* id, bool replacesStored = false) {
    core.Get<fake::SystemInfo>().SetMachineId(id, replacesStored);
  }
  void Restart() {
    service =
        MakeLogic<MachineIdService>(core.Environment(), storage, qon::objptr_t<IThreadPool>(pool));
  }
  std::u16string Id(bool synchronous = true) {
    std::u16string id;
    service->GetMachineId(id, synchronous);
    return id;
  }

  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<Pool> pool = qon::MakeObject<Pool>();
  qon::objptr_t<MachineIdService> service;
};

TEST_F(MachineIdServiceTest, TheFirstReaderStartsTheCheck) {
  const Guid inOrderOfText = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                              0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  Guid id{};
  EXPECT_EQ(service->GetMachineGuid(id), qon::eUnknownException);
  EXPECT_EQ(service->GetMachineGuid(id), qon::eUnknownException);
  EXPECT_EQ(id, Guid());
  EXPECT_EQ(pool->tasks.size(), 1u);
  pool->RunAll();
  EXPECT_EQ(service->GetMachineGuid(id), qon::sOk);
  EXPECT_EQ(id, inOrderOfText);

  Restart();
  EXPECT_EQ(service->GetMachineGuid(id), qon::sFalse);  // known, but not checked
}

TEST_F(MachineIdServiceTest, ReplacesAStoredIdOnlyWhenItMust) {
  EXPECT_EQ(Id(), kFirst);
  SetMachine(kSecond, true);
  EXPECT_EQ(Id(), kFirst);  // checked once in the life of the process
  SetMachine(kSecond);
  Restart();
  EXPECT_EQ(Id(), kFirst);
  core.Signals().OnEulaAccepted();
  EXPECT_EQ(Id(), kSecond);
  SetMachine(kFirst, true);
  Restart();
  EXPECT_EQ(Id(), kFirst);
}

TEST_F(MachineIdServiceTest, ChecksAgainAfterAFailure) {
  pool->result = qon::eUnexpected;
  EXPECT_EQ(Id(false), u"");
  pool->result = qon::sOk;
  core.Remove<qon::ISystemInfo>();
  Id(false);
  pool->RunAll();
  Id(false);
  EXPECT_EQ(pool->tasks.size(), 1u);
  core.Register<qon::ISystemInfo>(qon::MakeObject<fake::SystemInfo>());
  pool->RunAll();
  EXPECT_NE(Id(false), u"");
}

TEST_F(MachineIdServiceTest, RefusesWhatIsNoGuid) {
  for (const char16_t* text :
       {u"", u"00112233-4455-6677-8899-AABBCCDDEEF", u"00112233-4455-6677-8899-AABBCCDDEEFG",
        u"00112233-4455-6677-8899-AABBCCDDEE-F", u"001122334455-6677-8899-AABBCCDDEEFF---"}) {
    SetMachine(text, true);
    core.Signals().OnEulaAccepted();
    Guid id{};
    EXPECT_EQ(service->GetMachineGuid(id), qon::eUnknownException);
    EXPECT_EQ(id, Guid());
    EXPECT_EQ(Id(false), text);
  }
}

}  // namespace
}  // namespace bl
