/*
 * Collects what is to be reported about a detected object: its name, web context, size, digests,
 * file type and format. FindServices comes first, as it fetches the services and the property id
 * that the other methods use. GatherObjectInformation settles the name, takes the IO from the
 * message or opens the object by name, and reads the rest from that IO. What cannot be found out
 * is traced and left empty, so one failure does not cost the other facts. QueryApplicationInfo
 * stands apart: it describes the file behind a process and reports failure by its result.
 */
#include "detected_object_info.h"

#include <algorithm>

#include "common/address_credentials.h"
#include "common/hex_digits.h"
#include "object_texts.h"
#include "platform/product/format_recognizer.h"
#include "platform/product/module_info.h"
#include "platform/tessel/detected_object.h"
#include "platform/tessel/records/object_kinds.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using tessel::cDetectObjectInfo;
using tessel::IoObject;

constexpr const char* kSource = "statistics_logic";

result_t RegisterUserContext(tessel::PropertyId& id) {
  tessel::IRoot* const root = g_root;
  void* const function = root ? root->FindFunction(1, tessel::kRegisterProperty) : nullptr;
  // The root may not be there, or may not offer the function. The id is left as it was then.
  if (!function) return qon::eNotSupported;
  return reinterpret_cast<tessel::RegisterPropertyFunction>(function)(
      tessel::detected_object::kUserContext, tessel::kObjectProperty, &id);
}

// Memory, boot sectors, folders and the like cannot be read as files are.
bool CanProbeObject(const cDetectObjectInfo& object) {
  using namespace tessel::object_kind;
  constexpr std::uint32_t kOthers[] = {kBootSector,   kOtherBootSector, kMemory,
                                       kOtherMemory1, kOtherMemory2,    kModule,
                                       kUnreadable1,  kFolder,          kUnreadable2};
  // A process is decided by its task before the list is looked at. With proactive defence or "bss"
  // it can be probed, with another task it cannot.
  if (object.m_nObjectType == kProcess) {
    return object.m_sTaskType == tessel::task_type::kProactiveDefence ||
           object.m_sTaskType == u"bss";
  }
  // The list names what cannot be probed, so a kind that is not in it counts as readable.
  return std::ranges::find(kOthers, object.m_nObjectType) == std::end(kOthers);
}

// All zeros mean that the event came without a digest.
bool IsSet(const std::array<std::uint8_t, 16>& md5) {
  return std::ranges::any_of(md5, [](std::uint8_t byte) { return byte != 0; });
}

}  // namespace

// Looks at the task alone. GatherObjectInformation also takes an object of the URL kind for web,
// whatever its task.
bool IsWebTask(std::u16string_view taskType) {
  return tessel::task_type::kWm == taskType || tessel::task_type::kScriptScan == taskType ||
         tessel::task_type::kHttpScan == taskType;
}

// The three steps do not depend on each other, so each failure is traced and the next step still
// runs. Without the first two QueryApplicationInfo returns an error.
void DetectedObjectReader::FindServices() {
  result_t result = qon::GetInterface(m_locator, m_processMonitor);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to init process monitor, err = " << qon::Hex(result);
  }
  result = qon::GetInterface(m_locator, m_ioMD5HashProvider);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to init module MD5 hash provider, err = "
                             << qon::Hex(result);
  }
  result = RegisterUserContext(m_userContext);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to register " << tessel::detected_object::kUserContext
                             << " property: " << qon::Hex(result);
  }
}

ObjectInfo DetectedObjectReader::GatherObjectInformation(const DetectEvent& event,
                                                         tessel::Object* messageObject) const {
  const cDetectObjectInfo& object = event.object;
  QON_TRACE(m_tracer, 700) << "Object name: " << object.m_sObjectName;
  ObjectInfo info;
  info.name = object.m_sObjectName;
  info.isWeb = object.m_nObjectType == tessel::object_kind::kUrl || IsWebTask(object.m_sTaskType);
  if (object.m_sTaskType == tessel::task_type::kScriptScan) {
    // The index is split off before the name is compared with those of the holders or used to open
    // a file.
    if (const auto indexed = SplitIndexedName(info.name)) {
      info.index = indexed->index;
      info.name = std::u16string(indexed->name);
    }
  }
  ReadUserContext(event, messageObject, info);

  IoObject* io = nullptr;
  if (object.m_nObjectType == tessel::object_kind::kUrl) {
    QON_TRACE(m_tracer, 700) << "Object is URL";
  } else {
    // May also shorten info.name to that of the outermost holder, so that OpenByName further down
    // is given the container and not a path within it.
    io = FindObjectIo(object, messageObject, info.name);
    QON_TRACE(m_tracer, 700) << "Top level object: " << info.name;
  }
  const bool canProbe = CanProbeObject(object);
  QON_TRACE(m_tracer, 700) << "Object type is " << object.m_nObjectType;
  QON_TRACE(m_tracer, 700) << "can probe into object: " << canProbe;
  // Owns what is opened by name. The plain pointer io refers to it, so it has to live to the end
  // of the method.
  OpenedObject opened;
  // The name of a web object is an address and not a file that could be opened.
  if (!io && !info.isWeb) {
    opened = OpenByName(info.name, canProbe);
    io = opened.get();
  }

  // The message may bring an IO for an object that must not be probed. Digests and file type are
  // left out then, while the format is still recognized from the IO.
  IoObject* const probed = canProbe ? io : nullptr;
  // The digest in the event describes the message's own object. It does not fit when an outer
  // container or an object opened by name has been chosen instead. Without either pointer the
  // comparison holds too, and the supplied values are used.
  FindAttributes(object, io == messageObject, probed, info);
  info.fileType = FindFileType(probed);
  if (io) {
    info.ioFormatId = RecognizeObjectFormat(*io);
    QON_TRACE(m_tracer, 700) << "IO format is " << info.ioFormatId;
  }
  return info;
}

OpenedObject DetectedObjectReader::OpenByName(const std::u16string& name, bool canProbe) const {
  OpenedObject opened;
  if (!canProbe) {
    QON_TRACE(m_tracer, 500) << "Unable to obtain IO for the object due to object type";
    return opened;
  }
  const result_t result = OpenFileObject(name, opened);
  if (QON_SUCCEEDED(result)) return opened;
  QON_TRACE(m_tracer, 300) << "Failed to obtain IO for the object: " << qon::Hex(result);
  // Returned in place of opened, so the caller sees no object whatever the failed call has left
  // there.
  return nullptr;
}

void DetectedObjectReader::ReadUserContext(const DetectEvent& event, tessel::Object* messageObject,
                                           ObjectInfo& info) const {
  const cDetectObjectInfo& object = event.object;
  info.isInMemory = object.m_nObjectFlags & cDetectObjectInfo::kInMemory;
  // What the web event says about the referer takes precedence; the context is asked for it
  // further down when there is no such event.
  if (event.web) info.referer = event.web->referer;
  tessel::Object* const context =
      messageObject ? tessel::GetObject(*messageObject, m_userContext) : nullptr;
  if (!context) return;

  using namespace tessel::user_context;
  // A byte of its own, as the property is read as one. The context is asked when the event's flag
  // is not set: it can add the mark but not take it away.
  std::uint8_t isInMemory = info.isInMemory;
  if (isInMemory == 0) tessel::GetValue(*context, kIsInMemory, isInMemory);
  info.isInMemory = isInMemory != 0;
  // Decided by the task, so a URL found by another task gets no MIME name here, while the host
  // address is read for every context.
  if (IsWebTask(object.m_sTaskType)) {
    info.mimeFileName = ReadContextText(*context, kMimeFileName, "GetMimeFileName");
    if (!event.web) info.referer = ReadContextText(*context, kReferer, "GetReferer");
  }
  info.hostAddress = ReadContextText(*context, kHostAddress, "GetHostIp");
}

std::u16string DetectedObjectReader::ReadContextText(tessel::Object& context, tessel::PropertyId id,
                                                     const char* operation) const {
  std::u16string text;
  const result_t result = tessel::GetText(context, id, text);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << operation << " failed: " << qon::Hex(result);
  }
  // Credentials in an address are taken out here, before the text gets into the report.
  return WithoutCredentials(std::move(text));
}

// Settles two things on the way through the parents: the name of the outermost holder, which
// replaces name, and the IO to read from, which is returned. The IO belongs to the message and is
// not owned by the caller.
IoObject* DetectedObjectReader::FindObjectIo(const cDetectObjectInfo& object,
                                             tessel::Object* messageObject,
                                             std::u16string& name) const {
  const auto parentOf = [](tessel::Object* child) {
    return tessel::GetObject(*child, tessel::detected_object::kParent);
  };
  const auto asIo = [](tessel::Object* any) { return dynamic_cast<IoObject*>(any); };
  const auto nameOf = [](tessel::Object* io) {
    std::u16string text;
    tessel::GetText(*io, IoObject::kName, text);
    return WithoutCredentials(std::move(text));
  };
  if (!messageObject) return nullptr;
  if (name.empty()) name = nameOf(messageObject);
  // Goes outwards and cuts the name down whenever a holder's name is its beginning:
  // "C:\a.zip\b.zip\c.txt" becomes "C:\a.zip\b.zip" and then "C:\a.zip". A holder with an
  // unrelated or empty name changes nothing. Parents that are not IO are stepped over.
  for (tessel::Object* holder = messageObject; holder; holder = parentOf(holder)) {
    if (holder != messageObject && !asIo(holder)) continue;
    const std::u16string outer = nameOf(holder);
    if (!outer.empty() && name.starts_with(outer)) name = outer;
  }

  IoObject* io = asIo(messageObject);
  if (object.m_nObjectFlags & cDetectObjectInfo::kUnpacked) {
    QON_TRACE(m_tracer, 700) << "Object is unpacked";
    // Ends at the first parent that is not IO, unlike the search for the name, which goes on
    // behind it. If the message's object is no IO itself, the result stays null.
    for (IoObject* outer = io; outer; outer = asIo(parentOf(outer))) io = outer;
  } else {
    QON_TRACE(m_tracer, 700) << "Object is packed";
    if (!io) QON_TRACE(m_tracer, 700) << "Object is not IO";
  }
  if (!io) QON_TRACE(m_tracer, 700) << "We didn't find IO";
  return io;
}

void DetectedObjectReader::FindAttributes(const cDetectObjectInfo& object, bool areOfObject,
                                          IoObject* io, ObjectInfo& info) const {
  // The supplied values count as a pair: a digest without a size, or a size without a digest, is
  // not used.
  const bool areSupplied = areOfObject && IsSet(object.m_abMD5) && object.m_qwObjectSize != 0;
  if (areSupplied) {
    QON_TRACE(m_tracer, 700) << "Using supplied object attributes";
    info.size = object.m_qwObjectSize;
    info.md5 = object.m_abMD5;
  }
  // Done for supplied values as well, because the event has no SHA-256 and the content can confirm
  // the MD5. If it does not, the supplied size and MD5 stay, without a SHA-256.
  const bool areComputed = io && ComputeAttributes(*io, areSupplied, info);
  if (!areSupplied && !areComputed) {
    QON_TRACE(m_tracer, 500) << "Unable to determine object attributes";
  }
  // Without content there is no digest to report: that of an empty file would be the same for all
  // empty files.
  if (info.size == 0) {
    info.md5 = {};
    info.sha256 = {};
  }
}

// An object that changes while it is read has no digest.
bool DetectedObjectReader::ComputeAttributes(IoObject& io, bool areSupplied,
                                             ObjectInfo& info) const {
  QON_TRACE(m_tracer, 700) << "Trying to find out object attributes";
  ContentDigests digests;
  const result_t result = ComputeDigests(&io, digests);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to query object attributes: " << qon::Hex(result);
    return false;
  }
  QON_TRACE(m_tracer, 700) << "Claimed IO size: " << digests.claimedSize;
  QON_TRACE(m_tracer, 700) << "Processed IO size: " << digests.readSize;
  QON_TRACE(m_tracer, 700) << "SHA256: " << HexDigits(digests.sha256);
  // An object that claims 4096 bytes but yields 1000 has changed or cannot be read in full, so its
  // digests describe nothing that exists.
  if (digests.claimedSize != digests.readSize) return false;
  if (areSupplied && (info.size != digests.readSize || info.md5 != digests.md5)) {
    QON_TRACE(m_tracer, 300) << "Md5 hash calculated on provided hIO differs from original one";
    return false;
  }
  // Written after all checks have passed, so a false result leaves info as it came in.
  info.size = digests.readSize;
  info.md5 = digests.md5;
  info.sha256 = digests.sha256;
  return true;
}

// Gives 1 for an executable image and 0 otherwise. 0 also stands for a type that could not be
// determined, and only the trace tells the two apart.
std::uint32_t DetectedObjectReader::FindFileType(IoObject* io) const {
  if (!io) {
    QON_TRACE(m_tracer, 500) << "Unable to determine object file type";
    return 0;
  }
  QON_TRACE(m_tracer, 700) << "Trying to determine object file type";
  bool isProgram = false;
  const result_t result = IsExecutableImage(io, isProgram);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to determine object file type: " << qon::Hex(result);
    return 0;
  }
  return isProgram;
}

// Needs a recognizer and a stream for it to read from, and gives 0 when a step fails or the format
// is unknown.
std::uint32_t DetectedObjectReader::RecognizeObjectFormat(IoObject& io) const {
  // Traces the failed step and supplies the 0 for the caller, so each step can leave in one line.
  const auto fail = [this](const char* text, result_t result) {
    QON_TRACE(m_tracer, 300) << text << qon::Hex(result);
    return 0u;
  };
  qon::objptr_t<product::IFormatRecognizer> formats;
  result_t result = qon::GetInterface(m_locator, formats);
  if (!QON_SUCCEEDED(result)) return fail("Failed to get IFormatRecognizer interface: ", result);
  qon::objptr_t<product::IIoRecognizer> recognizer;
  result =
      formats->CreateRecognizer({product::IFormatRecognizer::kAllCategories}, recognizer.Ref());
  if (!QON_SUCCEEDED(result)) return fail("Failed to get IIoRecognizer interface: ", result);
  qon::objptr_t<product::IIoProxyFactory> proxies;
  qon::objptr_t<qon::IStream> proxy;
  result = qon::GetInterface(m_locator, proxies);
  // Getting the factory and making the proxy share one result, so either failure is reported by
  // the check below.
  if (QON_SUCCEEDED(result)) {
    result = proxies->CreateProxy(product::IIoProxyFactory::kIoObject, &io, 1, proxy.Ref());
  }
  if (!QON_SUCCEEDED(result)) return fail("Failed to get Io proxy: ", result);

  product::RecognizedFormat format;
  result = recognizer->Recognize(proxy.Get(), format);
  if (!QON_SUCCEEDED(result)) return fail("Failed to RecognizeIO: ", result);
  // sFalse passes the check for success above, so it has to be told apart before the id is used.
  if (result == qon::sFalse) {
    QON_TRACE(m_tracer, 500) << "Data is recognized but format is unknown";
    return 0;
  }
  QON_TRACE(m_tracer, 700) << "Format detected: id = " << format.id
                           << ", short name = " << format.shortName;
  return format.id;
}

result_t DetectedObjectReader::QueryApplicationInfo(std::int64_t processId,
                                                    ApplicationInfo& application) const {
  // Emptied first, so a caller who overlooks an error does not see the data of an earlier process.
  application = {};
  // Neither 0 nor -1 names a process whose file could be looked up.
  if (processId == 0 || processId == -1) return qon::eInvalidArgument;
  const bool hasServices = m_processMonitor && m_ioMD5HashProvider;
  if (!qon::TraceFailedCheck(m_tracer, kSource, 1278, "m_processMonitor && m_ioMD5HashProvider",
                             hasServices)) {
    return qon::Code(0x8947900E);
  }
  try {
    // Assigned once everything has been read, so a failure halfway leaves no partly filled record.
    application = ReadApplicationFile(static_cast<std::uint32_t>(processId));
    return qon::sOk;
  } catch (...) {
    // No exception leaves this method. The one in flight is traced and its code translated into an
    // error of the other kind that callers expect.
    return ts_qon::QonResultToTesselError(qon::ManageException(m_tracer, 300, ""));
  }
}

// Goes from the process to its application, the image and the file's module info. Each step needs
// the one before, so the first failure throws and ends in the handler of QueryApplicationInfo.
ApplicationInfo DetectedObjectReader::ReadApplicationFile(std::uint32_t processId) const {
  using qon::CheckResult;
  ApplicationInfo info;
  qon::objptr_t<product::IProcess> process;
  CheckResult(m_processMonitor->GetProcessByPid(processId, process.Ref()), kSource, 1281);
  qon::objptr_t<product::IApplication> application;
  qon::objptr_t<product::IImage> image;
  CheckResult(process->GetApplication(application.Ref()), kSource, 1284);
  CheckResult(application->GetImage(image.Ref()), kSource, 1284);
  qon::objptr_t<product::IModuleInfo> file;
  CheckResult(image->GetModuleInfo(file.Ref()), kSource, 1287);
  CheckResult(file->GetName(info.fileName), kSource, 1290);
  CheckResult(file->GetSize(info.size), kSource, 1293);
  qon::objptr_t<qon::IStream> io;
  // The digest is computed from the content, through a stream that the module info opens itself;
  // the name read above is not used for it.
  CheckResult(OpenApplicationFile(*file, io), kSource, 1296);
  CheckResult(m_ioMD5HashProvider->GetMd5(io.Get(), info.md5), kSource, 1299);
  return info;
}

result_t DetectedObjectReader::OpenApplicationFile(product::IModuleInfo& file,
                                                   qon::objptr_t<qon::IStream>& io) const {
  qon::objptr_t<product::IIoCreator> creator;
  // Not every module info needs to be able to open its file, so it is asked for that interface
  // first.
  const result_t result = qon::TraceFailedResult(
      m_tracer, kSource, 75, "qon::query_interface_cast(moduleInfo, ioCreator.Ref())",
      file.QueryInterface(product::IIoCreator::iid, creator.RefVoid()));
  if (!QON_SUCCEEDED(result)) return result;
  return qon::TraceFailedResult(
      m_tracer, kSource, 79,
      "ioCreator->CreateIo( qon::io_access_mode::Read | qon::io_access_mode::ForceRead, "
      "qon::io_share_mode::Read, qon::io_disposition::OpenIfExist, qon::file_attributes::Normal, "
      "io)",
      creator->CreateIo(qon::IFileFactory::kRead, qon::IFileFactory::kShareRead,
                        qon::IFileFactory::Disposition::kOpenExisting,
                        qon::IFileFactory::kNormalAttributes, io.Ref()));
}

}  // namespace bl
