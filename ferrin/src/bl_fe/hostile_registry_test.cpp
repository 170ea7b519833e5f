// Whatever has become of the values that the product keeps in the registry, it starts. This covers
// all components, those to come included.
#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/clock.h"
#include "platform/windows/registry.h"
#include "qon/utf.h"

namespace bl {
namespace {

using windows::RegistryValue;

constexpr char16_t kDataKey[] = u"Software\\MorvathLab\\OXR16.0.1\\data\\";

// "Component\Value" of each value that is asked for, whether it is stored or not.
std::set<std::string> ValuesThatAreRead(const std::string& trace) {
  static const std::regex kRead("Get persistent member \"([^\"]*)\"");
  std::set<std::string> values;
  for (std::sregex_iterator read(trace.begin(), trace.end(), kRead), end; read != end; ++read) {
    values.insert((*read)[1]);
  }
  return values;
}

TEST(HostileRegistry, GarbageInEachValueKeepsNobodyFromStarting) {
  fake::StoppedClock clock;
  TestProduct product;
  const auto expectStart = [&](const std::string& registry) {
    product.tracer->Clear();
    ASSERT_EQ(product.Load(), qon::sOk) << registry << '\n' << product.tracer->Text();
    EXPECT_EQ(product.SendStartup(), qon::sOk) << registry;
    product.SendPrepareToStop();
    product.Unload();
  };
  expectStart("new");
  const auto values = ValuesThatAreRead(product.tracer->Text());
  ASSERT_GT(values.size(), 10u);
  const RegistryValue garbage[] = {RegistryValue::Text(u"garbage"),
                                   RegistryValue::Dword(1u << 31),
                                   {windows::REG_QWORD, {0, 0, 0, 0, 0, 0, 0, 0x80}}};
  for (const std::string& value : values) {
    const std::size_t name = value.rfind('\\') + 1;
    windows::RegistryKey key;
    ASSERT_EQ(
        key.Create(windows::HKEY_LOCAL_MACHINE, kDataKey + qon::FromUtf8(value.substr(0, name))),
        0u);
    for (const RegistryValue& stored : garbage) {
      key.SetValue(qon::FromUtf8(value.substr(name)), stored);
      expectStart(value + ", type " + std::to_string(stored.type));
    }
    key.DeleteValue(qon::FromUtf8(value.substr(name)));
  }
}

}  // namespace
}  // namespace bl
