#include "wud_platform/bl/interfaces/property_bag.h"

#include <gtest/gtest.h>

#include "wud_platform/bl/interfaces/threat_processing_context.h"

namespace bl {
namespace {

TEST(PropertyBag, GoesThroughItsValuesById) {
  const auto bag = CreatePropertyBag();
  bag->Put(7, qon::variant_t(std::uint32_t{70}));
  bag->Put(3, qon::variant_t(true));
  bag->Put(7, qon::variant_t(std::uint32_t{71}));
  qon::variant_t value;
  EXPECT_EQ(bag->Get(5, value), qon::eNotFound);

  qon::objptr_t<IPropertyBagEnumerator> enumerator;
  ASSERT_EQ(bag->GetEnumerator(enumerator.Ref()), qon::sOk);
  std::uint32_t id = 0;
  EXPECT_EQ(enumerator->Next(&id, nullptr), qon::sOk);
  EXPECT_EQ(id, 3u);
  EXPECT_EQ(enumerator->Next(nullptr, &value), qon::sOk);
  ASSERT_TRUE(value.GetIf<std::uint32_t>());
  EXPECT_EQ(*value.GetIf<std::uint32_t>(), 71u);
  EXPECT_EQ(enumerator->Next(&id, &value), qon::eUnspecified);

  enumerator->Reset();
  EXPECT_EQ(enumerator->Skip(2), qon::sOk);  // onto the end
  EXPECT_EQ(enumerator->Skip(0), qon::sOk);
  EXPECT_EQ(enumerator->Skip(1), qon::sFalse);
}

TEST(ThreatProcessingContext, IsReadWholeOrNotAtAll) {
  const auto bag = ThreatProcessingContext{3, true}.ToPropertyBag();
  const auto read = ThreatProcessingContext::FromPropertyBag(bag.Get());
  EXPECT_EQ(read.ProcessingMode, 3u);
  EXPECT_TRUE(read.CancelActiveDisinfection);

  bag->Put(1, qon::variant_t(std::uint32_t{1}));  // no bool
  EXPECT_EQ(ThreatProcessingContext::FromPropertyBag(bag.Get()).ProcessingMode, 0u);
  EXPECT_EQ(ThreatProcessingContext::FromPropertyBag(nullptr).ProcessingMode, 0u);
}

}  // namespace
}  // namespace bl
