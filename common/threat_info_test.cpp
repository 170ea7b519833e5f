#include "common/threat_info.h"

#include <gtest/gtest.h>

#include "platform/qon/service_locator.h"
#include "qon/record.h"
#include "wud_platform/bl/interfaces/property_bag.h"

namespace bl {
namespace {

TEST(ThreatInfo, KnowsWhatTheRecordsKnow) {
  const std::pair<std::uint32_t, std::uint32_t> statuses[] = {{0, 0}, {1, 2}, {2, 4}, {4, 4},
                                                              {5, 0}, {6, 2}, {7, 1}, {8, 0}};
  for (const auto& [detect, object] : statuses) {
    EXPECT_EQ(DetectStatusToObjectStatus(detect), object) << detect;
  }
  EXPECT_EQ(ToRecordObjectType(0x10006), 0x10006u);
  EXPECT_EQ(ToRecordObjectType(0x3001), 0u);
}

struct Bag : qon::Object<IPropertyBag> {
  qon::result_t Get(std::uint32_t id, qon::variant_t& value) override {
    value = id;
    return qon::sOk;
  }
};

TEST(ThreatInfo, AsksTheSourceForItsProperties) {
  qon::variant_t value;
  EXPECT_EQ(GetThreatProperty(*qon::MakeObject<Bag>(), 16, value), qon::sOk);
  EXPECT_EQ(value, qon::variant_t(16u));
  EXPECT_EQ(GetThreatProperty(*qon::MakeObject<qon::Object<qon::IServiceLocator>>(), 16, value),
            qon::eNoInterface);
}

}  // namespace
}  // namespace bl
