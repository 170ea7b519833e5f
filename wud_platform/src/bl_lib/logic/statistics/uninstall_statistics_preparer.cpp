/*
 * Collects the facts about the machine, the product and the bank into one record, then has a
 * packet made and saved for each possible outcome. The caller is expected to ask ShouldPrepare
 * first, as PreparePackets does not check it. Services that fail to give the machine or
 * application id are traced and the work goes on, while a required number that cannot be read
 * throws before anything is saved.
 */
#include "uninstall_statistics_preparer.h"

#include <cstdlib>
#include <stdexcept>
#include <utility>

#include "common/locale_tag.h"
#include "common/os_fields.h"
#include "common/product_parameters.h"
#include "common/serialize_to_string.h"
#include "qon/system.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl {
namespace {

std::string StripBraces(std::string text) {
  qon::RemoveBraces(text);
  return text;
}

// Reads a decimal number at the start of the text and ignores what follows it, so "12abc" gives
// 12. Text without a leading number, the empty one included, throws.
std::int32_t ReadNumber(const std::string& text) {
  char* end = nullptr;
  const long long number = std::strtoll(text.c_str(), &end, 10);
  if (end == text.c_str()) throw std::invalid_argument("invalid stoi argument");
  // strtoll clamps a number too long for it to its own limits, which lie outside this range as
  // well, so errno need not be looked at.
  if (!std::in_range<std::int32_t>(number)) {
    throw std::out_of_range("stoi argument out of range");
  }
  return static_cast<std::int32_t>(number);
}

void SetProviderRecord(const product::ProviderRecord& provided, UninstallEvent& event) {
  // Leaves the record's defaults in place. Of the other kinds, only kWithIdentifier sets recordId,
  // but all of them set the values and the partner's name.
  if (provided.kind == product::ProviderRecord::kNothing) return;
  if (provided.kind == product::ProviderRecord::kWithIdentifier) {
    event.recordId = StripBraces(qon::ToUtf8(provided.identifier));
  }
  event.recordValue1 = provided.value1;
  event.recordValue2 = provided.value2;
  event.recordValue3 = provided.value3;
  event.partnerName = qon::string_cast<std::u16string>(provided.text);
}

}  // namespace

UninstallStatisticsPreparer::UninstallStatisticsPreparer(
    qon::IServiceLocator* locator, qon::ITracer* tracer,
    qon::objptr_t<IMachineIdService> machineIds, qon::objptr_t<IEula> eula,
    qon::objptr_t<ICustomBuildInfo> customBuild)
    : m_locator(locator),
      m_tracer(tracer),
      m_machineIds(std::move(machineIds)),
      m_eula(std::move(eula)),
      m_customBuild(std::move(customBuild)) {}

bool UninstallStatisticsPreparer::ShouldPrepare() const {
  // The flag is tested first, so while this is disabled the agreement is neither queried nor
  // traced.
  return m_isEnabled && IsEulaAccepted(*m_eula, m_tracer);
}

void UninstallStatisticsPreparer::PreparePackets(const Subject& subject,
                                                 IUninstallPacketGenerator& generator,
                                                 const Save& save) const {
  constexpr struct {
    std::uint32_t category, code;  // the codes are those of Windows Installer
    const char *name, *title;
  } kOutcomes[] = {{0, 0, kPacketNames[0], "Success uninstall stat: "},
                   {9, 1603, kPacketNames[1], "Fail uninstall stat: "},
                   {1, 1602, kPacketNames[2], "Cancel uninstall stat: "}};
  // Filled once for all outcomes, so the packets differ only in category and code.
  UninstallEvent event = FillRecord(subject);
  for (const auto& outcome : kOutcomes) {
    event.errorCategory = outcome.category;
    event.errorCode = outcome.code;
    QON_TRACE(m_tracer, 700) << outcome.title << SerializeToJson(event);
    // Each packet is saved before the next is made: if the second fails, the first has already
    // been handed over.
    save(generator.Generate(event), outcome.name);
  }
}

UninstallEvent UninstallStatisticsPreparer::FillRecord(const Subject& subject) const {
  UninstallEvent event;
  event.machineId = GetMachineId();
  event.wodkId = ExpandNumber(u"%WodkID%");
  SplitLocaleTag(subject.localizationId, event.localization, event.localizationCustomization);
  // Has to follow the split, whose second result it replaces: for this type "en-US-bank" goes
  // whole into the customization, while localization keeps what the split gave it.
  if (ExpandProductParameter(m_locator, u"%ProductType%") == u"vop") {
    event.localizationCustomization = subject.localizationId;
  }
  SetProviderRecord(subject.providerRecord, event);
  event.applicationId = GetApplicationId();
  FillOsVersion(event);
  // ExpandNumber throws on an empty value, so an empty PcType is caught here and becomes 0. WodkID
  // has no such fallback and must hold a number.
  const bool hasPcType = !ExpandProductParameter(m_locator, u"%PcType%").empty();
  event.pcType = hasPcType ? ExpandNumber(u"%PcType%") : 0;
  event.bringAFriendId = StripBraces(subject.bringAFriendId);
  return event;
}

std::string UninstallStatisticsPreparer::GetMachineId() const {
  std::u16string id;
  const qon::result_t result = m_machineIds->GetMachineId(id);
  // An error does not stop the packets: the id goes on as the service left it, empty if it was not
  // touched.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Fill uninstall statistics: Get Machine Id error "
                             << qon::Hex(result);
  }
  return StripBraces(qon::ToUtf8(id));
}

std::uint32_t UninstallStatisticsPreparer::GetApplicationId() const {
  // The value that goes into the record if the service fails without setting an id.
  std::uint32_t id = 0;
  const qon::result_t result = m_customBuild->GetApplicationId(id);
  QON_TRACE(m_tracer, 700) << "App id: " << id << ", err: " << qon::Hex(result);
  return id;
}

void UninstallStatisticsPreparer::FillOsVersion(UninstallEvent& event) const {
  windows::OsVersion version;
  if (windows::GetVersionEx(version)) {
    event.osEdition = version.suiteMask;  // unless the host knows the edition
    event.osProductType = version.productType;
  }
  // Runs whether or not Windows gave its version, and last, so that what it fills in replaces the
  // values set above.
  FillOsFields(m_locator, event);
}

std::uint32_t UninstallStatisticsPreparer::ExpandNumber(const std::u16string& variable) const {
  const std::u16string value = ExpandProductParameter(m_locator, variable);
  // The number is read as signed, so the largest accepted is 2147483647, and "-1" becomes
  // 4294967295.
  return static_cast<std::uint32_t>(ReadNumber(qon::ToUtf8(value)));
}

}  // namespace bl
