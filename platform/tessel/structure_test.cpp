/*
 * Checks how structures are assigned across related types and created by id, that settings fields
 * can be found by name, and how IP addresses are read and written as text.
 */
#include "platform/tessel/structure.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/product_settings.h"

namespace tessel {
namespace {

TEST(Structure, TakesOverWhatBothTypesAreBasedOn) {
  cProductSettings product;
  product.InitMode = BL_INITMODE_INIT;
  product.ProxySettings.ProxyHost = u"proxy";

  cBLBaseSettings base;
  EXPECT_EQ(Assign(base, product), qon::sOk);
  EXPECT_EQ(base.InitMode, BL_INITMODE_INIT);

  cProductSettings other;
  other.ProxySettings.ProxyHost = u"kept";
  // The base type is not based on cProductSettings, so the strict call stops at the first step and
  // copies nothing. The plain call below climbs to the common base and copies only its fields,
  // which is why the proxy host stays "kept".
  EXPECT_EQ(Assign(other, base, true), qon::Code(0x800000C0));
  EXPECT_EQ(other.InitMode, 0u);
  EXPECT_EQ(Assign(other, base), qon::sOk);
  EXPECT_EQ(other.InitMode, BL_INITMODE_INIT);
  EXPECT_EQ(other.ProxySettings.ProxyHost, u"kept");

  cTaskSchedule schedule;
  EXPECT_EQ(Assign(schedule, product), qon::eInvalidType);
  EXPECT_EQ(Assign(schedule, {}), qon::eInvalidArgument);
}

TEST(Structure, IsMadeByItsSerialId) {
  const qon::anyptr_t settings = CreateStructure(0x00220100);
  ASSERT_NE(settings.As<cBLBaseSettings>(), nullptr);
  // The 1 shows that a created structure has its type's defaults and is not merely zeroed.
  EXPECT_EQ(settings.As<cBLBaseSettings>()->EnableSelfProtection, 1u);
  EXPECT_FALSE(CreateStructure(0x0E570099));
}

// Components find these fields by their names.
TEST(ProductSettings, FieldsAreKnownByTheirNames) {
  for (const char* name : {"AskWhenExitApp", "AskWhenSaveSetting", "AskOnUninstall",
                           "EnablePswrdProtect", "m_PrtctPassword", "EnableSelfProtection"}) {
    EXPECT_NE(cProductSettings::Type().Find(name), nullptr) << name;
  }
}

// The address holds both forms at once, and `version` picks the one that is written; while it is
// unset the text is empty. The first part of v4 is its highest byte: 0xC0000201 is C0, 00, 02, 01,
// thus 192.0.2.1.
TEST(IpAddress, HasTheTextOfItsVersion) {
  TesselIpAddress address{.v4 = 0xC0000201, .v6 = {0x20, 1, 0x0D, 0xB8}};
  address.v6[15] = 1;
  EXPECT_EQ(address.ToText(), "");
  address.version = 4;
  EXPECT_EQ(address.ToText(), "192.0.2.1");
  address.version = 6;
  EXPECT_EQ(address.ToText(), "2001:db8::1");
  address.zone = "eth0";
  EXPECT_EQ(address.ToText(), "2001:db8::1%eth0");
}

// An IPv4 text has four parts or is one whole number: 3221225985 is 0xC0000201, while 4294967296
// no longer fits 32 bits. A leading 0 means octal, so 02 is accepted and 08 is not. In IPv6 the
// longest run of zeros is shortened, a zone has 1 to 15 characters, and a dotted tail takes the
// place of two groups, so seven groups before it are one too many.
TEST(IpAddress, IsReadFromWhatPeopleWrite) {
  const struct {
    const char* text;
    const char* address;  // as it is written again; empty for what is none
  } cases[] = {
      {"192.0.2.1", "192.0.2.1"},
      {"0xC0.0.02.0x1", "192.0.2.1"},
      {"3221225985", "192.0.2.1"},
      {"4294967296", ""},
      {"192.2", ""},
      {"1.2.3", ""},
      {"1.2.3.4.5", ""},
      {"1..3.4", ""},
      {"1.2.3.256", ""},
      {"08.1.1.1", ""},
      {"", ""},
      {"1:0:0:0:0:0:0:1", "1::1"},
      {"1:0:0:2:0:0:0:3", "1:0:0:2::3"},
      {"::", "::"},
      {"::FFFF:1.2.3.04", "::ffff:1.2.3.4"},
      {"::1:0", "::0.1.0.0"},
      {"::ffff", "::ffff"},
      {"fe80::5efe:c000:0201%15-characters-x", "fe80::5efe:192.0.2.1%15-characters-x"},
      {"fe80::1%16-characters-xx", ""},
      {"fe80::1%", ""},
      {"1:2:3:4:5:6:7:1.2.3.4", ""},
      {"1::2::3", ""},
      {"12345::", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(TesselIpAddress::Parse(c.text).ToText(), c.address) << c.text;
  }
}

}  // namespace
}  // namespace tessel
