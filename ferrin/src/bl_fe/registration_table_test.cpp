#include "registration_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/exports.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAreArray;

TEST(RegistrationTable, NamesEachComponentOnce) {
  std::multiset<qon::ClassId> made, named;
  for (auto* constructor = LogicConstructor::First(); constructor;
       constructor = constructor->Next()) {
    made.insert(constructor->clsid);
  }
  for (const LogicRow& row : LogicRows()) named.insert(row.clsid);
  EXPECT_EQ(made, named);
  EXPECT_EQ(std::set(named.begin(), named.end()).size(), named.size());
}

TEST(RegistrationTable, CreatesAllComponentsAndFindsTheNewestOfAnInterface) {
  TestCore core(&RegisterLogicTable);
  // Services are made by the host, through the module's export.
  core.SetModule(&qonGetObjectFactory);
  LogicFactory& factory = *core.Core()->GetLogicFactory();
  EXPECT_THROW(RegisterLogicTable(factory), std::runtime_error);
  for (const LogicRow& row : LogicRows()) {
    EXPECT_TRUE(factory.GetOrCreateInstance(row.clsid)) << row.name;
  }
  // Two classes name each of these; the answer is the class registered last, logics before
  // services.
  EXPECT_EQ(factory.GetInterface(0xFD330CCE), factory.FindInstance(0x93F2F96B));
  EXPECT_EQ(factory.GetInterface(0x0428BEA6), factory.FindInstance(0xAB2D6279));
  EXPECT_EQ(factory.GetInterface(0xE8305A5D), factory.FindInstance(0xAE3DD5CF));
}

}  // namespace
}  // namespace bl
