#include "common/threat_info.h"

#include "wud_platform/bl/interfaces/property_bag.h"

namespace bl {

std::uint32_t ToRecordObjectType(std::uint32_t objectType) {
  switch (objectType) {
    case 0x2001:
    case 0x2002:
    case 0x5001:
    case 0x5002:
    case 0x5004:
    case 0x6002:
    case 0x6003:
    case 0x10001:
    case 0x10002:
    case 0x10006:
      return objectType;
    default:
      return 0;
  }
}

std::uint32_t DetectStatusToObjectStatus(std::uint32_t detectStatus) {
  constexpr std::uint8_t kObjectStatus[] = {0, 2, 4, 4, 4, 0, 2, 1};
  return detectStatus < std::size(kObjectStatus) ? kObjectStatus[detectStatus] : 0;
}

qon::result_t GetThreatProperty(qon::IObject& source, std::uint32_t id, qon::variant_t& value) {
  qon::objptr_t<IPropertyBag> properties;
  const qon::result_t result = source.QueryInterface(IPropertyBag::iid, properties.RefVoid());
  return qon::QON_SUCCEEDED(result) ? properties->Get(id, value) : result;
}

}  // namespace bl
