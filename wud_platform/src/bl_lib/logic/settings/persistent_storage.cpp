#include "persistent_storage.h"

#include <mutex>
#include <optional>

#include "common/product_version_info.h"
#include "common/serialize_to_string.h"
#include "platform/qon/storage.h"
#include "qon/utf.h"
#include "qon/variant_trace.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<PersistentStorage>(0x0D7D3938, Inside<IPersistentStorage>());

struct PersistentStorage::Shared {
  std::recursive_mutex lock;
  qon::objptr_t<qon::IRegistryStorageFactory> storages;
  std::string path;
  qon::objptr_t<qon::IStorage> root;  // null as long as the key cannot be opened
  qon::objptr_t<qon::IBinarySerializer> serializer;
  std::function<void(std::function<result_t()> write)> writeLater;

  // A full disk may refuse to make the key. Who only reads finds that nothing is stored.
  result_t OpenRoot(bool create) {
    return root ? qon::sOk : storages->OpenStorage(path, root.Ref(), create);
  }
};

namespace {

constexpr const char* kSource = "logic\\persistent_storage";

using SharedPtr = std::shared_ptr<PersistentStorage::Shared>;

bool IsAbsent(result_t result) {
  return result == qon::eFileNotFound || result == qon::ePathNotFound;
}

// The number as one of the model's type; empty for a value of another kind.
std::optional<qon::variant_t> ConvertLike(const qon::variant_t& model, qon::variant_t value) {
  if (model.IsEmpty() || model.GetType() == value.GetType()) return value;
  return model.Visit([&value]<class T>(const T&) -> std::optional<qon::variant_t> {
    if constexpr (std::is_same_v<T, bool>) {
      std::uint8_t number = 0;
      if (value.ToNumber(number) && number <= 1) return number == 1;
    } else if constexpr (std::is_integral_v<T>) {
      T number{};
      if (value.ToNumber(number)) return number;
    } else if constexpr (std::is_same_v<T, qon::DateValue>) {
      qon::DateValue date;
      if (value.ToNumber(date.value)) return date;
    }
    return std::nullopt;
  });
}

// A trace is no reason to fail.
std::string ToText(const qon::anyptr_t& value) {
  try {
    return SerializeToJson(value);
  } catch (const std::exception& e) {
    return e.what();
  }
}

void Show(qon::TraceStream& stream, const qon::variant_t& value) { stream << value; }
void Show(qon::TraceStream& stream, const qon::anyptr_t& value) { stream << ToText(value); }

template <class Value>
struct Quoted {
  const Value& value;
  Secrecy secrecy;
  friend qon::TraceStream& operator<<(qon::TraceStream& stream, const Quoted& quoted) {
    stream << "\"";
    quoted.secrecy == kSecret ? void(stream << "***") : Show(stream, quoted.value);
    return stream << "\"";
  }
};

// A value with its place in the registry, of either kind.
template <class Interface, class Value>
class PersistentEntry : public qon::Object<Interface> {
 public:
  void Lock() override { m_shared->lock.lock(); }
  bool TryLock() override { return m_shared->lock.try_lock(); }
  void Unlock() override { m_shared->lock.unlock(); }

 protected:
  PersistentEntry(SharedPtr shared, qon::objptr_t<qon::ITracer> tracer, const std::string& section,
                  const std::string& name, Value value, Secrecy secrecy)
      : m_shared(std::move(shared)),
        m_tracer(std::move(tracer)),
        m_value(std::move(value)),
        m_secrecy(secrecy),
        m_section(section),
        m_name(name) {}

  result_t Read(qon::variant_t& value) const {
    const result_t found = m_shared->OpenRoot(/*create=*/false);
    if (!qon::QON_SUCCEEDED(found)) return found;
    qon::objptr_t<qon::IStorage> key = m_shared->root;
    const result_t opened =
        m_section.empty() ? qon::sOk : m_shared->root->GetNode(m_section, key.Ref());
    return qon::QON_SUCCEEDED(opened) ? key->GetValue(m_name, value) : opened;
  }

  result_t Write(const qon::variant_t& value) const {
    result_t result = m_shared->OpenRoot(/*create=*/true);
    qon::objptr_t<qon::IStorage> key = m_shared->root;
    if (qon::QON_SUCCEEDED(result) && !m_section.empty()) {
      result = m_shared->root->CreateNode(m_section, key.Ref());
    }
    if (qon::QON_SUCCEEDED(result)) result = key->SetValue(m_name, value);
    QON_TRACE(m_tracer, 700) << "bl\tSet persistent value " << Key() << " value " << Shown()
                             << ", result " << qon::Hex(result);
    return result;
  }

  // Stores the value. The process may end long before anybody sets it again: what the registry
  // refuses is written as soon as that is possible. But not what was set by somebody who could not
  // know the stored value, which may be the better one.
  result_t StoreNowOrLater() {
    const bool wasKnown = !std::exchange(m_isUnread, false);
    const result_t result = Store();
    const bool wasUnwritten = std::exchange(m_isUnwritten, !qon::QON_SUCCEEDED(result));
    if (m_isUnwritten && !wasUnwritten && wasKnown) {
      m_shared->writeLater([self = qon::objptr_t(this)] {
        return self->m_isUnwritten ? self->StoreNowOrLater() : qon::sOk;
      });
    }
    return result;
  }

  // Whether there is a stored value. What the registry refuses to tell is asked for again by the
  // next access, and traced once.
  bool HasAnswered(result_t result, const char* reason) {
    const bool isRefused = !qon::QON_SUCCEEDED(result) && !IsAbsent(result);
    const bool wasRefused = std::exchange(m_isUnread, isRefused);
    if (IsAbsent(result)) TraceDefault();
    if (isRefused && !wasRefused) TraceUnreadable(reason, result);
    return qon::QON_SUCCEEDED(result);
  }

  void TraceLoaded() const {
    QON_TRACE(m_tracer, 700) << "bl\tGet persistent value \"" << Key() << "\" -> " << Shown();
  }
  void TraceDefault() const {
    QON_TRACE(m_tracer, 700) << "bl\tGet persistent member \"" << Key() << "\" -> " << Shown()
                             << " (default)";
  }
  void TraceUnreadable(const std::string& reason, result_t result) const {
    QON_TRACE(m_tracer, 300) << "bl\tFailed to get persistent member \"" << Key() << "\" -> "
                             << Shown() << reason << ", result " << qon::Hex(result);
  }

  std::string Key() const { return m_section + '\\' + m_name; }
  Quoted<Value> Shown() const { return {m_value, m_secrecy}; }

  const SharedPtr m_shared;
  const qon::objptr_t<qon::ITracer> m_tracer;
  Value m_value;
  // The registry has refused the last change, which is still to be written.
  bool m_isUnwritten = false;
  // The registry did not answer: what is stored is still to be read.
  bool m_isUnread = false;
  const Secrecy m_secrecy;

 private:
  virtual result_t Store() = 0;

  const std::string m_section;
  const std::string m_name;
};

std::string UnexpectedType(const qon::variant_t& value) {
  return ", unexpected variant type (" + std::to_string(value.GetType()) + ")";
}

class PersistentValue final : public PersistentEntry<IPersistentValue, qon::variant_t> {
 public:
  PersistentValue(SharedPtr shared, const std::string& section, const std::string& name,
                  const qon::variant_t& defaultValue, Secrecy secrecy)
      : PersistentEntry(std::move(shared), ModuleTracer(), section, name, defaultValue, secrecy) {
    Load();
  }

  result_t Set(const qon::variant_t& value) override {
    std::scoped_lock lock(m_shared->lock);
    if (m_isUnread) Load();
    if (!m_isUnread && !m_isUnwritten && value == m_value) return qon::sFalse;
    m_value = value;
    return StoreNowOrLater();
  }

  result_t SetNowOrNever(const qon::variant_t& value) override {
    std::scoped_lock lock(m_shared->lock);
    if (m_isUnread) Load();
    if (!m_isUnread && !m_isUnwritten && value == m_value) return qon::sFalse;
    qon::variant_t former = std::exchange(m_value, value);
    const result_t result = TryThreeTimes([this] { return Store(); });
    if (qon::QON_SUCCEEDED(result)) {
      m_isUnread = m_isUnwritten = false;
    } else {
      m_value = std::move(former);
    }
    return result;
  }

  const qon::variant_t& Get() override {
    std::scoped_lock lock(m_shared->lock);
    if (m_isUnread) Load();
    return m_value;
  }

  void Refresh() override {
    std::scoped_lock lock(m_shared->lock);
    if (!m_isUnwritten) m_isUnread = true;
  }

  bool IsKnown() override {
    std::scoped_lock lock(m_shared->lock);
    if (m_isUnread) Load();
    return !m_isUnread;
  }

 private:
  result_t Store() override { return Write(m_value); }

  void Load() {
    qon::variant_t stored;
    const result_t result = Read(stored);
    if (!HasAnswered(result, " ")) return;
    auto value = ConvertLike(m_value, stored);
    if (!value) return TraceUnreadable(UnexpectedType(stored), result);
    m_value = *std::move(value);
    TraceLoaded();
  }
};

class PersistentStruct final : public PersistentEntry<IPersistentStruct, qon::anyptr_t> {
 public:
  PersistentStruct(SharedPtr shared, qon::IServiceLocator* locator, const std::string& section,
                   const std::string& name, const qon::RecordRef& defaultValue, Secrecy secrecy)
      : PersistentEntry(std::move(shared), qon::TryGetInterface<qon::ITracer>(locator), section,
                        name, defaultValue.Copy(), secrecy),
        m_locator(locator) {
    Load();
  }

  result_t Set(qon::RecordRef value) override {
    std::scoped_lock lock(m_shared->lock);
    // What is read back later is of the default's type, whatever was written.
    if (value.Type() != m_value.Type()) return qon::eInvalidType;
    if (m_isUnread) Load();
    bool isSame = false;
    const result_t compared = TryThreeTimes([&] { return Compare(value, isSame); });
    if (!qon::QON_SUCCEEDED(compared)) return compared;
    if (isSame && !m_isUnwritten && !m_isUnread) return qon::sFalse;
    m_value = value.Copy();
    return StoreNowOrLater();
  }

  qon::RecordRef Get() override {
    std::scoped_lock lock(m_shared->lock);
    if (m_isUnread) Load();
    return m_value;
  }

 private:
  void Load() {
    qon::variant_t stored;
    result_t result = Read(stored);
    if (!HasAnswered(result, "")) return;
    const auto* bytes = stored.GetIf<qon::Blob>();
    if (!bytes) return TraceUnreadable(UnexpectedType(stored), result);
    const qon::anyptr_t value(*m_value.Type(), m_value.Type()->create());
    std::string error;
    result = m_shared->serializer->Deserialize(*bytes, value, &error);
    if (!qon::QON_SUCCEEDED(result)) {
      return TraceUnreadable(", " + (error.empty() ? "unknown serialization error" : error),
                             result);
    }
    m_value = value;
    TraceLoaded();
  }

  result_t Compare(const qon::RecordRef& value, bool& isSame) const {
    qon::objptr_t<qon::IDescriptorProvider> descriptors;
    const result_t found = qon::TraceFailedResult(
        m_tracer.Get(), kSource, 1, "qon::GetInterface(m_locator, descriptors.Ref())",
        m_locator->GetService(qon::IDescriptorProvider::iid, 0, descriptors.RefVoid()));
    if (!qon::QON_SUCCEEDED(found)) return found;
    return qon::TraceFailedResult(m_tracer.Get(), kSource, 2,
                                  "descriptors->Compare(m_value, value)",
                                  descriptors->Compare(m_value, value, isSame));
  }

  result_t Store() override {
    std::size_t size = 0;
    std::string error;
    result_t result = m_shared->serializer->CalculateBufferSize(m_value, size, &error);
    if (!qon::QON_SUCCEEDED(result)) return FailToStore(3, "CalculateBufferSize", error, result);
    qon::Blob bytes(size);
    result = m_shared->serializer->Serialize(m_value, bytes, &error);
    if (!qon::QON_SUCCEEDED(result)) return FailToStore(4, "Serialize", error, result);
    return Write(bytes);
  }

  result_t FailToStore(std::uint32_t line, const std::string& step, const std::string& error,
                       result_t result) const {
    const std::string value = m_secrecy == kSecret ? "***" : ToText(m_value);
    return qon::TraceFailedResult(
        m_tracer.Get(), kSource, line, step.c_str(), result,
        "bl\tFailed to set persistent value " + Key() + " value \"" + value + "\", " +
            (error.empty() ? "unknown serialization error (" + step + ")" : error));
  }

  const qon::objptr_t<qon::IServiceLocator> m_locator;
};

}  // namespace

PersistentStorage::PersistentStorage(LogicEnvironment& environment)
    : Logic(environment, "PersistentStorage"), m_shared(std::make_shared<Shared>()) {
  m_shared->path = "hklm\\" + qon::ToUtf8(LoadProductVersionInfo().GetRegistryRoot()) + "\\data";
  m_shared->storages = qon::GetInterface<qon::IRegistryStorageFactory>(GetServiceLocator());
  result_t result = m_shared->OpenRoot(/*create=*/false);
  if (IsAbsent(result)) {
    QON_TRACE(Tracer(), 500) << m_shared->path << " not found! Try to create...";
    result = m_shared->OpenRoot(/*create=*/true);
  }
  // Without its key the storage lives on with defaults, and tries again at each access.
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to open persistent storage " << m_shared->path << ": "
                             << qon::Hex(result);
  }
  qon::CheckResult(qon::GetInterface<qon::IBinarySerializerFactory>(GetServiceLocator())
                       ->CreateSerializer(m_shared->serializer.Ref()),
                   kSource, 6);
  m_shared->writeLater = MakeTrackedHandler(&PersistentStorage::WriteLater);
}

// The last chance of what the registry has refused so far.
PersistentStorage::~PersistentStorage() { WriteRefused(); }

void PersistentStorage::WriteLater(std::function<result_t()> write) {
  m_refused.push_back(std::move(write));
  m_writeRefused.TakeLater();
}

result_t PersistentStorage::WriteRefused() {
  std::scoped_lock lock(m_shared->lock);
  std::erase_if(m_refused, [this](auto& write) { return qon::QON_SUCCEEDED(Guard(write)); });
  return m_refused.empty() ? qon::sOk : qon::eNotReady;
}

void PersistentStorage::Lock() { m_shared->lock.lock(); }
bool PersistentStorage::TryLock() { return m_shared->lock.try_lock(); }
void PersistentStorage::Unlock() { m_shared->lock.unlock(); }

qon::objptr_t<IPersistentValue> PersistentStorage::OpenValue(const std::string& section,
                                                             const std::string& name,
                                                             const qon::variant_t& defaultValue,
                                                             Secrecy secrecy) {
  std::scoped_lock lock(m_shared->lock);
  auto& value = m_values[{section, name}];
  if (!value) {
    value = qon::MakeObject<PersistentValue>(m_shared, section, name, defaultValue, secrecy);
  }
  return value;
}

qon::objptr_t<IPersistentStruct> PersistentStorage::OpenStruct(const std::string& section,
                                                               const std::string& name,
                                                               qon::RecordRef defaultValue,
                                                               Secrecy secrecy) {
  std::scoped_lock lock(m_shared->lock);
  auto& value = m_structs[{section, name}];
  if (!value) {
    value = qon::MakeObject<PersistentStruct>(m_shared, GetServiceLocator(), section, name,
                                              defaultValue, secrecy);
  }
  return value;
}

}  // namespace bl
