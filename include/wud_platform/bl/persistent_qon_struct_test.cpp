/*
 * The tests keep a list of agreements in a fake storage that counts its writes. Each Open() makes
 * a new PersistentStruct over the same stored value, so that one object can read back what another
 * has written. They check that only changes are written, that a write which failed is made up for
 * later, and that unreadable content is reported until a new list replaces it.
 */
#include "wud_platform/bl/persistent_qon_struct.h"

#include <gtest/gtest.h>

#include "platform/qon/storage.h"
#include "platform/testing/host.h"
#include "wud_platform/bl/interfaces/agreements.h"

namespace bl {
namespace {

struct FakeValue final : qon::Object<IPersistentValue> {
  qon::result_t Set(const qon::variant_t& newValue) override {
    ++writes;
    value = newValue;
    return qon::sOk;
  }
  const qon::variant_t& Get() override { return value; }

  qon::variant_t value = u"";
  int writes = 0;
};

struct FakeStorage final : qon::Object<IPersistentStorage> {
  qon::objptr_t<IPersistentValue> OpenValue(const std::string& section, const std::string& name,
                                            const qon::variant_t&, Secrecy) override {
    EXPECT_EQ(section + "\\" + name, "ProductUpdate\\NotAcceptedEula");
    return value;
  }
  const qon::objptr_t<FakeValue> value = qon::MakeObject<FakeValue>();
};

using Agreements = std::vector<AgreementInfo>;

class PersistentStructTest : public testing::Test {
 protected:
  // As after a restart of the product.
  PersistentStruct<Agreements> Open() {
    return {host.Locator(), storage, "ProductUpdate", "NotAcceptedEula"};
  }
  static std::uint32_t LineOfFailure(const std::function<void()>& action) {
    try {
      action();
    } catch (const qon::CheckResultFailedException& e) {
      return e.Line();
    }
    return 0;
  }

  const Agreements agreements{{u"en-US", u"C:\\eula <1>.txt", u"a"}, {u"de", u"C:\\Ж.txt", u"b"}};
  fake::Host host;
  const qon::objptr_t<FakeStorage> storage = qon::MakeObject<FakeStorage>();
  // Initialised from storage, so it has to be declared after it.
  FakeValue& value = *storage->value;
};

TEST_F(PersistentStructTest, WritesOnlyChanges) {
  auto kept = Open();
  EXPECT_EQ(kept.Get(), Agreements());
  kept.Set({});
  EXPECT_EQ(value.writes, 0);
  kept.Set(agreements);
  kept.Set(agreements);
  EXPECT_EQ(value.writes, 1);

  auto reopened = Open();
  Agreements fromElsewhere = agreements;
  fromElsewhere[0].configurationId = u"c";  // the same agreement
  // Agreements compare equal whatever their configurationId, so this is no change: the "a" that
  // was stored first stays.
  reopened.Set(fromElsewhere);
  EXPECT_EQ(value.writes, 1);
  EXPECT_EQ(reopened.Get(), agreements);
  EXPECT_EQ(reopened.Get()[0].configurationId, u"a");
  fromElsewhere[1].locale = u"fr";
  reopened.Set(fromElsewhere);
  EXPECT_EQ(Open().Get(), fromElsewhere);
}

TEST_F(PersistentStructTest, WritesAgainWhatWasNotStored) {
  auto kept = Open();
  const auto serializer = qon::GetInterface<qon::IStorageSerializer>(host.Locator());
  // Without the serializer nothing can be stored. Set does not throw, and the object still answers
  // with the new list.
  host.Remove<qon::IStorageSerializer>();
  kept.Set(agreements);
  EXPECT_EQ(value.value, u"");
  host.Register(serializer);
  EXPECT_EQ(kept.Get(), agreements);
  // The list equals the one that is kept, yet it has to be written, because the first Set never
  // reached the storage.
  kept.Set(agreements);
  EXPECT_EQ(Open().Get(), agreements);
}

TEST_F(PersistentStructTest, ReplacesWhatCannotBeRead) {
  value.value = u"<record><value";
  auto kept = Open();
  // LineOfFailure gives 0 when nothing is thrown. The second read must fail like the first: a
  // failure is not remembered as an empty list.
  EXPECT_EQ(LineOfFailure([&] { kept.Get(); }), 59u);
  EXPECT_EQ(LineOfFailure([&] { kept.Get(); }), 59u);
  // An empty list is written here, unlike in the first test, because the stored text is not an
  // empty list but something unreadable.
  kept.Set({});
  EXPECT_EQ(Open().Get(), Agreements());
  EXPECT_EQ(value.writes, 1);
}

}  // namespace
}  // namespace bl
