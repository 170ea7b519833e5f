/*
 * Turns a settings file into a tree of keys in memory and carries out the reads, writes, copies
 * and moves of an upgrade on that tree. Loading comes first: it makes the registry, and the
 * version found in it decides the root key. A caller then selects a key, and the operations on
 * keys and values work on that one and fail without it. Walking through a list adds a second
 * state, the selected element, which FindValueKey takes into account and a new selection ends.
 * LoadConfiguration and LoadDefaults wrap the loading and turn its exceptions into codes.
 */
#include "upgrade/freg_context.h"

#include <charconv>

#include "common/system_owned.h"
#include "common/temp_file.h"
#include "platform/qon/thread_pool.h"
#include "platform/tessel/property.h"
#include "platform/tessel/structure.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/tessel_result.h"
#include "upgrade/copy_rules.h"
#include "upgrade/qon_settings_operations.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::RegistryKey;
using tessel::TesselRegistry;

constexpr const char* kSource = "upgrade\\core\\upg_freg_ctx";

// Codes of the older framework.
constexpr result_t eNoSuchKey = qon::Code(0x8000D002);
constexpr result_t eKeyExists = qon::Code(0x800000D1);

// The number that a text begins with. Versions before 11 had another layout, except for 9; one
// above 255 would pass for a smaller one.
result_t ParseVersion(const std::u16string& text, std::uint32_t& version) {
  const std::string digits(text.begin(), text.end());
  std::uint32_t number = 0;
  // Reading stops at the first character that is no digit, so "13.0.1.4190" gives 13. A text
  // without a leading digit is an error, and so is 4294967309, which does not fit in 32 bits.
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || number > 0xFF || (number != 9 && number < 11)) {
    return qon::eNotSupported;
  }
  version = number;
  return qon::sOk;
}

// Goes depth first and traces a key before those in it. The key that it is called with is not
// traced itself; its path is merely put before the names, as in [Product\profiles].
void TraceKeys(const RegistryKey& key, const std::u16string& path) {
  for (const auto& child : key.keys) {
    TraceFormatted(nullptr, 400, "UPGR\t[%S\\%S]", path.c_str(), child->name.c_str());
    if (!child->keys.empty()) TraceKeys(*child, path + u'\\' + child->name);
  }
}

// Profiles in a profile come before it.
void AddProfileNames(const RegistryKey& key, std::vector<std::u16string>& names) {
  // The search goes down through keys of whatever name, but a name is added only when its parent
  // is called exactly "profiles". Product\profiles\A\profiles\B gives B and then A. A profile that
  // lies in two places is listed twice.
  for (const auto& child : key.keys) {
    AddProfileNames(*child, names);
    if (key.name == u"profiles") names.push_back(child->name);
  }
}

// The last name is empty when there is only one.
std::pair<std::u16string, std::u16string> SplitPath(const std::u16string& path) {
  // Product\profiles\A becomes Product\profiles and A.
  const std::size_t split = path.rfind(u'\\');
  if (split == path.npos) return {path, {}};
  return {path.substr(0, split), path.substr(split + 1)};
}

}  // namespace

// The properties have to be set before Init. The caller's registry is replaced only after Init has
// succeeded, so a failure leaves it as it was.
result_t CreateTesselRegistry(std::unique_ptr<TesselRegistry>& registry,
                              const std::u16string& fileName, bool openMode, std::uint32_t word1,
                              bool word2) {
  tessel::IRoot* const root = g_root;
  auto object = root ? root->CreateObject(TesselRegistry::kClassId) : nullptr;
  if (!object) return qon::eUnexpected;
  result_t result = qon::sOk;
  // Without a name the property stays unset, which is how ReplaceFrom and AddChildFrom get a
  // registry that has no file.
  if (!fileName.empty()) result = tessel::SetText(*object, TesselRegistry::kFileName, fileName);
  if (result >= 0) result = tessel::SetValue(*object, 0x20601000, openMode);
  if (result >= 0 && word1 != 0) result = tessel::SetValue(*object, 0x20401003, word1);
  if (result >= 0 && word2) result = tessel::SetValue(*object, 0x20601004, word2);
  if (result >= 0) result = object->Init();
  if (result < 0) return result;
  // The cast holds because the object was created by the class id of TesselRegistry. Ownership
  // passes from one pointer to the other here.
  registry.reset(static_cast<TesselRegistry*>(object.release()));
  return qon::sOk;
}

result_t FregContext::LoadFromFile(const std::u16string& path) {
  // Below 0 the file could not be examined, 0 means that the settings must first be extracted from
  // it, and above 0 it is loaded as it is.
  const result_t isTesselFile = IsTesselSettingsFile(path);
  if (isTesselFile < 0) throw qon::ResultCodeException(kSource, 776, isTesselFile);
  // Declared outside the branch because the registry is made from its path further down.
  TempFile extracted;
  if (isTesselFile == 0) {
    const result_t result = ExtractTesselSettingsFile(path, extracted.Path());
    if (result < 0) throw qon::ResultCodeException(kSource, 782, result);
  }
  const result_t result =
      CreateTesselRegistry(m_registry, isTesselFile == 0 ? extracted.Path() : path);
  return result < 0 ? result : ReadVersion();
}

result_t FregContext::ReadVersion() {
  RegistryKey& top = m_registry->Top();
  // When both keys exist, the one in Protection decides: with 11 there and 16 in Product the
  // version is 11.
  const RegistryKey* settings = top.Open(u"Protection\\settings");
  if (!settings) settings = top.Open(u"Product\\settings");
  if (!settings) return eNoSuchKey;
  const SettingsValue* value = settings->GetValue(u"SettingsVersion");
  std::u16string text;
  if (!value || value->GetText(text) < 0) return qon::eNotSupported;
  const result_t result = ParseVersion(text, m_settingsVersion);
  if (result < 0) return result;
  // The root follows from the version and not from the key that held it. A 16 found in Protection
  // alone makes Product the root, and as that key is missing the load fails, with version and root
  // name already set. LoadConfiguration drops such a context.
  m_rootName = m_settingsVersion < 11 ? u"Protection" : u"Product";
  const KeyNode root = Root();
  if (!root) return eNoSuchKey;
  TraceKeys(*root, m_rootName);
  return qon::sOk;
}

// Null before a registry has been loaded and when the top has no key of the root name.
KeyNode FregContext::Root() const {
  return m_registry ? m_registry->Top().keys.Find(m_rootName) : nullptr;
}

result_t FregContext::GetSettingsVersion(std::uint8_t& version) {
  // Nothing is lost in the byte, since ParseVersion refuses numbers above 255. Before loading the
  // answer is 0.
  version = static_cast<std::uint8_t>(m_settingsVersion);
  return qon::sOk;
}

result_t FregContext::SelectPath(std::u16string_view path) {
  // The element's index counts within the key that was current, so it must not be applied to
  // another. The walk ends even when the new path is not found.
  m_isInElements = false;
  return TreeContext::SelectPath(path);
}

result_t FregContext::OpenRelative(std::u16string_view path) {
  m_isInElements = false;
  return TreeContext::OpenRelative(path);
}

// Which values an element has is asked of the key at its place in the list, but they are those of
// the key with its number.
result_t FregContext::FindValueKey(KeyNode& listed, KeyNode& key) const {
  // Outside a walk, and in a walk before SelectElement, both are the current key itself.
  key = listed = Current();
  if (!key) return qon::eNotFound;
  if (!m_isInElements || !m_element) return qon::sOk;
  // SelectElement has checked the index, but children may have been deleted since.
  if (*m_element >= key->keys.size()) return qon::eNotFound;
  listed = &key->keys[*m_element];
  // In a list that holds 0001, 0000 and 0002 in this order, element 0 is listed at 0001 while its
  // values come from 0000.
  key = key.Child(tessel::ElementName(*m_element));
  return key ? qon::sOk : eNoSuchKey;
}

result_t FregContext::GetValue(std::u16string_view name, SettingsValue& value) {
  KeyNode listed, key;
  const result_t result = FindValueKey(listed, key);
  if (result < 0) return result;
  // The listed key decides whether the value exists, the numbered one supplies it. If the first
  // has it and the second does not, the answer is eNoSuchKey and not eNotFound.
  if (!listed->GetValue(name)) return qon::eNotFound;
  const SettingsValue* found = key->GetValue(name);
  if (!found) return eNoSuchKey;
  if (found->data.empty() || found->type == SettingsValue::kNothing) return qon::eUnexpected;
  value = *found;
  return qon::sOk;
}

result_t FregContext::SetValue(std::u16string_view name, const SettingsValue& value) {
  KeyNode listed, key;
  const result_t result = FindValueKey(listed, key);
  if (result < 0) return result;
  SettingsValue written = value;
  // Numbers are stored at their full size: a single byte 7 becomes 7, 0, 0, 0, and surplus bytes
  // are cut off. Types outside these four are refused before anything is written.
  switch (value.type) {
    case SettingsValue::kNumber:
      written.data.resize(4);
      break;
    case SettingsValue::kNumber64:
      written.data.resize(8);
      break;
    case SettingsValue::kText:
    case SettingsValue::kBytes:
      break;
    default:
      return qon::eNoImplementation;
  }
  key->SetValue(name, std::move(written));
  return qon::sOk;
}

result_t FregContext::DeleteValue(std::u16string_view name) {
  // This and CopyValue take the current key itself, even when an element is selected.
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  return key->values.Take(name) ? qon::sOk : eNoSuchKey;
}

result_t FregContext::CopyValue(std::u16string_view name, std::u16string_view targetPath,
                                std::u16string_view targetName) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  const SettingsValue* found = key->GetValue(name);
  if (!found) return eNoSuchKey;
  if (found->data.empty()) return qon::eUnexpected;
  // The first name in the path must be the root's, in the same case, so that no second tree grows
  // beside it. The keys below it are created where they are missing.
  if (PathComponents(targetPath).Next() != m_rootName) return qon::eNotFound;
  const SettingsValue value = *found;  // the target may be the same key
  m_registry->Top().Create(targetPath).SetValue(targetName, value);
  return qon::sOk;
}

result_t FregContext::CopyCurrentTo(TesselRegistry& target) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  CopyKey(*key, target.Top());
  return qon::sOk;
}

result_t FregContext::ReplaceFrom(IUpgradeContext& source) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  std::unique_ptr<TesselRegistry> copy;
  result_t result = CreateTesselRegistry(copy);
  // The source fills a registry of its own first, so that a failure there leaves the current key
  // untouched.
  if (result >= 0) result = source.CopyCurrentTo(*copy);
  if (result < 0) return result;
  MoveKey(std::move(copy->Top()), *key);
  return qon::sOk;
}

result_t FregContext::AddChildFrom(IUpgradeContext& source, std::u16string_view name) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  std::unique_ptr<TesselRegistry> copy;
  result_t result = CreateTesselRegistry(copy, {}, false, 1);
  if (result >= 0) result = source.CopyCurrentTo(*copy);
  if (result < 0) return result;
  // The child is made only once the copy has succeeded, so a failure leaves no empty key behind. A
  // child that already has this name is used again.
  MoveKey(std::move(copy->Top()), key->keys.FindOrAdd(name));
  return qon::sOk;
}

result_t FregContext::CreateChild(std::u16string_view name) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  // FindOrAdd would quietly give back a key that exists, so this has to be asked before.
  if (key.Child(name)) return eKeyExists;
  key->keys.FindOrAdd(name);
  return qon::sOk;
}

result_t FregContext::DeleteChild(std::u16string_view name) {
  const KeyNode key = Current();
  return key && key->keys.Take(name) ? qon::sOk : qon::eNotFound;
}

result_t FregContext::ApplyRules(const std::vector<CopyRule>& rules) {
  if (rules.empty()) return qon::eInvalidArgument;
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  // The path of the first rule must be the bare name of the selected key, spelled alike, and the
  // rule must be for the whole key. The check for an empty list above makes rules[0] valid.
  if (rules[0].path != key.Name() || !rules[0].value.empty()) {
    TraceFormatted(nullptr, 300,
                   "UPGR\tFirst rule is not root (selected) node name, selected node: %S, rules "
                   "root node: %S",
                   key->name.c_str(), rules[0].path.c_str());
    return qon::eInvalidArgument;
  }
  // The map is complete before the first deletion, so rules that make its constructor throw change
  // nothing.
  RuleMap(rules).ApplyDeleteRules(*key);
  return qon::sOk;
}

// The destination of one profile may lie in another one that has to be moved first.
result_t FregContext::MoveProfiles(IUpgradeContext& layout) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  // Both paths are copied because MoveProfile selects other keys in both contexts. Neither
  // selection is restored at the end.
  const std::u16string ownRoot = CurrentPath();
  const std::u16string layoutRoot = layout.CurrentPath();
  std::vector<std::u16string> pending;
  AddProfileNames(*key, pending);
  result_t result = qon::sOk;
  // A profile that has to wait answers 3, which is no failure but keeps its name in the list. A
  // negative code stays in result and stops the remaining moves.
  const auto isMoved = [&](const std::u16string& name) {
    if (result >= 0) result = MoveProfile(name, layout, ownRoot, layoutRoot);
    return result == qon::sOk;
  };
  // Passes go on while they take names off the list, so the loop ends. Say A belongs in B, and B
  // still lies in C: the first pass leaves A, moves B and drops C, the second moves A.
  while (std::erase_if(pending, isMoved) != 0 && result >= 0) {
  }
  if (result < 0) return result;
  // What is left waits for a parent that did not appear. Profiles moved before that stay moved.
  if (pending.empty()) return qon::sOk;
  TraceFormatted(nullptr, 300, "UPGR\tFailed to move some profiles");
  return qon::eUnexpected;
}

// 3 when there is nothing yet to put the profile in.
result_t FregContext::MoveProfile(const std::u16string& name, IUpgradeContext& layout,
                                  const std::u16string& ownRoot, const std::u16string& layoutRoot) {
  const std::u16string searched = u"profiles\\" + name;
  // The search finds the profile at whatever depth it lies, in the layout and then in the own
  // tree. One that the layout lacks stays where it is.
  result_t result = layout.SelectPath(searched);
  if (result == qon::eNotFound) {
    TraceFormatted(nullptr, 500, "UPGR\tNo need to move %S: not found in template",
                   searched.c_str());
    return qon::sOk;
  }
  if (result >= 0) result = SelectPath(searched);
  if (result < 0) return result;
  const std::u16string source = CurrentPath();
  const std::u16string& place = layout.CurrentPath();
  // The profile may have been found outside the layout's root, where it has no counterpart here.
  // The check also keeps substr below within the path.
  if (!place.starts_with(layoutRoot)) {
    TraceFormatted(nullptr, 300, "UPGR\tCannot move %S. Template path: %S, err: %terr",
                   source.c_str(), place.c_str(), qon::eInvalidArgument);
    return qon::eInvalidArgument;
  }
  // With Product\profiles as both roots, a place of Product\profiles\B\profiles\A leaves
  // \B\profiles\A to be put after the own root.
  const std::u16string target = ownRoot + place.substr(layoutRoot.size());
  if (windows::EqualNoCase(source, target)) {
    TraceFormatted(nullptr, 500, "UPGR\tNo need to move %S. dst: %S", source.c_str(),
                   target.c_str());
    return qon::sOk;
  }
  const std::u16string parent = SplitPath(target).first;
  if (!Find(parent)) {
    TraceFormatted(nullptr, 300, "UPGR\tCannot move %S to %S: %S doesn't exist", source.c_str(),
                   target.c_str(), parent.c_str());
    return 3;
  }
  TraceFormatted(nullptr, 500, "UPGR\tMoving %S to %S", source.c_str(), target.c_str());
  return MoveBranch(source, target);
}

result_t FregContext::MoveBranch(const std::u16string& source, const std::u16string& target) {
  // Branches are not merged: a key already at the target ends the whole of MoveProfiles with this
  // code.
  if (Find(target)) return eKeyExists;
  const auto [sourceParent, sourceName] = SplitPath(source);
  const auto [targetParent, targetName] = SplitPath(target);
  const KeyNode from = Find(sourceParent);
  const KeyNode to = Find(targetParent);
  // A branch that went into itself would be lost.
  if (!from || !to || target.starts_with(source + u'\\')) return qon::eNotFound;
  // From here on the branch belongs to this pointer alone, so the checks that can fail for the
  // target come before it.
  std::unique_ptr<RegistryKey> branch = from->keys.Take(sourceName);
  if (!branch) return qon::eNotFound;
  // The name is spelled as in the layout, so HipsTask can become hipstask.
  branch->name = targetName;
  to->keys.Add(std::move(branch));
  // The old path of the branch is gone, while its former parent still exists.
  return SelectPath(sourceParent);
}

result_t FregContext::LoadStruct(qon::SerialId id, qon::anyptr_t& structure) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  qon::anyptr_t loaded = tessel::CreateStructure(id);
  if (!loaded) return qon::eUnexpected;
  tessel::ReadRecord(*key, loaded);
  // Set last, so that an unknown id leaves the caller's structure alone.
  structure = std::move(loaded);
  return qon::sOk;
}

result_t FregContext::StoreStruct(std::u16string_view name, const qon::RecordRef& structure) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  if (!structure) return qon::eInvalidArgument;
  // The old key goes first, or values that the new structure does not write would remain in it.
  key->keys.Take(name);
  tessel::WriteRecord(structure, key->keys.FindOrAdd(name));
  return qon::sOk;
}

result_t FregContext::LoadArray(qon::SerialId id, std::vector<qon::anyptr_t>& elements) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  if (m_isInElements) return qon::eNotSupported;
  elements.clear();
  // The children are read in the order of the list, whatever their names.
  for (const auto& child : key->keys) {
    qon::anyptr_t element = tessel::CreateStructure(id);
    if (!element) return qon::eUnexpected;
    tessel::ReadRecord(*child, element);
    elements.push_back(std::move(element));
  }
  return qon::sOk;
}

result_t FregContext::StoreArray(qon::SerialId id, const std::vector<qon::anyptr_t>& elements) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  if (m_isInElements) return qon::eNotSupported;
  if (!qon::FindType(id)) return qon::eInvalidType;
  // The list is built apart, so an element of the wrong type leaves the stored array as it was.
  RegistryKey list;
  for (const qon::anyptr_t& element : elements) {
    if (!qon::RecordRef(element).IsBasedOn(id)) return qon::eInvalidType;
    // The size before adding numbers the element: 0000, then 0001 and so on.
    tessel::WriteRecord(element, list.keys.FindOrAdd(tessel::ElementName(list.keys.size())));
  }
  MoveKey(std::move(list), *key);
  return qon::sOk;
}

result_t FregContext::BeginElements(std::uint32_t& count) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  // A walk ends when a path is selected or opened; until then it cannot be begun again.
  if (m_isInElements) return qon::eAlreadyDone;
  count = static_cast<std::uint32_t>(key->keys.size());
  m_isInElements = true;
  m_element.reset();
  return qon::sOk;
}

result_t FregContext::SelectElement(std::uint32_t index) {
  const KeyNode key = Current();
  if (!key) return qon::eNotFound;
  if (!m_isInElements) return qon::eNotMatched;
  if (index >= key->keys.size()) return qon::eInvalidIndex;
  m_element = index;
  return qon::sOk;
}

result_t FregContext::ListChildren(std::vector<std::u16string>& names) {
  // Cleared before the check, so without a selected key the caller gets an empty list besides the
  // code.
  names.clear();
  const KeyNode key = Current();
  if (!key) return qon::eNotImplemented;
  for (const auto& child : key->keys) names.push_back(child->name);
  return qon::sOk;
}

result_t FregContext::ListValueNames(std::vector<std::u16string>& names) {
  names.clear();
  const KeyNode key = Current();
  if (!key) return qon::eNotImplemented;
  for (const auto& value : key->values) names.push_back(value->name);
  return qon::sOk;
}

result_t FregContext::CollectProfileNames(std::set<std::u16string>& names) {
  std::vector<std::u16string> found;
  // Searches from the root, whatever is selected, and adds to the names already in the set, where
  // a profile found twice counts once.
  if (const KeyNode root = Root()) AddProfileNames(*root, found);
  names.insert(found.begin(), found.end());
  return qon::sOk;
}

result_t LoadConfiguration(const std::u16string& path, std::shared_ptr<FregContext>& settings) {
  auto loaded = std::make_shared<FregContext>();
  result_t result = qon::sOk;
  // LoadFromFile reports some failures by throwing and others by its result; callers of this
  // function get a code for both. Other exceptions pass through.
  try {
    result = loaded->LoadFromFile(path);
  } catch (const qon::ResultCodeException& error) {
    result = error.Result();
  }
  if (result < 0) {
    TraceFormatted(nullptr, 300, "UPGR\tLoadFromFile failed, file: %S, err: %terr", path.c_str(),
                   result);
    return result;
  }
  // Reached on success alone, so after a failure the caller keeps the settings it had.
  settings = std::move(loaded);
  return qon::sOk;
}

result_t LoadDefaults(const std::u16string& name, std::shared_ptr<FregContext>& settings) {
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(ts_qon::GetSL());
  std::u16string folder;
  const result_t result = environment ? environment->Expand(u"%Data%", folder) : qon::eNoInterface;
  if (result < 0) return ts_qon::QonResultToTesselError(result);
  const std::u16string path = qon::filesystem::Join(folder, name) + u".cfg";
  windows::File held;  // users may add files there
  // The file stays open in held until the function returns, and thus while LoadConfiguration opens
  // it again by its path.
  if (!OpenSystemOwned(path, held)) return qon::Win32ErrorToResult(windows::GetLastError());
  return LoadConfiguration(path, settings);
}

}  // namespace bl::upgrade
