#include "test_facade_loader.h"

#include "platform/testing/host.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(TestFacadeLoader, GoesOnWithoutTheLibrary) {
  fake::Host host;
  LogicFactory factory;
  TestFacadeLoader loader(u"Nothing.dll", host.Locator(), nullptr);
  loader.Initialize(factory, nullptr);
  EXPECT_THAT(host.tracer->Text(),
              AllOf(HasSubstr("300 bl\tTestFacadeLoader\t"),
                    HasSubstr("36(m_testFacadeModule.Open(testFacadeLibPath.c_str())),("
                              "QON_SUCCEEDED(_result)) failed: result = 0x80010112")));
  host.tracer->Clear();
  loader.Uninitialize();
  EXPECT_THAT(host.tracer->Text(), IsEmpty());
}

}  // namespace
}  // namespace bl
