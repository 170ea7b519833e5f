#include "updatable_settings_service.h"

#include <gtest/gtest.h>

#include "platform/qon/storage.h"
#include "platform/testing/drive_root.h"
#include "wud_platform/bl/interfaces/content_records.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(UpdatableSettingsService, ReadsContentAndPicksWhatIsForTheLocale) {
  fake::DriveRoot drives;
  TestEnvironment host;
  const auto service = MakeLogic<UpdatableSettingsService>(
      host.Environment(), qon::MakeObject<qon::Object<IProductStatesReader>>());

  ipm::FilteredSettings german;
  german.Filter = {.Localization = u"de"};
  german.Items = {qon::anyptr_t(ipm::VerCheck())};
  qon::objptr_t<qon::IStorage> file;
  qon::GetInterface<qon::IXmlStorageFactory>(host.Locator())
      ->CreateXmlStorageFromFile(u"C:\\content.xml", false, file.Ref());
  qon::GetInterface<qon::IStorageSerializer>(host.Locator())->Serialize(file.Get(), german);
  ASSERT_EQ(file->Flush(), qon::sOk);

  qon::anyptr_t content;
  ASSERT_EQ(service->LoadFromXmlFile(u"C:\\content.xml", content), qon::sOk);
  drives.Write(u"C:\\broken.xml", "<propertiesmap><key");
  for (const char16_t* path : {u"C:\\broken.xml", u"C:\\missing.xml"}) {
    EXPECT_LT(service->LoadFromXmlFile(path, content), 0);
    EXPECT_TRUE(content.As<ipm::FilteredSettings>());
  }

  host.environment->Set(u"Localization", u"en");
  std::vector<qon::anyptr_t> items;
  EXPECT_EQ(service->FilterContent(content, ipm::VerCheck::serid, u"", items, 9), qon::sOk);
  EXPECT_EQ(items.size(), 0u);
  EXPECT_EQ(service->FilterContent(content, ipm::VerCheck::serid, u"de", items, 9), qon::sOk);
  EXPECT_EQ(items.size(), 1u);
}

}  // namespace
}  // namespace bl
