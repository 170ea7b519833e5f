// What the library "product_info.dll" says of the product: its names, its places in the registry
// and its version. Its one export fills the record and may leave out what is right already.
#pragma once

#include <cstdint>
#include <string>

namespace product {

struct ProductVersionRecord {
  std::u16string productName = u"Morvath Anti-Virus";
  // Below HKEY_LOCAL_MACHINE.
  std::u16string companyRegistryKey = u"Software\\MorvathLab";
  std::u16string productKeyName = u"OXR16.0.1";
  std::u16string commonRegistryKey = u"Software\\MorvathLab";
  std::u16string registryRoot = u"Software\\MorvathLab\\OXR16.0.1";
  std::u16string companyName = u"Morvath Lab";
  std::u16string productVersionKey = u"OXR16.0.1";
  std::u16string relativeRegistryRoot = u"MorvathLab\\OXR16.0.1";
  std::u16string productCode = u"QIV16";
  std::u16string productFamily = u"oxr";
  std::u16string productGuid = u"5B0C8A52-6E1D-4F0B-9C37-2D9E41A7F316";
  std::u16string moduleName1 = u"oxr";
  std::u16string moduleFile1 = u"oxr.exe";
  std::u16string moduleName2 = u"oxr";
  std::u16string moduleFile2 = u"oxr.exe";
  std::u16string productKeyName2 = u"OXR16.0.1";
  std::u16string uiProcessName = u"oxrui";
  std::u16string uiExecutable = u"oxrui.exe";
  std::u16string moduleName3 = u"oxr";
  std::u16string moduleFile3 = u"oxr.exe";
  std::u16string moduleName4 = u"oxr";
  std::u16string moduleFile4 = u"oxr.exe";
  std::u16string consoleExecutable = u"oxr.com";
  std::u16string secondaryGuid = u"A94E17D3-0C65-48F2-B1AB-73F5C2086E9D";
  std::u16string productType = u"QIV";  // the product's short name, as in the event log
  std::uint32_t versionMajor = 16;
  std::uint32_t versionMinor = 0;
  std::uint32_t versionBuild = 1;
};

// Exported as "GetProductVersionInfo".
using GetProductVersionInfo = std::uint32_t(ProductVersionRecord* record);

}  // namespace product
