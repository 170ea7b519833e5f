/*
 * Answers both kinds of export with the result that the test has set, and logs each call. Nothing
 * is read from the storage or registry passed in.
 */
#include "platform/testing/settings_export.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<SettingsExporter, product::ITesselSettingsExporter,
                  product::IPersistentDataExporter>
    kService;
}  // namespace

SettingsExporter::SettingsExporter(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
SettingsExporter::~SettingsExporter() = default;

result_t SettingsExporter::Export(tessel::TesselRegistry&, qon::IStorage* services,
                                  product::IProductConfig** out) {
  m_calls->Add(services ? "ExportSettings with services" : "ExportSettings");
  // The copy adds a reference that Detach hands to the caller, while the exporter keeps its own. A
  // negative result leaves *out untouched.
  if (result >= 0) *out = qon::objptr_t<product::IProductConfig>(configuration).Detach();
  return result;
}

result_t SettingsExporter::Export(qon::IStorage*) {
  m_calls->Add("ExportPersistentData");
  return result;
}

}  // namespace fake
