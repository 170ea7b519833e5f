/*
 * Runs the categorizer against a fake drive and a fake application control. One test takes the
 * same program from missing over uncategorized to categorized, the other takes the registry away.
 */
#include "application_categorizer.h"

#include <gmock/gmock.h>

#include "platform/testing/application_control.h"
#include "platform/testing/drive_root.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

TEST(ApplicationCategorizer, TellsTheCategoryOfAProgram) {
  fake::DriveRoot drives;
  TestCore core;
  const auto categorizer = MakeLogic<ApplicationCategorizer>(core.Environment());
  const IApplicationCategorizer::CategoryId untouched{42};
  auto id = untouched;
  EXPECT_EQ(categorizer->GetApplicationCategory(u"C:\\missing.exe", id), qon::ePathNotFound);
  // The category starts with a value that no answer gives, which shows that a failed call doesn't
  // write to it.
  EXPECT_EQ(id, untouched);

  drives.Write(u"C:\\a.exe", "MZ");
  EXPECT_EQ(categorizer->GetApplicationCategory(u"C:\\a.exe", id), qon::sOk);
  EXPECT_EQ(id, IApplicationCategorizer::kUncategorized);

  // Sixteen different bytes show their order in the traced text: 0, 1, 2, 3 become "00010203", and
  // 10 to 15 become "0a" to "0f" in lower case.
  const IApplicationCategorizer::CategoryId numbers{0, 1, 2,  3,  4,  5,  6,  7,
                                                    8, 9, 10, 11, 12, 13, 14, 15};
  core.Get<fake::ApplicationControl>().SetCategory(u"C:\\a.exe", numbers, u"Games");
  EXPECT_EQ(categorizer->GetApplicationCategory(u"C:\\a.exe", id), qon::sOk);
  EXPECT_EQ(id, numbers);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Application C:\\a.exe category id = "
                                             "00010203-0405-0607-0809-0a0b0c0d0e0f; "
                                             "category name = \"Games\""));
}

TEST(ApplicationCategorizer, FailsWithoutTheApplicationControl) {
  fake::DriveRoot drives;
  // The file has to exist, or the call would end with ePathNotFound before it asks for the
  // registry.
  drives.Write(u"C:\\a.exe", "MZ");
  TestCore core;
  core.Remove<product::IApplicationRegistry>();
  IApplicationCategorizer::CategoryId id;
  EXPECT_FALSE(qon::QON_SUCCEEDED(MakeLogic<ApplicationCategorizer>(core.Environment())
                                      ->GetApplicationCategory(u"C:\\a.exe", id)));
}

}  // namespace
}  // namespace bl
