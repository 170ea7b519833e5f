// What the anti-malware engine tells of a potentially unwanted program (pupware): the browser or
// system setting that it has changed, and how.
#pragma once

#include <string>
#include <vector>

#include "platform/product/anti_malware.h"
#include "platform/qon/tracer.h"
#include "reporting/model/records/pupware.h"
#include "wud_platform/bl/interfaces/property_bag.h"

namespace antimalware::pupware {

using bl::reporting::BrowserSettingChange;
using bl::reporting::PupwareBrowserTypeEnum;
using bl::reporting::PupwareSystemSettingsTypeEnum;
using qon::result_t;

enum class EventKind : std::uint32_t { kAllowed = 0, kAsked = 1, kBlocked = 2, kNotUndone = 3 };

struct PupwareApplicationInfo {
  std::u16string imagePath;
  std::uint64_t uniqueProcessId = 0;  // 0 when it is unknown
};

// A search engine is told as its name, a blank and more in brackets, which are cut off.
std::u16string CutSearchEngineValue(const std::u16string& value);

class PupwareDetectEvent {
 public:
  PupwareDetectEvent(qon::ITracer* tracer, product::IThreatContext& context)
      : m_tracer(tracer), m_ti(&context) {}

  // Not if another program has reported the action already.
  result_t GetTrackingStatus(bool& shouldTrack) const;
  result_t GetEventType(EventKind& kind) const;
  result_t IsEventRepeated(bool& repeated) const;
  result_t GetChangeType(PupwareSystemSettingsTypeEnum& type) const;
  result_t GetApplicationInfo(PupwareApplicationInfo& application) const;
  result_t GetBrowserSettingsChangeInfo(PupwareBrowserTypeEnum& browser,
                                        std::vector<BrowserSettingChange>& changes) const;
  result_t GetDefaultBrowserChangeInfo(std::u16string& oldBrowser,
                                       std::u16string& newBrowser) const;
  result_t GetNetworkSettingsChangeInfo(std::u16string& settingName) const;
  result_t GetSystemSettingsChangeInfo(std::u16string& settingName) const;

 private:
  using Properties = qon::objptr_t<bl::IPropertyBag>;

  result_t GetPupwarePropertyBag(bl::IPropertyBag& properties) const;
  // The properties for a getter, which is traced by its name.
  result_t Begin(const char* getter, std::uint32_t line, Properties& properties) const;
  result_t GetFlag(const char* getter, std::uint32_t line, std::uint32_t mask, const char* text,
                   bool whenSet, bool& value) const;
  result_t GetSettingName(const char* getter, std::uint32_t line, std::u16string& name) const;

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<product::IThreatContext> m_ti;
};

}  // namespace antimalware::pupware
