#include "test_facade_loader.h"

#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "qon/exception.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

std::vector<std::string> g_calls;
void Initialize(LogicFactory* factory, tessel::IRoot*) {
  g_calls.push_back(factory ? "Initialize" : "Initialize without the factory");
}
void Uninitialize() { g_calls.push_back("Uninitialize"); }

class TestFacadeLoaderTest : public testing::Test {
 protected:
  TestFacadeLoaderTest() { g_calls.clear(); }

  fake::Machine machine;
  fake::Host host;
  LogicFactory factory;
  TestFacadeLoader loader{u"Facade.dll", host.Locator(), nullptr};
  std::map<std::string, void*>& library = machine->libraries[u"Facade.dll"];
};

TEST_F(TestFacadeLoaderTest, GoesOnWithoutTheLibrary) {
  machine->libraries.clear();
  loader.Initialize(factory, nullptr);
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 bl\tTestFacadeLoader\tinclude\\wud_platform/bl/test_facade_loader:"
                        "36(m_testFacadeModule.Open(testFacadeLibPath.c_str())),("
                        "QON_SUCCEEDED(_result)) failed: result = 0x80010112"));
  host.tracer->Clear();
  loader.Uninitialize();
  EXPECT_THAT(host.tracer->Text(), IsEmpty());
}

TEST_F(TestFacadeLoaderTest, CallsTheLibraryAtBothEnds) {
  library = {{"Initialize", reinterpret_cast<void*>(&Initialize)},
             {"Uninitialize", reinterpret_cast<void*>(&Uninitialize)}};
  loader.Initialize(factory, nullptr);
  loader.Uninitialize();
  EXPECT_THAT(g_calls, ElementsAre("Initialize", "Uninitialize"));
}

TEST_F(TestFacadeLoaderTest, RefusesALibraryWithoutItsEntry) {
  EXPECT_THROW(loader.Initialize(factory, nullptr), qon::CheckResultFailedException);
  loader.Uninitialize();
  EXPECT_THAT(host.tracer->Text(), HasSubstr("test_facade_loader(58)"));
}

}  // namespace
}  // namespace bl
