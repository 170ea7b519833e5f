#include "detected_object_info.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/object_services.h"
#include "platform/testing/tessel.h"

namespace bl {
namespace {

using tessel::cDetectObjectInfo;
using ::testing::HasSubstr;

constexpr std::array<std::uint8_t, 16> kMd5OfA = {0x0c, 0xc1, 0x75, 0xb9, 0xc0, 0xf1, 0xb6, 0xa8,
                                                  0x31, 0xc3, 0x99, 0xe2, 0x69, 0x77, 0x26, 0x61};

class DetectedObjectTest : public ::testing::Test {
 protected:
  DetectedObjectTest() {
    event.m_sTaskType = u"mc";
    objects.FindServices();
  }
  ObjectInfo Gather(tessel::Object* object) {
    return objects.GatherObjectInformation({event, nullptr}, object);
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
  DetectedObjectReader objects{host.Locator(), host.tracer.Get()};
  cDetectObjectInfo event;
};

TEST_F(DetectedObjectTest, GoesByTheNameOfTheOutermostFile) {
  fake::DetectedObject disk(u"D:", "");
  fake::DetectedObject outer(u"C:\\a.zip", "PK\x03\x04", &disk);
  tessel::Object folder;  // no file, and nothing is known of what holds it
  fake::DetectedObject inner(u"C:\\a.zip//b.zip", "a", &outer);
  fake::DetectedObject file(u"C:\\a.zip//b.zip//c.exe", "MZ", &inner);

  EXPECT_EQ(Gather(&file).name, u"C:\\a.zip");
  event.m_sObjectName = u"C:\\a.zip//b.zip//c.exe";
  ObjectInfo info = Gather(&file);
  EXPECT_EQ(info.name, u"C:\\a.zip");
  EXPECT_EQ(info.size, 2u);
  EXPECT_EQ(info.ioFormatId, 0x9Cu);
  event.m_nObjectFlags = cDetectObjectInfo::kUnpacked;
  EXPECT_EQ(Gather(&file).size, 0u);  // of the drive
  event.m_sObjectName = u"other";
  EXPECT_EQ(Gather(&file).name, u"other");
}

TEST_F(DetectedObjectTest, BelievesWhatItCanCheck) {
  const std::array<std::uint8_t, 16> other = {1};
  const struct {
    std::uint64_t suppliedSize;
    std::array<std::uint8_t, 16> suppliedMd5;
    std::uint64_t claimedSize;
    std::uint64_t size;
    std::array<std::uint8_t, 16> md5;
    bool hasSha256;
  } cases[] = {
      {0, {}, 1, 1, kMd5OfA, true},   {1, kMd5OfA, 1, 1, kMd5OfA, true},
      {1, other, 1, 1, other, false}, {5, other, 2, 5, other, false},
      {0, {}, 2, 0, {}, false},
  };
  for (const auto& c : cases) {
    fake::DetectedObject object(u"C:\\a", "a");
    object.claimedSize = c.claimedSize;
    event.m_qwObjectSize = c.suppliedSize;
    event.m_abMD5 = c.suppliedMd5;
    const ObjectInfo info = Gather(&object);
    EXPECT_EQ(info.size, c.size);
    EXPECT_EQ(info.md5, c.md5);
    EXPECT_EQ(info.sha256[0] != 0, c.hasSha256);
  }
}

TEST_F(DetectedObjectTest, OpensOnlyFiles) {
  drives.Write(u"C:\\a", "a");
  event.m_sObjectName = u"C:\\a";
  const struct {
    std::uint32_t type;
    const char16_t* taskType;
    bool isOpened;
  } cases[] = {{0, u"mc", true},       {0x3004, u"mc", true},  {0x3001, u"mc", false},
               {0x5001, u"mc", false}, {0x5001, u"pdm", true}, {0, u"wm", false},
               {0x10006, u"mc", false}};
  for (const auto& c : cases) {
    event.m_nObjectType = c.type;
    event.m_sTaskType = c.taskType;
    EXPECT_EQ(Gather(nullptr).md5 == kMd5OfA, c.isOpened) << c.type;
  }
}

TEST_F(DetectedObjectTest, KnowsHowAnObjectCame) {
  using namespace tessel::user_context;
  fake::DetectedObject object(u"http://a.example/a[12]", "a");
  object.context.SetText(kMimeFileName, u"a.js");
  object.context.SetText(kReferer, u"http://b.example/");
  object.context.SetText(kHostAddress, u"192.0.2.1");
  object.context.isInMemory = true;
  event.m_sObjectName = u"http://a.example/a[12]";
  ObjectInfo info = Gather(&object);
  EXPECT_EQ(info.mimeFileName + info.referer, u"");
  EXPECT_EQ(info.hostAddress, u"192.0.2.1");
  EXPECT_FALSE(info.isWeb);

  event.m_sTaskType = u"sc";
  info = Gather(&object);
  EXPECT_EQ(info.mimeFileName, u"a.js");
  EXPECT_EQ(info.referer, u"http://b.example/");
  EXPECT_TRUE(info.isWeb && info.isInMemory);
  EXPECT_EQ(info.index, 12u);
  EXPECT_EQ(info.name, u"http://a.example/a");
}

TEST_F(DetectedObjectTest, KnowsTheProgramBehindIt) {
  drives.Write(u"C:\\mail\\client.exe", "a");
  machine->processes.push_back({.id = 88, .imagePath = u"C:\\mail\\client.exe"});
  machine->processes.push_back({.id = 89, .imagePath = u"C:\\gone.exe"});
  ApplicationInfo application;
  EXPECT_EQ(objects.QueryApplicationInfo(88, application), qon::sOk);
  EXPECT_EQ(application.fileName, u"client.exe");
  EXPECT_EQ(application.size, 1u);
  EXPECT_EQ(application.md5, kMd5OfA);

  EXPECT_EQ(objects.QueryApplicationInfo(-1, application), qon::eInvalidArgument);
  EXPECT_EQ(application.fileName, u"");
  EXPECT_EQ(objects.QueryApplicationInfo(89, application), qon::eFileNotFound);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("statistics_logic(1293)"));
  DetectedObjectReader withoutServices(host.Locator(), host.tracer.Get());
  EXPECT_EQ(withoutServices.QueryApplicationInfo(88, application), qon::Code(0x8947900E));
}

}  // namespace
}  // namespace bl
