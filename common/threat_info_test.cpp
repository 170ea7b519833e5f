#include "common/threat_info.h"

#include <gtest/gtest.h>

#include "platform/qon/service_locator.h"
#include "platform/testing/threat_context.h"
#include "qon/record.h"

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

}  // namespace
}  // namespace bl
