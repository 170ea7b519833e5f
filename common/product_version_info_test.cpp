#include "common/product_version_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/path.h"
#include "qon/utf.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

std::uint32_t FillSome(product::ProductVersionRecord* record) {
  record->registryRoot = u"Software\\Other";
  record->versionMajor = 17;
  return 1;  // nobody looks at it
}

std::uint32_t GetDllDirectory(std::uint32_t, char16_t* buffer) {
  constexpr std::u16string_view folder = u"C:\\Libraries";
  folder.copy(buffer, folder.size());
  return folder.size();
}

class ProductVersion : public ::testing::Test {
 protected:
  void Install(void* function) {
    machine->libraries[u"product_info.dll"] = {{"GetProductVersionInfo", function}};
  }

  fake::DriveRoot drives;
  fake::Machine machine;
};

TEST_F(ProductVersion, ComesFromTheLibraryAndWhereThatIsSilentFromTheDefaults) {
  Install(reinterpret_cast<void*>(&FillSome));
  const ProductVersionInfo info = LoadProductVersionInfo();
  EXPECT_TRUE(info.loaded);
  EXPECT_EQ(info.GetEnvironmentKeyPath(), u"Software\\Other\\environment");
  EXPECT_EQ(info.record.versionMajor, 17u);
  EXPECT_EQ(info.record.uiExecutable, u"oxrui.exe");
  EXPECT_EQ(info.record.productGuid.size(), 36u);
}

TEST_F(ProductVersion, KeepsItsDefaultsWithoutTheLibraryOrItsExport) {
  const ProductVersionInfo missing = LoadProductVersionInfo();
  EXPECT_FALSE(missing.loaded);
  EXPECT_EQ(missing.GetRegistryRoot(), u"Software\\MorvathLab\\OXR16.0.1");
  machine->libraries[u"product_info.dll"] = {};
  EXPECT_FALSE(LoadProductVersionInfo().loaded);
}

TEST_F(ProductVersion, KeepsTheLibraryOnlyWhenAskedTo) {
  Install(reinterpret_cast<void*>(&FillSome));
  {
    const ProductVersionInfo info = LoadProductVersionInfo(u"C:\\x\\product_info.dll", false);
    EXPECT_THAT(machine.calls->Take(), ElementsAre("LoadLibrary C:\\x\\product_info.dll"));
  }
  EXPECT_THAT(machine.calls->Take(), ElementsAre("FreeLibrary C:\\x\\product_info.dll"));
  LoadProductVersionInfo(u"C:\\x\\product_info.dll");
  EXPECT_THAT(machine.calls->Take(), ElementsAre("LoadLibrary C:\\x\\product_info.dll",
                                                 "FreeLibrary C:\\x\\product_info.dll"));
}

TEST_F(ProductVersion, IsLookedForBesideTheModuleFirst) {
  const std::u16string folder = u"C:\\Program Files\\Morvath Lab\\OXR16.0.1";
  const auto searched = [this](const std::u16string& library) {
    machine.calls->Take();
    LoadProductVersionInfo(library);
    return machine.calls->Take().back();
  };
  machine->libraries[u"kernel32.dll"]["GetDllDirectoryW"] =
      reinterpret_cast<void*>(&GetDllDirectory);
  EXPECT_EQ(searched(u"product_info.dll"), "LoadLibrary product_info.dll");
  // Each place comes before those above it.
  for (const std::u16string& place :
       {std::u16string(u"C:\\Libraries"), std::u16string(u"C:\\Work"), folder}) {
    drives.Write(place + u"\\product_info.dll", "");
    if (place == u"C:\\Work") windows::SetCurrentDirectory(place);
    EXPECT_EQ(searched(u"product_info.dll"),
              "LoadLibrary " + qon::ToUtf8(place) + "\\product_info.dll");
  }
  EXPECT_EQ(searched(u"Product_info.dll"), "LoadLibrary Product_info.dll");
}

}  // namespace
}  // namespace bl
