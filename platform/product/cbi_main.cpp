// The library "cbi.dll": the anti-virus edition and the larger one that its users may move to.
#include "platform/product/custom_build.h"

namespace {

product::ApplicationBlock Block(const char* name, std::uint32_t appId) {
  product::ApplicationBlock block;
  block.tag = "OXR";
  block.name = name;
  block.appId = appId;
  return block;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] bool GetAPIs(
    const std::u16string&, std::vector<product::CustomBuildRecord>& records,
    product::CustomBuildInfoVersion& version) {
  version = {16, 0, 1};
  records = {{"qiv", "", Block("Anti-Virus Beta", 2101), Block("Anti-Virus", 1101), {"wef"}},
             {"wef", "", Block("Security Beta", 2102), Block("Security", 1102), {"qiv"}}};
  return true;
}
