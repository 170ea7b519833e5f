#include "common/file_resources_helpers.h"

#include <gtest/gtest.h>

#include "platform/testing/machine.h"
#include "qon/exception.h"

namespace bl {
namespace {

TEST(ModuleResources, AreCopiedOrMissedWithTheReason) {
  fake::Machine machine;
  machine->resources[{"SCHEMA", "XML"}] = {1, 2, 3};
  machine->resources[{"EMPTY", "XML"}] = {};
  const windows::ModuleHandle module = windows::GetModuleHandle(u"");
  EXPECT_EQ(LoadModuleResource(module, "SCHEMA", "XML"), (std::vector<std::uint8_t>{1, 2, 3}));

  const auto failure = [](windows::ModuleHandle from, const char* name) {
    try {
      LoadModuleResource(from, name, "XML");
    } catch (const qon::CheckFailedException& error) {
      return error.Message() + qon::FromUtf8(std::to_string(error.Line()));
    }
    return std::u16string();
  };
  EXPECT_EQ(failure(nullptr, "SCHEMA"), u"Invalid module handle28");
  EXPECT_EQ(failure(module, "OTHER"), u"Can't find resources31");
  EXPECT_EQ(failure(module, "EMPTY"), u"Can't define resource size34");
}

}  // namespace
}  // namespace bl
