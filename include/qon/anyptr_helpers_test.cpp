/*
 * Checks that records can be created, read and copied by type id, and which exception tells of
 * each failure. Two small record types, one based on the other, serve as material, and a fake host
 * supplies the type descriptions.
 */
#include "qon/anyptr_helpers.h"

#include <gtest/gtest.h>

#include "platform/qon/storage.h"
#include "platform/testing/host.h"

namespace qon {
namespace {

struct Balloon {
  using Extended = Balloon;
  static constexpr SerialId serid = 0x0E572001;
  std::u16string tag;
  QON_FIELDS(Balloon, tag)
};
QON_RECORD(Balloon)
struct SilentBalloon : Balloon {
  using Base = Balloon;
  // Its own id, different from that of its base; the refusals in the last test rest on this.
  static constexpr SerialId serid = 0x0E572002;
  bool isSilent = true;
  QON_FIELDS(SilentBalloon, isSilent)
};
QON_RECORD(SilentBalloon)

template <class Error, class Action>
void ExpectError(result_t result, const char16_t* message, Action&& action) {
  // Catches only the expected type. Any other exception leaves the helper and fails the test.
  try {
    action();
    ADD_FAILURE() << "nothing was thrown";
  } catch (const Error& e) {
    EXPECT_EQ(e.Result(), result);
    EXPECT_EQ(e.Message(), message);
  }
}

TEST(AnyPtr, IsMadeAndReadByTheTypesOfTheHost) {
  const fake::Host host;
  Balloon balloon{u"Scan"};
  const anyptr_t any = MakeTypedPointer(host.Locator(), balloon);
  EXPECT_EQ(GetRecord<Balloon>(any).tag, u"Scan");
  const anyptr_t other = CreateAnyPtr(host.Locator(), Balloon::serid);
  EXPECT_EQ(GetRecord<Balloon>(other).tag, u"");
  // Changes the record that `other` holds; the constness is that of the pointer, not of the
  // record.
  AssignRecord(other, any);
  EXPECT_EQ(GetRecord<Balloon>(other).tag, u"Scan");
}

TEST(AnyPtr, SaysWhyItCannotBeMade) {
  fake::Host host;
  ExpectError<InvalidArgumentException>(eInvalidArgument, u"No service locator",
                                        [] { CreateAnyPtr(nullptr, Balloon::serid); });
  // No record in these tests has this id, so the provider is found but the lookup fails.
  ExpectError<InvalidResultException>(eMetaInformationNotFound,
                                      u"This structure is not registered at meta info provider",
                                      [&] { CreateAnyPtr(host.Locator(), 0x0E572003); });
  // Comes last, since the case before needs the provider. Its absence surfaces as eNoInterface
  // from the service lookup.
  host.Remove<IMetaInfoProvider>();
  ExpectError<InvalidResultException>(eNoInterface, u"No meta info provider",
                                      [&] { MakeTypedPointer(host.Locator(), Balloon()); });
}

TEST(AnyPtr, RefusesRecordsOfAnotherType) {
  const anyptr_t silent{SilentBalloon()}, plain{Balloon()};
  // Tries a record of a derived type and then an empty pointer. Both are refused with the same
  // message, since only an equal id is accepted.
  for (const anyptr_t& wrong : {silent, anyptr_t()}) {
    ExpectError<InvalidArgumentException>(
        eInvalidArgument, u"Containted serializable doesn`t match the requested one",
        [&] { GetRecord<Balloon>(wrong); });
    ExpectError<InvalidArgumentException>(eInvalidArgument, u"Descriptors doesn`t match each other",
                                          [&] { AssignRecord(plain, wrong); });
  }
}

}  // namespace
}  // namespace qon
