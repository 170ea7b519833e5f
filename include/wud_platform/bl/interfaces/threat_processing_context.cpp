#include "wud_platform/bl/interfaces/threat_processing_context.h"

namespace bl {
namespace {

// Known to the anti-malware component, too.
enum threat_processing_property_id : std::uint32_t {
  ProcessingModeId = 0,
  CancelActiveDisinfectionId = 1,
};

template <class T>
bool Read(IPropertyBag& bag, std::uint32_t id, T& out) {
  qon::variant_t value;
  if (!qon::QON_SUCCEEDED(bag.Get(id, value))) return false;
  const T* held = value.GetIf<T>();
  if (held) out = *held;
  return held != nullptr;
}

}  // namespace

qon::objptr_t<IPropertyBag> ThreatProcessingContext::ToPropertyBag() const {
  const auto bag = CreatePropertyBag();
  bag->Put(ProcessingModeId, ProcessingMode);
  bag->Put(CancelActiveDisinfectionId, CancelActiveDisinfection);
  return bag;
}

ThreatProcessingContext ThreatProcessingContext::FromPropertyBag(IPropertyBag* bag) {
  ThreatProcessingContext context;
  const bool isWhole = bag && Read(*bag, ProcessingModeId, context.ProcessingMode) &&
                       Read(*bag, CancelActiveDisinfectionId, context.CancelActiveDisinfection);
  return isWhole ? context : ThreatProcessingContext();
}

}  // namespace bl
