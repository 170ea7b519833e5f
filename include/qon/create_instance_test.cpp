/*
 * Checks that arguments reach a constructor with or without the locator, and that what it throws
 * comes back as a result code, a null pointer and a traced text.
 */
#include "qon/create_instance.h"

#include "platform/testing/host.h"

namespace qon {
namespace {

struct Picky : Object<IObjectFactory> {
  Picky(IServiceLocator* locator, bool fails) {
    if (!locator || fails) throw ResultCodeException("picky", 7, eNotReady, u"too early");
  }
};
struct Plain : Object<IObjectFactory> {};

TEST(CreateInstance, TurnsWhatAConstructorThrowsIntoAResult) {
  fake::Host host;
  objptr_t<IObjectFactory> object;
  EXPECT_EQ(CreateInstance<Plain>(host.Locator(), object.Ref()), sOk);
  EXPECT_EQ(CreateInstance<Picky>(host.Locator(), object.Ref(), false), sOk);
  EXPECT_TRUE(object);
  // `object` holds a factory before this call, so its being null afterwards is the call's doing.
  EXPECT_EQ(CreateInstance<Picky>(host.Locator(), object.Ref(), true), eNotReady);
  EXPECT_FALSE(object);
  EXPECT_THAT(host.tracer->Text(),
              testing::HasSubstr("300 Exception during object construction: ResultCodeException - "
                                 "too early"));
}

}  // namespace
}  // namespace qon
