#include "platform/windows/registry.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/record_log.h"
#include "platform/windows/text_case.h"

namespace windows {
namespace {

constexpr std::size_t kLongestName = 255, kDeepestKey = 512;
constexpr std::uint64_t kSmallestLog = 1 << 16;
constexpr std::u16string_view kMachine = u"HKEY_LOCAL_MACHINE";

struct Key {
  std::map<std::u16string, Key, LessNoCase> keys;
  std::map<std::u16string, RegistryValue, LessNoCase> values;
  AccessList access;
};

// A change as it stands in the log: its kind, the key's path, and what the kind needs.
enum class Change : std::uint32_t {
  kCreateKey = 1,
  kDeleteTree = 2,
  kSetValue = 3,
  kDeleteValue = 4,
  kSetAccess = 5,
};

RecordWriter Begin(Change change, std::u16string_view path) {
  return RecordWriter().Number(static_cast<std::uint32_t>(change)).Text(path);
}

std::string ValueChange(std::u16string_view path, std::u16string_view name,
                        const RegistryValue& value) {
  return Begin(Change::kSetValue, path).Text(name).Number(value.type).Data(value.data);
}

std::string AccessChange(std::u16string_view path, const AccessList& list) {
  RecordWriter change = Begin(Change::kSetAccess, path);
  for (const AccessEntry& entry : list) {
    change.Data(entry.user).Number(entry.mask).Number(entry.flags);
  }
  return change;
}

std::vector<std::u16string_view> NamesOf(std::u16string_view path) {
  std::vector<std::u16string_view> names;
  while (!path.empty()) {
    const std::size_t end = std::min(path.find(u'\\'), path.size());
    if (end > 0) names.push_back(path.substr(0, end));
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return names;
}

bool IsValidPath(const std::vector<std::u16string_view>& names) {
  return names.size() <= kDeepestKey && std::all_of(names.begin(), names.end(), [](auto name) {
           return name.size() <= kLongestName;
         });
}

class Store {
 public:
  // Takes in every change that anybody has made so far.
  std::uint32_t Update() {
    RecordLog::Follow(m_log, "registry");
    return Read() ? ERROR_SUCCESS : GetLastError();
  }

  // Makes the change that `describe` gives; nobody else makes one in between. When it gives none,
  // it leaves the reason. The log comes first: what it holds is what the registry is.
  std::uint32_t Write(const std::function<std::string()>& describe) {
    if (RecordLog::Follow(m_log, "registry").Size() > m_longestLog) Compact();
    const bool written = m_log->Append([&] { return Read() ? describe() : std::string(); });
    return written ? ERROR_SUCCESS : GetLastError();
  }

  // The roots are there without anybody making them.
  const Key* Find(std::u16string_view path) {
    static const Key nothing;
    const Key* key = Find(m_root, NamesOf(path));
    return key || path.find(u'\\') != path.npos ? key : &nothing;
  }

  void Forget() {
    if (m_log && m_log->IsInMemory()) m_log.reset();
  }

  std::recursive_mutex lock;

 private:
  bool Read() {
    return m_log->Read([this](std::string_view record) { Apply(record); }, [this] { m_root = {}; });
  }

  static Key* Find(Key& root, const std::vector<std::u16string_view>& names) {
    Key* key = &root;
    for (const std::u16string_view name : names) {
      const auto found = key->keys.find(name);
      if (found == key->keys.end()) return nullptr;
      key = &found->second;
    }
    return key;
  }

  void Apply(std::string_view record) {
    RecordReader reader(record);
    const auto change = static_cast<Change>(reader.Number());
    const std::u16string path = reader.Text();
    std::vector<std::u16string_view> names = NamesOf(path);
    if (reader.Failed() || names.empty() || !IsValidPath(names)) return;
    if (change == Change::kDeleteTree) {
      const std::u16string name(names.back());
      names.pop_back();
      if (Key* parent = Find(m_root, names)) parent->keys.erase(name);
      return;
    }
    // The record that made the key may be damaged; what was stored in it still counts.
    Key* key = &m_root;
    for (const std::u16string_view name : names) key = &key->keys[std::u16string(name)];
    if (change != Change::kCreateKey) Apply(change, reader, *key);
  }

  static void Apply(Change change, RecordReader& reader, Key& key) {
    if (change == Change::kSetAccess) {
      AccessList access;
      while (!reader.AtEnd()) {
        Sid user = reader.Data();
        const std::uint32_t mask = reader.Number();
        access.push_back({std::move(user), mask, static_cast<std::uint8_t>(reader.Number())});
      }
      if (!reader.Failed()) key.access = std::move(access);
      return;
    }
    const std::u16string name = reader.Text();
    RegistryValue value;
    if (change == Change::kSetValue) value = {reader.Number(), reader.Data()};
    if (reader.Failed()) return;
    if (change == Change::kSetValue) key.values[name] = std::move(value);
    if (change == Change::kDeleteValue) key.values.erase(name);
  }

  // Writes the registry as it is, without the way there.
  void Compact() {
    std::uint64_t size = 0;
    const bool written = m_log->Rewrite([&] {
      std::vector<std::string> records;
      if (Read()) AddRecords(m_root, u"", records);
      for (const std::string& record : records) size += record.size();
      return records;
    });
    // When the disk refuses, the long log stays and serves on.
    m_longestLog = std::max(kSmallestLog, written ? size * 4 : m_log->Size() * 2);
  }

  static void AddRecords(const Key& key, const std::u16string& path,
                         std::vector<std::string>& records) {
    if (!path.empty()) records.push_back(Begin(Change::kCreateKey, path));
    if (!key.access.empty()) records.push_back(AccessChange(path, key.access));
    for (const auto& [name, value] : key.values) records.push_back(ValueChange(path, name, value));
    for (const auto& [name, child] : key.keys) AddRecords(child, path + u"\\" + name, records);
  }

  std::unique_ptr<RecordLog> m_log;
  Key m_root;
  std::uint64_t m_longestLog = kSmallestLog;
};

Store& TheStore() {
  static auto* store = new Store;
  return *store;
}

std::u16string PathOf(RootKey root) {
  switch (root) {
    case HKEY_CLASSES_ROOT:
      return u"HKEY_LOCAL_MACHINE\\Software\\Classes";
    case HKEY_CURRENT_USER: {
      const Sid user = LockedMachine()->processes.at(0).user;
      return u"HKEY_USERS\\" + ConvertSidToStringSid(user);
    }
    case HKEY_USERS:
      return u"HKEY_USERS";
    default:
      return std::u16string(kMachine);
  }
}

// The path of a key in the view that `access` asks for.
std::u16string Resolve(const std::u16string& parent, std::u16string_view subKey,
                       std::uint32_t access) {
  std::u16string path = parent;
  const std::vector<std::u16string_view> names = NamesOf(subKey);
  for (std::size_t i = 0; i < names.size(); ++i) {
    path.append(u"\\").append(names[i]);
    const bool hasViews = i == 0 && parent == kMachine && EqualNoCase(names[0], u"Software");
    if (!hasViews || access & KEY_WOW64_64KEY || !Is64BitMachine()) continue;
    if (names.size() < 2 || !EqualNoCase(names[1], u"WOW6432Node")) path += u"\\WOW6432Node";
  }
  return path;
}

std::uint32_t CheckAccess(const std::u16string& path, std::uint32_t access, std::uint32_t needed) {
  if (path.empty()) return ERROR_INVALID_HANDLE;
  return access & needed ? ERROR_SUCCESS : ERROR_ACCESS_DENIED;
}

// Runs `use` on the key at a path when the way it was opened allows that.
template <class Use>
std::uint32_t UseKey(const std::u16string& path, std::uint32_t access, std::uint32_t needed,
                     Use use) {
  if (const std::uint32_t error = CheckAccess(path, access, needed)) return error;
  Store& store = TheStore();
  std::scoped_lock lock(store.lock);
  if (const std::uint32_t error = store.Update()) return error;
  const Key* key = store.Find(path);
  return key ? use(*key) : ERROR_KEY_DELETED;
}

// The same for the change that `describe` gives for the key.
template <class Describe>
std::uint32_t ChangeKey(const std::u16string& path, std::uint32_t access, std::uint32_t needed,
                        Describe describe) {
  if (const std::uint32_t error = CheckAccess(path, access, needed)) return error;
  Store& store = TheStore();
  std::scoped_lock lock(store.lock);
  return store.Write([&]() -> std::string {
    const Key* key = store.Find(path);
    return key ? describe(*key) : Fail(ERROR_KEY_DELETED, std::string());
  });
}

template <class Map>
std::vector<std::u16string> NamesIn(const Map& map) {
  std::vector<std::u16string> names;
  for (const auto& [name, content] : map) names.push_back(name);
  return names;
}

}  // namespace

void ForgetRegistry() {
  Store& store = TheStore();
  std::scoped_lock lock(store.lock);
  store.Forget();
}

RegistryValue RegistryValue::Text(std::u16string_view text, RegistryType type) {
  RegistryValue value{type, std::vector<std::uint8_t>(text.size() * 2 + 2)};
  std::memcpy(value.data.data(), text.data(), text.size() * 2);
  return value;
}

std::u16string RegistryValue::AsText() const {
  std::u16string text(data.size() / 2, u'\0');
  if (!text.empty()) std::memcpy(text.data(), data.data(), 2 * text.size());
  text.resize(std::min(text.find(u'\0'), text.size()));
  return text;
}

RegistryValue RegistryValue::Dword(std::uint32_t number) {
  RegistryValue value{REG_DWORD, std::vector<std::uint8_t>(sizeof(number))};
  std::memcpy(value.data.data(), &number, sizeof(number));
  return value;
}

RegistryKey::RegistryKey(RootKey root) : m_path(PathOf(root)), m_access(KEY_ALL_ACCESS) {}

RegistryKey RegOpenCurrentUser() {
  RegistryKey key(HKEY_USERS);
  key.m_path += u"\\" + ConvertSidToStringSid(GetThreadUser());
  return key;
}

std::uint32_t RegistryKey::Open(const RegistryKey& parent, std::u16string_view subKey,
                                std::uint32_t access) {
  if (!parent.IsOpen()) return ERROR_INVALID_HANDLE;
  std::u16string path = Resolve(parent.m_path, subKey, access);
  if (const std::uint32_t error = FindRefusal(LockedMachine()->registryErrors, path)) return error;
  Store& store = TheStore();
  std::scoped_lock lock(store.lock);
  if (const std::uint32_t error = store.Update()) return error;
  if (!store.Find(path)) return ERROR_FILE_NOT_FOUND;
  m_path = std::move(path);
  m_access = access;
  return ERROR_SUCCESS;
}

std::uint32_t RegistryKey::Create(const RegistryKey& parent, std::u16string_view subKey,
                                  std::uint32_t access) {
  const std::uint32_t opened = Open(parent, subKey, access);
  if (opened != ERROR_FILE_NOT_FOUND) return opened;
  std::u16string path = Resolve(parent.m_path, subKey, access);
  if (!IsValidPath(NamesOf(path))) return ERROR_INVALID_PARAMETER;
  RecordCall("RegCreateKey", path);
  Store& store = TheStore();
  std::scoped_lock lock(store.lock);
  const auto change = [&] { return Begin(Change::kCreateKey, path); };
  if (const std::uint32_t error = store.Write(change)) return error;
  m_path = std::move(path);
  m_access = access;
  return ERROR_SUCCESS;
}

std::uint32_t RegistryKey::GetValue(std::u16string_view name, RegistryValue& value) const {
  return UseKey(m_path, m_access, KEY_QUERY_VALUE, [&](const Key& key) {
    const auto found = key.values.find(name);
    if (found == key.values.end()) return ERROR_FILE_NOT_FOUND;
    value = found->second;
    return ERROR_SUCCESS;
  });
}

std::uint32_t RegistryKey::SetValue(std::u16string_view name, const RegistryValue& value) {
  RecordCall("RegSetValue", m_path + u"\\" + std::u16string(name));
  return ChangeKey(m_path, m_access, KEY_SET_VALUE,
                   [&](const Key&) { return ValueChange(m_path, name, value); });
}

std::uint32_t RegistryKey::DeleteValue(std::u16string_view name) {
  RecordCall("RegDeleteValue", m_path + u"\\" + std::u16string(name));
  return ChangeKey(m_path, m_access, KEY_SET_VALUE, [&](const Key& key) -> std::string {
    if (!key.values.contains(name)) return Fail(ERROR_FILE_NOT_FOUND, std::string());
    return Begin(Change::kDeleteValue, m_path).Text(name);
  });
}

std::uint32_t RegistryKey::DeleteTree(std::u16string_view subKey) {
  const std::u16string path = Resolve(m_path, subKey, m_access);
  RecordCall("RegDeleteTree", path);
  return ChangeKey(m_path, m_access, KEY_CREATE_SUB_KEY, [&](const Key&) -> std::string {
    if (path == m_path) return Fail(ERROR_INVALID_PARAMETER, std::string());
    if (!TheStore().Find(path)) return Fail(ERROR_FILE_NOT_FOUND, std::string());
    return Begin(Change::kDeleteTree, path);
  });
}

std::uint32_t RegistryKey::GetKeyNames(std::vector<std::u16string>& names) const {
  return UseKey(m_path, m_access, KEY_ENUMERATE_SUB_KEYS, [&](const Key& key) {
    names = NamesIn(key.keys);
    return ERROR_SUCCESS;
  });
}

std::uint32_t RegistryKey::GetValueNames(std::vector<std::u16string>& names) const {
  return UseKey(m_path, m_access, KEY_QUERY_VALUE, [&](const Key& key) {
    names = NamesIn(key.values);
    return ERROR_SUCCESS;
  });
}

std::uint32_t RegistryKey::GetAccessList(AccessList& list) const {
  return UseKey(m_path, m_access, READ_CONTROL, [&](const Key& key) {
    list = key.access;
    return ERROR_SUCCESS;
  });
}

std::uint32_t RegistryKey::SetAccessList(const AccessList& list) {
  RecordCall("RegSetAccessList", m_path);
  return ChangeKey(m_path, m_access, WRITE_DAC,
                   [&](const Key&) { return AccessChange(m_path, list); });
}

}  // namespace windows
