/*
 * Reads a threat's context piece by piece for the reports. The constructor fetches the property
 * bag once, and the getters for task, record ids and processes draw on it, while verdict, plain
 * process id and objects come from the context itself. The process getters build on each other: a
 * unique id is preferred, and the plain one is the fallback. CollectScanObjectPayloads joins the
 * process and the detected objects into records that fit the scanner.
 */
#include "reporting/intake/threat_reader.h"

#include "common/address_credentials.h"
#include "platform/tessel/task_names.h"
#include "reporting/intake/scan_object_reports.h"
#include "wud_platform/bl/interfaces/property_bag.h"

namespace bl::reporting {
namespace {

namespace property = product::threat_property_id;

constexpr std::uint32_t kSilentVerdict = 6;

qon::objptr_t<IPropertyBag> GetProperties(product::IThreatContext& context) {
  qon::objptr_t<qon::IObject> source;
  qon::objptr_t<IPropertyBag> properties;
  // The bag stays null when there is no source or the source has no such interface, so each reader
  // of properties tests the pointer first.
  if (context.GetThreatSource(source.Ref()) >= 0 && source) {
    source->QueryInterface(IPropertyBag::iid, properties.RefVoid());
  }
  return properties;
}

// Widens by the sign bit: 0xFFFFFFF0 becomes 0xFFFFFFFFFFFFFFF0, while 1234 stays 1234. Identities
// compared with the road's must be widened in the same way.
std::uint64_t SignExtend(std::int32_t id) { return static_cast<std::uint64_t>(std::int64_t{id}); }

// Other than what the scanners tell of single objects, threats are never in the registry.
ODSObjectTypeEnum MapOdsObjectType(std::uint32_t type) {
  const ODSObjectTypeEnum mapped = ToOdsObjectType(type);
  return mapped == ODSObjectTypeEnum::RegistryKey ? ODSObjectTypeEnum::File : mapped;
}

}  // namespace

ThreatReader::ThreatReader(const ReportRoad& road, product::IThreatContext& context)
    : m_road(road), m_context(context), m_properties(GetProperties(context)) {}

std::optional<ReportTaskInfo> ThreatReader::GetTaskInfo(bool isFoundNow) const {
  try {
    qon::variant_t value;
    // A missing bag is treated like a missing property, and a value of another type than uint32
    // fails below; both end in the same trace and give no task.
    qon::CheckResult(m_properties ? m_properties->Get(property::kTaskId, value) : qon::eNotFound,
                     kIntakeSource, 3495);
    const auto* taskId = value.GetIf<std::uint32_t>();
    qon::CheckResult(taskId ? qon::sOk : qon::eInvalidType, kIntakeSource, 3495);
    // The service's own number stands for no task, so it gives nothing without a trace.
    if (*taskId == product::kAntimalwareService) return std::nullopt;
    return m_road.FindThreatTask(*taskId, isFoundNow);
  } catch (const std::exception& e) {
    QON_TRACE(m_road.Tracer(), 300) << "Cannot get profile & taskId: " << e;
  }
  return std::nullopt;
}

std::optional<product::VerdictInfo> ThreatReader::GetVerdict(bool evenSilent) const {
  product::VerdictInfo verdict;
  const result_t result = m_context.GetVerdictInfo(verdict);
  if (result < 0) {
    QON_TRACE(m_road.Tracer(), 300) << "GetVerdictInfo failed" << qon::Hex(result);
    return std::nullopt;
  }
  // A silent verdict was read well, so it is left out without a trace.
  if (verdict.detectStatus == kSilentVerdict && !evenSilent) return std::nullopt;
  return verdict;
}

template <class T>
std::optional<T> ThreatReader::GetThreatProperty(std::uint32_t id) const {
  if (!m_properties) {
    QON_TRACE(m_road.Tracer(), 500) << "No property bag in threat info context";
    return std::nullopt;
  }
  qon::variant_t value;
  if (m_properties->Get(id, value) >= 0) {
    if (const T* property = value.GetIf<T>()) return *property;
  }
  QON_TRACE(m_road.Tracer(), 500) << "Failed to get property #" << static_cast<std::int32_t>(id)
                                  << " from property bag";
  return std::nullopt;
}
// The template's body is in this source, so other sources can use it only for types instantiated
// here. The uint64, int32 and string forms are used in this source itself.
template std::optional<std::uint32_t> ThreatReader::GetThreatProperty(std::uint32_t) const;

// Without a bag the event's fields stay as they were. With one, each field is read on its own: one
// that is missing or has another type becomes 0 and is traced, and the others are still filled.
void ThreatReader::GetVerdictRecordIds(DetectInfo& event) const {
  const auto read = [&]<class T>(std::uint32_t id, const char* name, T& out) {
    qon::variant_t value;
    result_t result = m_properties->Get(id, value);
    const T* number = value.GetIf<T>();
    if (result >= 0 && !number) result = qon::eInvalidType;
    out = result >= 0 ? *number : 0;
    if (result >= 0) return;
    QON_TRACE(m_road.Tracer(), 800)
        << "Can't get avengine::VerdictPropertyId::" << name << ", res = " << qon::Hex(result);
  };
  if (!m_properties) return;
  read(property::kRecordId, "RecordId", event.recordId);
  read(property::kRecordVersion, "RecordVersion", event.recordRevision);
  read(property::kRecordType, "RecordType", event.recordType);
}

std::optional<std::uint64_t> ThreatReader::GetUniquePid() const {
  const auto id = GetThreatProperty<std::uint64_t>(property::kActingProcess);
  // An absent property also differs from 0, so it is returned here as nothing. Only a stored 0
  // goes on to the trace, and callers get nothing for it, too.
  if (id != 0) return id;
  QON_TRACE(m_road.Tracer(), 500) << "UniquePid is empty";
  return std::nullopt;
}

std::uint64_t ThreatReader::GetPid() const {
  std::uint32_t id = 0;
  const result_t result = m_context.GetProcessId(id);
  if (result >= 0) return SignExtend(id);
  if (result != qon::eNotFound) {
    QON_TRACE(m_road.Tracer(), 300) << "GetProcessId failed " << qon::Hex(result);
  }
  return 0;
}

std::optional<std::uint64_t> ThreatReader::GetProcessIdentity() const {
  // A unique id is returned as it is; only the plain one must be known to the road.
  // GetUniquePidOrPid makes no such check and gives 0 when neither can be read.
  if (const auto unique = GetUniquePid()) return unique;
  const std::uint64_t id = GetPid();
  return id != 0 && m_road.IsProcessKnown(id) ? std::optional(id) : std::nullopt;
}

std::uint64_t ThreatReader::GetUniquePidOrPid() const {
  const auto unique = GetUniquePid();
  return unique ? *unique : GetPid();
}

std::optional<TerminatedProcess> ThreatReader::GetTerminatedProcessInfo() const {
  TerminatedProcess process;
  if (const auto id = GetThreatProperty<std::int32_t>(property::kTerminatedPid)) {
    const std::uint64_t identity = SignExtend(*id);
    // An unknown process loses its id but not its image path, so a result may carry either one
    // alone; only when both are missing is there none.
    if (m_road.IsProcessKnown(identity)) process.id = identity;
  }
  process.imagePath =
      GetThreatProperty<std::u16string>(property::kTerminatedImage).value_or(std::u16string());
  if (!process.id && process.imagePath.empty()) return std::nullopt;
  return process;
}

std::vector<product::ObjectInfo> ThreatReader::CollectDetectedObjects() const {
  std::vector<product::ObjectInfo> objects;
  qon::objptr_t<product::IObjectsCollection> collection;
  // Without a collection the threat has a single object, which is read from the context.
  // Credentials are taken out of the names on both ways.
  if (m_context.QueryService(product::IObjectsCollection::iid, 0, collection.RefVoid()) < 0 ||
      !collection) {
    product::ObjectInfo object;
    const result_t result = m_context.GetObjectInfo(object);
    if (result >= 0) return {{object.type, WithoutCredentials(object.name)}};
    QON_TRACE(m_road.Tracer(), 300) << "Failed to get ObjectInfo " << qon::Hex(result);
    return objects;
  }
  std::uint32_t size = 0;
  const result_t counted = collection->GetSize(size);
  if (counted < 0) {
    QON_TRACE(m_road.Tracer(), 300)
        << "Failed to get IObjectsCollection size " << qon::Hex(counted);
    return objects;
  }
  // Counts down, so a size of 3 reads the indexes 2, 1 and 0. An object that cannot be read is
  // traced and skipped, and the rest still follow.
  while (size-- > 0) {
    qon::objptr_t<product::IObjectInfo> item;
    product::ObjectInfo object;
    result_t found = collection->GetObjectInfo(size, item.Ref());
    if (found >= 0 && !item) found = qon::eNotFound;
    const result_t read = found >= 0 ? item->GetObjectInfo(object) : found;
    if (read >= 0) {
      objects.push_back({object.type, WithoutCredentials(std::move(object.name))});
    } else {
      QON_TRACE(m_road.Tracer(), 300)
          << (found < 0 ? "Failed to get IObjectInfo " : "Failed to get ObjectInfo ")
          << qon::Hex(read) << " at index " << size;
    }
  }
  return objects;
}

std::vector<qon::anyptr_t> ThreatReader::CollectScanObjectPayloads(
    const ReportTaskInfo& task) const {
  // Read once, as all objects of the threat share the acting process; only on-access records carry
  // it.
  const std::uint64_t processId = GetUniquePidOrPid();
  std::vector<qon::anyptr_t> payloads;
  for (const product::ObjectInfo& object : CollectDetectedObjects()) {
    if (task.taskType == tessel::task_type::kOas) {
      payloads.emplace_back(OnAccessScanObject{.objectPath = object.name, .processId = processId});
    } else if (task.taskType == tessel::task_type::kOds) {
      payloads.emplace_back(OnDemandScanObject{MapOdsObjectType(object.type), object.name});
    }
  }
  return payloads;
}

}  // namespace bl::reporting
