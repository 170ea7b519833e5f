/*
 * Keeps the name of the current localization and the text sections opened for it, both under the
 * component's lock, and answers text requests from them. The name comes from the environment once
 * the objects are initialised. A message can later ask for another one, which is matched with the
 * product's list, written to the registry and only then taken over in memory. The change is queued
 * while m_changes is held and delivered to the listeners after its release.
 */
#include "bl_loc.h"

#include <algorithm>

#include "common/localized_texts.h"
#include "common/product_version_info.h"
#include "common/split_list.h"
#include "platform/tessel/messages.h"
#include "platform/windows/registry.h"
#include "qon/scoped_revert_impersonation.h"
#include "qon/sync.h"
#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\blloc_impl";

}  // namespace

const LogicConstructor kConstructor = Constructs<BlLoc>(0x9AC14AC4, Inside<IBlLoc>());

BlLoc::BlLoc(LogicEnvironment& environment) : Logic(environment, "loc") {
  Connect(Signals().OnObjectInitDone, &BlLoc::OnObjectInitDone);
  // The handler subscribes as a decider: its result is what the sender of the message gets back.
  SubscribeMessages(tessel::kLocalizationClass, MessageTarget::kMessageSource,
                    MakeTrackedHandler(&BlLoc::OnLocalizationMessage),
                    tessel::ReceiverKind::kDecider);
}

// A damaged name counts as none.
result_t BlLoc::OnObjectInitDone() {
  std::string localization;
  Guard([&] {
    localization = qon::string_cast<std::string>(ExpandEnvironmentString(u"%Localization%"));
  });
  std::scoped_lock lock(Lock());
  m_localization = localization;
  return qon::sOk;
}

result_t BlLoc::GetLocalization(std::string& name) {
  return Guard([&] { name = qon::CopyUnder(Lock(), m_localization); });
}

result_t BlLoc::GetString(const std::string& id, std::u16string& text) {
  return Guard([&] {
    // Both ids mean the same name, which has a fallback of its own and so does not come back
    // empty.
    if (id == "$ProductName" || id == "ProductNameDetailed") {
      text = GetProductName();
      return;
    }
    const auto wideId = qon::string_cast<std::u16string>(id);
    text = GetScriptString(wideId);
    // A text that is not found is replaced by its id, so "Other" gives "Other". Ids that begin
    // with "OHV" stay empty, which lets the caller see that there is no text.
    if (text.empty() && !id.starts_with("OHV")) text = wideId;
  });
}

std::u16string BlLoc::GetProductName() {
  std::u16string name;
  const result_t result = Guard([&] {
    // With the product type "qiv" the key is "ProductName_qiv_Full".
    const std::u16string key =
        u"ProductName_" + ExpandEnvironmentString(u"%ProductType%") + u"_Full";
    qon::CheckResult(GetSection(u"common")->GetString(key, name), kSource, 140);
  });
  if (qon::QON_SUCCEEDED(result)) return name;
  QON_TRACE(Tracer(), 300) << "ProductName unknown - set to QIV";
  return u"Morvath Anti-Virus";
}

std::u16string BlLoc::GetScriptString(const std::u16string& id) {
  // The order matters: an id that both sections have is taken from the first. A section that
  // cannot be opened counts like one without the id, because the Guard covers the opening too.
  for (const char16_t* section : {u"ohvkrnl", u"ohvscrpt"}) {
    std::u16string text;
    const result_t result = Guard([&] { return GetSection(section)->GetString(id, text); });
    if (qon::QON_SUCCEEDED(result)) return text;
  }
  return {};
}

// What was opened for a localization that has changed meanwhile is not kept.
qon::objptr_t<qon::ILocalizer> BlLoc::GetSection(const std::u16string& name) {
  std::string localization;
  {
    std::scoped_lock lock(Lock());
    const auto found = m_sections.find(name);
    if (found != m_sections.end()) return found->second;
    localization = m_localization;
  }
  // Opened without the lock, so two threads may open the same section at once. The map then keeps
  // the first one, and each caller goes on with its own.
  const auto section = OpenLocalizedTexts(GetServiceLocator(), name, localization);
  std::scoped_lock lock(Lock());
  if (localization == m_localization) m_sections.emplace(name, section);
  return section;
}

result_t BlLoc::OnLocalizationMessage(const tessel::Message& message) {
  // The buffer holds a pointer to the text, so two things can be wrong: another kind of buffer, or
  // a null pointer.
  std::u16string* const* requested = std::get_if<std::u16string*>(&message.buffer);
  const bool isText = qon::TraceFailedCheck(Tracer(), kSource, 210, "IsStringObject(context)",
                                            requested != nullptr && *requested != nullptr);
  if (!isText) return qon::eInvalidArgument;
  return Guard([&] { return ChangeLocalization(qon::string_cast<std::string>(**requested)); });
}

// What comes from outside never goes into paths and the registry: the product's own name does.
result_t BlLoc::ChangeLocalization(const std::string& requested) {
  // Taken before the component's lock and kept during the slow registry write, while readers of
  // the current name need to wait only for the short locks inside.
  std::unique_lock changes(m_changes);
  const std::string previous = qon::CopyUnder(Lock(), m_localization);
  const std::optional<std::string> name = FindLocalization(requested);
  if (!name) return qon::eUnexpected;
  // The success code tells the two cases apart: sOk means that nothing had to change, sFalse that
  // the localization is a new one.
  if (*name == previous) return qon::sOk;

  // The registry is written with the rights of the service and not with those of the user who sent
  // the message.
  const qon::ScopedRevertImpersonation asService(Tracer());
  QON_TRACE(Tracer(), 600) << "New service localization: " << *name;
  const result_t stored = StoreLocalization(*name);
  // Memory is changed after the registry, so a refused write leaves the old name and its sections
  // in use.
  if (!qon::QON_SUCCEEDED(stored)) return stored;
  {
    std::scoped_lock lock(Lock());
    m_localization = *name;
    // The cached sections hold texts of the old localization. They go under the same lock as the
    // name, so no reader gets the new name with old texts.
    m_sections.clear();
  }
  m_announcements.Add({previous, *name});
  // Released before the listeners are called: one that asks for another change would otherwise
  // wait for this mutex forever.
  changes.unlock();
  m_announcements.DeliverAll([this](const Change& change) {
    Signals().OnLocalizationChanged(change.previous, change.present);
  });
  return qon::sFalse;
}

// "en" stands for "en-US" and the other way round, whichever of them the product has.
std::optional<std::string> BlLoc::FindLocalization(const std::string& requested) {
  if (requested.empty()) return std::nullopt;  // begins every name
  // Empty entries of the list must not get through the split, since every request begins with an
  // empty name.
  const auto names =
      SplitList(qon::string_cast<std::string>(ExpandEnvironmentString(u"%LocalizationList%")), ';');
  // An exact match goes first, or "de" could end at a longer name that stands before it in the
  // list.
  if (std::find(names.begin(), names.end(), requested) != names.end()) return requested;
  // With "en-US" and "de" in the list, "en" gives "en-US" and "de/../../x" gives "de", while
  // "en-GB" matches neither. The list's own spelling is returned, not the requested one.
  const auto similar = std::find_if(names.begin(), names.end(), [&](const std::string& name) {
    return name.starts_with(requested) || requested.starts_with(name);
  });
  if (similar == names.end()) return std::nullopt;
  return *similar;
}

result_t BlLoc::StoreLocalization(const std::string& name) {
  const std::u16string path = LoadProductVersionInfo().GetEnvironmentKeyPath();
  windows::RegistryKey key;
  const result_t opened = qon::Win32ErrorToResult(
      key.Create(windows::HKEY_LOCAL_MACHINE, path, windows::KEY_SET_VALUE));
  if (!qon::QON_SUCCEEDED(opened)) {
    QON_TRACE(Tracer(), 300) << "Failed to open registry environment key, " << qon::Hex(opened);
    return opened;
  }
  const auto value = windows::RegistryValue::Text(qon::string_cast<std::u16string>(name));
  const result_t stored = qon::Win32ErrorToResult(key.SetValue(u"Localization", value));
  if (!qon::QON_SUCCEEDED(stored)) {
    QON_TRACE(Tracer(), 300) << "Failed to store new service localization value, "
                             << qon::Hex(stored);
  }
  return stored;
}

}  // namespace bl
