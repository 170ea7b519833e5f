/*
 * Reads the details of a pupware detection out of a property bag and turns them into typed values
 * for reporting. The verdict object reached through m_ti fills the bag, and Begin creates a fresh
 * one per getter call, so getters share no cached data and can be called in any order. A getter
 * returns early when the bag can't be filled, then picks values by PropertyId, translates raw
 * numbers through a switch or table, and passes text through GetText. Required properties turn a
 * failed read into an error, while optional ones fall back to zero or empty text.
 */
#include "reporting/intake/pupware_detect_event.h"

#include "common/address_credentials.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "reporting/intake/readable_text.h"

namespace antimalware::pupware {
namespace {

constexpr const char* kSource = "include\\antimalware/pupware/pupware_detect";

// Keys into the bag. Zero is not used by any entry, which lets GetBrowserSettingsChangeInfo use it
// as its "no such property" mark.
enum PropertyId : std::uint32_t {
  kEventType = 0x2000600,
  kBrowserType = 0x2000601,
  kBrowserSettingsMask = 0x2000602,
  kOtherSettingsMask = 0x2000603,
  kSettingName = 0x6000604,
  kExtensionPath = 0x6000607,
  kConfigurationFile = 0x6000608,
  kOldStartPage = 0x6000609,
  kNewStartPage = 0x600060A,
  kOldSearchEngine = 0x600060B,
  kNewSearchEngine = 0x600060C,
  kNewToolbar = 0x600060D,
  kNewPlugin = 0x600060E,
  kNewExtension = 0x600060F,
  kOldDefaultBrowser = 0x6000610,
  kNewDefaultBrowser = 0x6000611,
  kEventTypeQualifier = 0x2000613,
  kUniqueProcessId = 0x4000615,
  kFlags = 0x2000616,
  kImagePath = 0x6000617,
};
enum EventFlags : std::uint32_t { kRepeated = 1, kTrackedByOtherProgram = 2 };

// Leaves out untouched on failure, so callers that ignore the result get whatever they initialised
// it to. T must be the type held in the variant: a value of another type gives eInvalidType rather
// than a conversion.
template <class T>
result_t Get(bl::IPropertyBag& properties, PropertyId id, T& out) {
  qon::variant_t value;
  const result_t result = properties.Get(id, value);
  if (result < 0) return result;
  const T* found = value.GetIf<T>();
  if (!found) return qon::eInvalidType;
  out = *found;
  return qon::sOk;
}

// Empty for what is missing. A browser's start page may be an address with a password.
std::u16string GetText(bl::IPropertyBag& properties, PropertyId id) {
  std::string text;
  // The result is dropped on purpose: a property that is absent or not a string leaves text empty.
  Get(properties, id, text);
  return bl::WithoutCredentials(bl::reporting::ReadableText(text));
}

// Switches the stream back to decimal after printing, so that numbers traced later in the same
// statement are not shown in hex.
struct HexNumber {
  std::uint64_t value;
  friend qon::TraceStream& operator<<(qon::TraceStream& stream, HexNumber number) {
    return stream << "0x" << std::hex << number.value << std::dec;
  }
};

PupwareBrowserTypeEnum ToBrowserType(std::uint32_t browser) {
  using enum PupwareBrowserTypeEnum;
  // The position in this array is the raw browser number, so the order must not change: 2 gives
  // FireFox and 5 gives GoogleChrome. Numbers past the end, from 8 up, become Undefined.
  constexpr PupwareBrowserTypeEnum kTypes[] = {
      Undefined,    InternetExplorer,        FireFox,      Opera, Safari,
      GoogleChrome, AppleApplicationSupport, YandexBrowser};
  return browser < std::size(kTypes) ? kTypes[browser] : Undefined;
}

}  // namespace

// Drops everything from the first '[' along with the one character before it, taken to be a
// separator. For "Name [abc]" the bracket is at 5, so substr(0, 4) gives "Name". Text with no
// bracket, or starting with one, comes back whole.
std::u16string CutSearchEngineValue(const std::u16string& value) {
  const std::size_t bracket = value.find(u'[');
  return bracket == value.npos || bracket == 0 ? value : value.substr(0, bracket - 1);
}

result_t PupwareDetectEvent::GetPupwarePropertyBag(bl::IPropertyBag& properties) const {
  qon::objptr_t<product::IPupwareVerdict> verdict;
  const result_t result = qon::TraceFailedResult(
      m_tracer.Get(), kSource, 539, "qon::GetInterface(m_ti, verdictInfo.Ref())",
      m_ti->QueryService(product::IPupwareVerdict::iid, 0, verdict.RefVoid()));
  if (result < 0) return result;
  // The query can succeed and still leave the pointer null, which is reported as eNotFound.
  return verdict ? verdict->GetProperties(&properties) : qon::eNotFound;
}

// Common start of the getters. The bag is assigned before it is filled, so properties is replaced
// even on failure and its contents count only when the result is not negative. The getter name and
// line serve tracing alone.
result_t PupwareDetectEvent::Begin(const char* getter, std::uint32_t line,
                                   Properties& properties) const {
  QON_TRACE(m_tracer, 700) << getter;
  properties = bl::CreatePropertyBag();
  return qon::TraceFailedResult(m_tracer.Get(), kSource, line, "GetPupwarePropertyBag(&pb)",
                                GetPupwarePropertyBag(*properties));
}

// The flag's meaning holds only when the flags can be read: otherwise the event counts as new, and
// as one to be tracked.
result_t PupwareDetectEvent::GetFlag(const char* getter, std::uint32_t line, std::uint32_t mask,
                                     const char* text, bool whenSet, bool& value) const {
  Properties properties;
  const result_t result = Begin(getter, line, properties);
  if (result < 0) return result;
  std::uint32_t flags = 0;
  const result_t read = Get(*properties, kFlags, flags);
  const bool isSet = read >= 0 && (flags & mask);
  // Equality lets one helper serve both polarities. With kTrackedByOtherProgram set, isSet is true
  // and whenSet is false, so shouldTrack becomes false; with kRepeated set, both are true and
  // repeated becomes true.
  value = isSet == whenSet;
  QON_TRACE(m_tracer, 700) << text << HexNumber{static_cast<std::uint32_t>(read)}
                           << ", value:" << HexNumber{value};
  return qon::sOk;
}

result_t PupwareDetectEvent::GetTrackingStatus(bool& shouldTrack) const {
  return GetFlag("GetTrackingStatus", 193, kTrackedByOtherProgram,
                 "Tracking status: prop get result ", /*whenSet=*/false, shouldTrack);
}

result_t PupwareDetectEvent::IsEventRepeated(bool& repeated) const {
  return GetFlag("IsEventRepeated", 247, kRepeated, "Is repeated: prop get result ",
                 /*whenSet=*/true, repeated);
}

// On failure, including an unlisted type number, kind keeps its earlier value.
result_t PupwareDetectEvent::GetEventType(EventKind& kind) const {
  Properties properties;
  result_t result = Begin("GetEventType", 209, properties);
  if (result < 0) return result;
  std::uint32_t type = 0;
  result = qon::TraceFailedResult(m_tracer.Get(), kSource, 212,
                                  "qon::get(&pb, avengine::PupsPropertyId::EventType, evType)",
                                  Get(*properties, kEventType, type));
  if (result < 0) return result;
  std::int32_t qualifier = 0;
  switch (type) {
    case 2:
      kind = EventKind::kAllowed;
      break;
    case 3:
      kind = EventKind::kAsked;
      break;
    case 4:
      // Only type 4 has a qualifier. If it can't be read it stays 0, and the event is reported as
      // kBlocked.
      Get(*properties, kEventTypeQualifier, qualifier);
      kind = qualifier != 0 ? EventKind::kNotUndone : EventKind::kBlocked;
      break;
    default:
      QON_TRACE(m_tracer, 300) << "Event type is not defined";
      return qon::eUnspecified;
  }
  QON_TRACE(m_tracer, 700) << "Event type: " << kind;
  return qon::sOk;
}

result_t PupwareDetectEvent::GetChangeType(PupwareSystemSettingsTypeEnum& type) const {
  using enum PupwareSystemSettingsTypeEnum;
  Properties properties;
  const result_t result = Begin("GetChangeType", 263, properties);
  if (result < 0) return result;
  std::uint32_t mask = 0;
  // Browser settings take priority: any non-zero mask decides the type, and the other mask is then
  // not looked at.
  if (Get(*properties, kBrowserSettingsMask, mask) >= 0 && mask != 0) {
    type = BrowserSettingsChange;
  } else {
    std::uint32_t other = 0;
    Get(*properties, kOtherSettingsMask, other);
    // The whole value is compared, not single bits, so a combination such as 3 ends in the default
    // branch, as does 0 from a failed read.
    switch (other) {
      case 1:
        type = ProxySettingsChange;
        break;
      case 2:
        type = DefaultBrowserChange;
        break;
      case 4:
        type = SystemSettingsChange;
        break;
      case 8:
        type = NetworkSettingsChange;
        break;
      default:
        QON_TRACE(m_tracer, 300) << "Change type is not defined";
        return qon::eUnspecified;
    }
  }
  QON_TRACE(m_tracer, 700) << "Change type: " << type;
  return qon::sOk;
}

result_t PupwareDetectEvent::GetApplicationInfo(PupwareApplicationInfo& application) const {
  Properties properties;
  const result_t result = Begin("GetApplicationInfo", 313, properties);
  if (result < 0) return result;
  // Resetting first keeps a missing process id from leaving the caller's old value in place.
  application = {};
  Get(*properties, kUniqueProcessId, application.uniqueProcessId);
  application.imagePath = GetText(*properties, kImagePath);
  QON_TRACE(m_tracer, 700) << "Event unique pid: " << application.uniqueProcessId
                           << ", process image path: " << application.imagePath;
  return qon::sOk;
}

result_t PupwareDetectEvent::GetBrowserSettingsChangeInfo(
    PupwareBrowserTypeEnum& browser, std::vector<BrowserSettingChange>& changes) const {
  using enum bl::reporting::PupwareBrowserSettingsTypeEnum;
  static constexpr PropertyId kNone{};
  // Maps each mask bit to the properties that describe it. A new kind of setting needs only a row
  // here; kNone marks a value that the kind doesn't have.
  static constexpr struct {
    std::uint32_t bit;
    bl::reporting::PupwareBrowserSettingsTypeEnum type;
    PropertyId oldValue, newValue, extensionPath;
  } kSettings[] = {{0x01, ConfigurationFile, kConfigurationFile, kNone, kNone},
                   {0x02, StartPage, kOldStartPage, kNewStartPage, kNone},
                   {0x04, SearchEngine, kOldSearchEngine, kNewSearchEngine, kNone},
                   {0x08, Toolbar, kNone, kNewToolbar, kExtensionPath},
                   {0x10, Plugin, kNone, kNewPlugin, kExtensionPath},
                   {0x20, Extension, kNone, kNewExtension, kExtensionPath}};

  Properties properties;
  result_t result = Begin("GetBrowserSettingsChangeInfo", 342, properties);
  if (result < 0) return result;
  std::uint32_t browserId = 0;
  result =
      qon::TraceFailedResult(m_tracer.Get(), kSource, 345,
                             "qon::get(&pb, avengine::PupsPropertyId::BrowserType, browserType)",
                             Get(*properties, kBrowserType, browserId));
  if (result < 0) return result;
  browser = ToBrowserType(browserId);
  QON_TRACE(m_tracer, 700) << "Browser type: " << browser;

  // Cleared only after the browser type was read, so earlier failures leave the caller's list
  // alone. A missing mask is still success, with the browser set and no changes.
  changes.clear();
  std::uint32_t mask = 0;
  if (Get(*properties, kBrowserSettingsMask, mask) < 0) {
    QON_TRACE(m_tracer, 300) << "avengine::PupsPropertyId::BrowserSettingsMask is not found";
    return qon::sOk;
  }
  QON_TRACE(m_tracer, 700) << "avengine::PupsPropertyId::BrowserSettingsMask = " << HexNumber{mask};
  const auto read = [&](PropertyId id) {
    return id == kNone ? std::u16string() : GetText(*properties, id);
  };
  // Results follow table order, and bits without a row are ignored. A mask of 0x12 gives
  // StartPage, then Plugin.
  for (const auto& setting : kSettings) {
    if (!(mask & setting.bit)) continue;
    const auto& change = changes.emplace_back(BrowserSettingChange{
        setting.type, read(setting.oldValue), read(setting.newValue), read(setting.extensionPath)});
    QON_TRACE(m_tracer, 700) << "BrowserSettingsChange: settingsType: " << change.settingsType
                             << ", oldValue: " << change.oldValue
                             << ", newValue: " << change.newValue
                             << ", installSource: " << change.extensionPath;
  }
  return qon::sOk;
}

// A missing name does not fail the call; it comes back as empty text.
result_t PupwareDetectEvent::GetDefaultBrowserChangeInfo(std::u16string& oldBrowser,
                                                         std::u16string& newBrowser) const {
  Properties properties;
  const result_t result = Begin("GetDefaultBrowserChangeInfo", 486, properties);
  if (result < 0) return result;
  oldBrowser = GetText(*properties, kOldDefaultBrowser);
  newBrowser = GetText(*properties, kNewDefaultBrowser);
  QON_TRACE(m_tracer, 700) << "Old browser: " << oldBrowser << ", new browser: " << newBrowser;
  return qon::sOk;
}

// Network and system changes keep their name in the same property, so the two callers differ only
// in what is traced. GetChangeType tells which kind it is.
result_t PupwareDetectEvent::GetSettingName(const char* getter, std::uint32_t line,
                                            std::u16string& name) const {
  Properties properties;
  const result_t result = Begin(getter, line, properties);
  if (result < 0) return result;
  name = GetText(*properties, kSettingName);
  QON_TRACE(m_tracer, 700) << "Settings name: " << name;
  return qon::sOk;
}

result_t PupwareDetectEvent::GetNetworkSettingsChangeInfo(std::u16string& settingName) const {
  return GetSettingName("GetNetworkSettingsChangeInfo", 507, settingName);
}

result_t PupwareDetectEvent::GetSystemSettingsChangeInfo(std::u16string& settingName) const {
  return GetSettingName("GetSystemSettingsChangeInfo", 524, settingName);
}

}  // namespace antimalware::pupware
