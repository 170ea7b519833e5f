#include "service_settings.h"

#include <gmock/gmock.h>

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/testing/persistent_data.h"
#include "upgrade/migrations/old_settings.h"
#include "upgrade/upgrade_exception.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using ::testing::HasSubstr;

std::u16string Xml(qon::RecordRef record) {
  qon::StorageContent content;
  content.type = record.Type()->serid;
  fake::ToContent(record, content);
  return qon::FromUtf8(fake::ToXml(content));
}
qon::anyptr_t Bytes(std::string_view text) {
  return qon::anyptr_t(PersistentBytes{{text.begin(), text.end()}});
}

struct ServiceSettingsTest : testing::Test {
  ServiceSettingsTest() {
    product.name = u"Product";
    product.children.resize(1);
    product.children[0].children.resize(2);
    product.children[0].children[0].name = kServicesProfile;
    product.children[0].children[1].name = kPersistentDataProfile;
    Set(0, {});
    Set(1, {});
  }
  void Set(std::size_t profile, std::vector<cQonServiceSettings> entries) {
    product.children[0].children[profile].m_cfg.m_settings =
        qon::anyptr_t(cQonSettingsHolder{std::move(entries)});
  }
  // "services | persistent data"
  std::string Read(bool dropPortalData = false) {
    ReadProductServiceSettings(product, services, data, dropPortalData);
    std::string names;
    for (const auto& service : services) names += qon::ToUtf8(service.service) + ' ';
    names += "| ";
    for (const auto& service : data) names += qon::ToUtf8(service.service) + ' ';
    return names;
  }

  TestCore core;
  tessel::cProfileTree product;
  std::vector<ServiceSettings> services, data;
};

TEST_F(ServiceSettingsTest, OnlyWhatNobodyElseTakesOverIsRead) {
  const std::u16string settings = Xml(tessel::cMask{5, u"text"});
  const std::u16string unknown = Xml(OldDay());
  Set(0, {{u"unknown", unknown},
          {u"Plugins.virtual_keyboard_facade", settings},
          {u"plugins.virtual_keyboard_facade", settings}});
  Set(1, {{u"other", settings}, {u"QPX-agent", settings}});
  EXPECT_EQ(Read(), "plugins.virtual_keyboard_facade | QPX-agent ");
  EXPECT_EQ(services[0].settings.As<tessel::cMask>()->text, u"text");
  EXPECT_EQ(Read(/*dropPortalData=*/true), "plugins.virtual_keyboard_facade | ");

  product.children.clear();
  EXPECT_EQ(Read(), "| ") << "no such profiles";
}

TEST_F(ServiceSettingsTest, ADamagedEntryCostsNoOther) {
  const std::u16string settings = Xml(tessel::cMask{5, u"text"});
  Set(0, {{u"other", u"<propertiesmap><key"},
          {u"", u""},
          {u"plugins.virtual_keyboard_facade", settings},
          {u"last", u""}});
  Set(1, {{u"QPX-agent", u"<propertiesmap><key"}});
  EXPECT_EQ(Read(), "plugins.virtual_keyboard_facade | ");
}

struct BusySerializer final : qon::Object<qon::IStorageSerializer> {
  explicit BusySerializer(qon::objptr_t<qon::IStorageSerializer> real) : m_real(std::move(real)) {}
  result_t DeserializeAny(qon::IStorage* storage, qon::anyptr_t& record, std::string*) override {
    return ++m_calls % 3 == 0 ? m_real->DeserializeAny(storage, record) : qon::eLocked;
  }

 private:
  const qon::objptr_t<qon::IStorageSerializer> m_real;
  int m_calls = 0;
};

TEST_F(ServiceSettingsTest, ABusyMomentCostsNoSettings) {
  core.Register<qon::IStorageSerializer>(
      qon::MakeObject<BusySerializer>(qon::GetInterface<qon::IStorageSerializer>(core.Locator())));
  const std::u16string settings = Xml(tessel::cMask{5, u"text"});
  Set(0, {{u"plugins.virtual_keyboard_facade", settings}});
  Set(1, {{u"QPX-agent", settings}});
  EXPECT_EQ(Read(), "plugins.virtual_keyboard_facade | QPX-agent ");
}

TEST_F(ServiceSettingsTest, ProfilesWithoutTheirSettingsEndTheUpgrade) {
  const auto fails = [this] {
    try {
      Read();
    } catch (const UpgradeException& failure) {
      return failure.Result();
    }
    return qon::sOk;
  };
  product.children[0].children[1].m_cfg.m_settings = qon::anyptr_t(tessel::cMask());
  EXPECT_EQ(fails(), qon::eInvalidType);
  product.children[0].children[1].m_cfg.m_settings = {};
  EXPECT_EQ(fails(), qon::Code(0x800000C5));
}

TEST_F(ServiceSettingsTest, PersistentDataReplacesWhatIsThere) {
  auto& stored = core.Get<fake::PersistentData>();
  EXPECT_EQ(SetQonPersistentSettings({{u"QPX-agent", Bytes("old")}}, {}), 0);
  EXPECT_EQ(SetQonPersistentSettings({{u"broken", qon::anyptr_t(tessel::cMask())},
                                      {u"left out", Bytes("x")},
                                      {u"QPX-agent", Bytes("new")}},
                                     {u"left out"}),
            0);
  EXPECT_EQ(stored.Get("QPX-agent"), "new");
  EXPECT_EQ(stored.Get("left out"), "");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to set persistent settings for broken"));

  core.Register(qon::IPersistentDataFactory::iid, nullptr, qon::IPersistentDataFactory::clsid);
  EXPECT_LT(SetQonPersistentSettings({}, {}), 0);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("SetQonPersistentSettings error: "));
}

}  // namespace
}  // namespace bl::upgrade
