/*
 * Connects the framework, the user interface and the installer library with the product's core.
 * InstallerAccess sends commands to the user interface, puts questions to components and creates
 * sessions. An InstallerSession loads the installer library, fetches lists of texts from it and
 * switches the product's init mode. It needs its name and core as properties before Init, and
 * Close has to give back what Init has loaded. Errors from components are translated into
 * framework codes before they are returned.
 */
#include "installer_access.h"

#include <cstdarg>

#include "platform/qon/service_hooks.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/security.h"
#include "platform/windows/wide_format.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/utf.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/host_file_controller.h"
#include "wud_platform/bl/interfaces/news_notifications.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/tessel_imports.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

constexpr qon::result_t kNotPrepared = qon::Code(0x8947900E);
constexpr qon::result_t kNoUserInterfaceLoad = qon::Code(0x80000043);
constexpr qon::result_t kLibraryNotLoaded = qon::Code(0x800001C1);
constexpr std::size_t kLongestTrace = 4096;
constexpr std::uint32_t kAnswerMilliseconds = 3000;
constexpr std::uint32_t kUserInterfaceLoad = 1;  // the switch by which others see it

qon::result_t SendToRoot(std::uint32_t messageClass, std::uint32_t messageId,
                         tessel::MessageBuffer buffer = {}) {
  // Read once into a local, so that the check and the call use the same pointer.
  tessel::IRoot* root = g_root;
  return root ? root->SendMessage({messageClass, messageId, buffer}) : qon::eUnexpected;
}

// The host expands the text in place.
qon::result_t GetProductRoot(std::u16string& folder) {
  folder = u"%ProductRoot%";
  return SendToRoot(tessel::kTextClass, tessel::kExpandText, &folder);
}

qon::result_t Fail(qon::result_t result, TraceFormat<> what) {
  TraceFormatted(nullptr, 300, what);
  return result;
}

// The record serves both ways: the receiver writes its answer into it, and callers then read
// window, param2 or text from it. Without GetKey the plain process id is the target.
qon::result_t SendCommand(std::uint32_t command, std::uint32_t processId,
                          tessel::cGuiNavigation& record) {
  record.target = g_tesselImports.GetKey ? g_tesselImports.GetKey(processId) : processId;
  return SendToRoot(tessel::kGuiCommandClass, command, qon::RecordRef(record));
}

qon::result_t SendTracedCommand(std::uint32_t command, std::uint32_t processId,
                                tessel::cGuiNavigation& record) {
  const qon::result_t result = SendCommand(command, processId, record);
  if (!qon::QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300,
                   BL_TRACE_TAG "Failed send msg_GUI_DO_COMMAND from process 0x%x: %terr",
                   processId, result);
  }
  return result;
}

// Has a copy of the record, as the user interface may answer when nobody waits any more.
struct GuiCommandTask final : WaitableTask {
  GuiCommandTask(std::uint32_t id, std::uint32_t process, const tessel::cGuiNavigation& content)
      : command(id), processId(process), record(content) {}
  qon::result_t Work() override { return SendTracedCommand(command, processId, record); }

  const std::uint32_t command;
  const std::uint32_t processId;
  // Not const, because the answer arrives here; SendAndWait copies it back after a success.
  tessel::cGuiNavigation record;
};

template <class Body>
qon::result_t Guarded(Body&& body) {
  return qon::Guard(ModuleTracer().Get(), std::forward<Body>(body));
}

// Finds the component and puts the question to it, holding a reference for the length of the call.
// Without a component the result is that of the search, and without a locator it is
// eNotInitialized.
template <class Component, class Question>
qon::result_t Ask(const Question& question) {
  return Guarded([&] {
    qon::IServiceLocator* const locator = ts_qon::GetSL();
    qon::objptr_t<Component> component;
    const qon::result_t found =
        locator ? qon::GetInterface(locator, component) : qon::eNotInitialized;
    return component ? question(*component) : found;
  });
}

// The installer counts its modes differently.
std::uint32_t ToInstallerMode(std::uint32_t mode) {
  if (mode == 2) return 2;
  return mode == 0 ? 1 : 0;
}

// Answers the mode that the product has been in.
std::uint32_t SetProductInitMode(BlCore& core, std::uint32_t mode) {
  // The accessor ends with this function, so SetInitMode does not hold it while it calls the task
  // manager.
  ProductSyncDataAccessor data(&core, true);
  ProductStateData& product = data.GetData().GetStateData();
  const std::uint32_t before = product.Settings().InitMode;
  product.Set(&tessel::cBLBaseSettings::InitMode, mode);
  return before;
}

// Lets a unique_ptr return a list through Release instead of deleting it. The pointer does not
// call this for null.
struct ReleaseTexts {
  void operator()(product::IInstallerTexts* texts) const { texts->Release(); }
};

}  // namespace

qon::result_t InstallerAccess::AccessProperty(tessel::PropertyId id,
                                              tessel::PropertyAccess& access) {
  return id == kCore ? AccessValue(m_core, access) : kUnknownProperty;
}

// Sets name and core before Init, which refuses a session that lacks either; an empty name
// therefore fails there and not in the check here. After that check, out is null on every failure,
// and on success the caller owns the session.
qon::result_t InstallerAccess::CreateSession(const char16_t* name,
                                             std::unique_ptr<tessel::IProductService>* out) {
  if (!name || !out) return qon::eInvalidArgument;
  *out = nullptr;
  tessel::IRoot* root = g_root;
  auto object = root ? root->CreateObject(InstallerSession::kClassId) : nullptr;
  // If the cast fails, object is still the owner and destroys what was created. If it succeeds,
  // two pointers own one session, so object must let go before anything can return.
  std::unique_ptr<InstallerSession> session(dynamic_cast<InstallerSession*>(object.get()));
  if (!session) return qon::eUnexpected;
  object.release();
  qon::result_t result = tessel::SetText(*session, InstallerSession::kName, name);
  if (qon::QON_SUCCEEDED(result)) {
    result = tessel::SetValue(*session, InstallerSession::kCore, m_core);
  }
  if (qon::QON_SUCCEEDED(result)) result = session->Init();
  if (!qon::QON_SUCCEEDED(result)) {
    // A failed Init may have left the library and the installer loaded, and they have to go before
    // the session does.
    session->Close();
    return result;
  }
  *out = std::move(session);
  return qon::sOk;
}

qon::result_t InstallerAccess::SendGuiText(const std::u16string& text, std::uint32_t param1,
                                           std::uint32_t* answered, std::uint32_t param2,
                                           std::uint32_t processId, const qon::anyptr_t& extra) {
  return Guarded([&] {
    tessel::cGuiNavigation record;
    record.text = text;
    record.param1 = param1;
    record.param2 = param2;
    if (extra) record.parameters.push_back(extra);
    const qon::result_t result = SendTracedCommand(tessel::kGuiShowText, processId, record);
    // Filled in whether or not the sending succeeded, so the value means something only together
    // with the result.
    if (answered) *answered = record.window;
    return result;
  });
}

// Hands the command to a task and waits for it for up to 3000 milliseconds. The task works on its
// own copy, and the caller's record is replaced only after a success, so a late answer cannot
// reach a variable that no longer exists.
qon::result_t InstallerAccess::SendAndWait(std::uint32_t command, std::uint32_t processId,
                                           tessel::cGuiNavigation& record) {
  return Guarded([&] {
    const auto task = qon::MakeObject<GuiCommandTask>(command, processId, record);
    const qon::result_t result =
        RunAndWait(task.Get(), dynamic_cast<BlCore*>(m_core), kAnswerMilliseconds);
    if (qon::QON_SUCCEEDED(result)) record = task->record;
    return result;
  });
}

qon::result_t InstallerAccess::SendGuiCommand(std::uint32_t command, std::uint32_t processId,
                                              std::uint32_t* value) {
  tessel::cGuiNavigation record;
  const qon::result_t result = SendAndWait(command, processId, record);
  // An answer whose window is 0 carries no value. The result is then still a success, but the
  // caller's variable keeps what it had.
  if (qon::QON_SUCCEEDED(result) && record.window && value) *value = record.param2;
  return result;
}

qon::result_t InstallerAccess::SendGuiCommandForText(std::uint32_t command, std::uint32_t processId,
                                                     std::u16string* text) {
  tessel::cGuiNavigation record;
  const qon::result_t result = SendAndWait(command, processId, record);
  // As with the number, a success with window 0 leaves the text unchanged, so callers cannot take
  // the result alone as proof of a new text.
  if (!qon::QON_SUCCEEDED(result) || !record.window || !text) return result;
  *text = std::move(record.text);
  return qon::sOk;
}

// Sends on the caller's own thread, without the task and the time limit of SendAndWait. Whatever
// is answered in the record is dropped, and a failure is returned without a trace.
qon::result_t InstallerAccess::PostGuiCommand(std::uint32_t processId, std::uint32_t command) {
  return Guarded([&] {
    tessel::cGuiNavigation record;
    return SendCommand(command, processId, record);
  });
}

// What a name stands for may have names in it, too.
qon::result_t InstallerAccess::ExpandText(std::u16string* text) {
  if (!text) return qon::eInvalidArgument;
  return Guarded([&] {
    auto* core = dynamic_cast<BlCore*>(m_core);
    const auto texts = core ? core->GetStateProvider() : nullptr;
    if (!texts) return qon::eInvalidState;
    const qon::result_t result = texts->ExpandParameters(*text);
    // The second pass works on what the first has put in and runs only if that succeeded. Should
    // it fail, the text already has the changes of the first.
    return qon::QON_SUCCEEDED(result) ? texts->ExpandParameters(*text) : result;
  });
}

qon::result_t InstallerAccess::NotifyUiLoaded(std::uint32_t value) {
  const auto switches = qon::TryGetInterface<qon::IDiagnosticsSwitches>(ts_qon::GetSL());
  if (!switches) return kNoUserInterfaceLoad;
  switches->Report(kUserInterfaceLoad, value);
  return qon::sOk;
}

// Brings the report in line with the switch: 0 is reported while it is on, and the report is
// withdrawn while it is off. If the switch cannot be read, nothing changes and the result is still
// sOk.
qon::result_t InstallerAccess::RefreshUiLoadState() {
  const auto switches = qon::TryGetInterface<qon::IDiagnosticsSwitches>(ts_qon::GetSL());
  if (!switches) return kNoUserInterfaceLoad;
  bool isSet = false;
  if (!qon::QON_SUCCEEDED(switches->IsEnabled(kUserInterfaceLoad, isSet))) return qon::sOk;
  isSet ? switches->Report(kUserInterfaceLoad, 0) : switches->Withdraw(kUserInterfaceLoad);
  return qon::sOk;
}

// Only sOk means that news should be shown; any other success code sets show to 0. On an error
// show is not written.
qon::result_t InstallerAccess::ShouldShowNewsNotifications(std::uint32_t* show) {
  if (!show) return qon::eInvalidArgument;
  const qon::result_t result =
      Ask<INewsNotifications>([](auto& news) { return news.CheckNewsNotification(); });
  if (!qon::QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300,
                   BL_TRACE_TAG
                   "INewsNotifications is unavailable or "
                   "ShouldShowNewsNotifications was failed, error %terr",
                   result);
    return ts_qon::QonResultToTesselError(result);
  }
  *show = result == qon::sOk;
  return qon::sOk;
}

qon::result_t InstallerAccess::CheckHostsFile(tessel::cTextList* badLines) {
  if (!badLines) return qon::eInvalidArgument;
  // Collected apart and moved over only after a success, so a failure leaves the caller's list as
  // it was.
  std::vector<std::u16string> lines;
  const qon::result_t result =
      Ask<IHostFileController>([&](auto& hostsFile) { return hostsFile.CheckHostsFile(lines); });
  if (!qon::QON_SUCCEEDED(result)) return ts_qon::QonResultToTesselError(result);
  badLines->texts = std::move(lines);
  return qon::sOk;
}

qon::result_t InstallerAccess::CureHostsFile() {
  return ts_qon::QonResultToTesselError(
      Ask<IHostFileController>([](auto& hostsFile) { return hostsFile.CureHostsFile(); }));
}

qon::result_t InstallerAccess::ResetOhvCleanupNeed() {
  return ts_qon::QonResultToTesselError(Ask<IActiveDisinfectionManager>(
      [](auto& disinfection) { return disinfection.ResetOhvCleanupNeed(); }));
}

// A failure leaves what is loaded to Close.
qon::result_t InstallerSession::Init() {
  if (m_name.empty() || !m_core) return kNotPrepared;
  // Ends impersonation on this thread, so that the library is looked up and loaded with the rights
  // of the process and not with those of a client.
  windows::RevertToSelf();
  std::u16string path;
  if (GetProductRoot(path) < 0) {
    return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get ProductRoot");
  }
  while (qon::filesystem::EndsWithSeparator(path)) path.pop_back();
  m_library = windows::LoadLibrary(path + u"\\oxrinst.dll");
  if (!m_library) return Fail(kLibraryNotLoaded, BL_TRACE_TAG " - Failed to load oxrins");
  const auto getInstaller =
      windows::GetProcAddress<product::GetOXRInstaller>(m_library, "GetOXRInstaller");
  if (!getInstaller) {
    return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get GetOXRInstaller");
  }
  getInstaller(&m_installer);
  // The pointer alone tells whether there is an installer, which is why it is tested and not a
  // result of the call.
  if (!m_installer) return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get IOXRInstaller");
  // The installer receives a pointer to this session and must be released before the session is
  // destroyed. The UTF-8 name is a temporary that lasts only for this call.
  return m_installer->Initialize(this, qon::ToUtf8(m_name).c_str()) ? qon::sOk : qon::eUnspecified;
}

// The installer goes before the library, because the code of its Release lies in that library.
// Both members are emptied on the way, so a second call finds nothing left to free.
qon::result_t InstallerSession::Close() {
  windows::RevertToSelf();
  if (m_installer) std::exchange(m_installer, nullptr)->Release();
  if (m_library) windows::FreeLibrary(std::exchange(m_library, nullptr));
  return qon::sOk;
}

// Adds the init flag in the shared product data and then in the stored profile, and afterwards
// announces the migration, first by message and then to the installer. If the profile cannot be
// written, the former mode is put back in the product data. A failure after that point leaves both
// changes in place.
qon::result_t InstallerSession::SetInitMode() {
  windows::RevertToSelf();
  auto* core = dynamic_cast<BlCore*>(m_core);
  tessel::ITaskManager* tasks = core ? core->TaskManager() : nullptr;
  if (!m_installer || !tasks) return kNotPrepared;
  return Guarded([&] {
    tessel::cProductSettings settings;
    qon::result_t result = tasks->GetProfileInfo(tessel::profile::kProduct, settings);
    if (!qon::QON_SUCCEEDED(result)) return result;
    TraceFormatted(nullptr, 400, BL_TRACE_TAG "Set init mode");
    // The flag is added to the mode, and the bits already set in it stay.
    settings.InitMode |= tessel::BL_INITMODE_INIT;
    // The product first: it takes settings with a mode that it is not in for old ones.
    const std::uint32_t before = SetProductInitMode(*core, settings.InitMode);
    result = tasks->SetProfileInfo(tessel::profile::kProduct, settings);
    if (!qon::QON_SUCCEEDED(result)) {
      SetProductInitMode(*core, before);
      return result;
    }
    result = SendToRoot(tessel::kProductClass, tessel::kProductMigration);
    if (!qon::QON_SUCCEEDED(result)) {
      TraceFormatted(nullptr, 300, BL_TRACE_TAG "Failed to send pm_PRODUCT_MIGRATION: %terr",
                     result);
      return result;
    }
    if (!m_installer->OnProductMigration()) return qon::eUnspecified;
    // The migration needs no listener, so a 2 from the message becomes sOk, while other success
    // codes are passed on as they are.
    constexpr qon::result_t kNobodyListened = 2;
    return result == kNobodyListened ? qon::sOk : result;
  });
}

qon::result_t InstallerSession::GetTextList(std::uint32_t mode, tessel::cTextList* texts) {
  return QueryTexts(&product::IOXRInstaller::QueryTextList, mode, texts);
}
qon::result_t InstallerSession::GetTextList2(std::uint32_t mode, tessel::cTextList* texts) {
  return QueryTexts(&product::IOXRInstaller::QueryTextList2, mode, texts);
}

// Serves both list methods, which differ only in the installer method that the member pointer
// names. The target list is emptied before the question, so a refusal leaves it empty and not with
// old texts. Without a target the question is still asked, but nothing is copied.
qon::result_t InstallerSession::QueryTexts(Query query, std::uint32_t mode,
                                           tessel::cTextList* texts) {
  if (!m_installer) return kNotPrepared;
  windows::RevertToSelf();
  return Guarded([&] {
    if (texts) texts->texts.clear();
    product::IInstallerTexts* answer = nullptr;
    const bool isAnswered = (m_installer->*query)(ToInstallerMode(mode), &answer);
    // Takes over the list before the answer is checked, so that one which comes with a refusal is
    // released too.
    const std::unique_ptr<product::IInstallerTexts, ReleaseTexts> list(answer);
    if (!isAnswered) return qon::eUnspecified;
    const std::uint32_t count = list && texts ? list->GetCount() : 0;
    for (std::uint32_t i = 0; i < count; ++i) texts->texts.emplace_back(list->GetItem(i));
    return qon::sOk;
  });
}

// Severities 0 to 3 become the levels 600, 500, 400 and 300, so 3 is traced at 300; anything
// higher gets 500. The finished text is cut to 4096 characters and handed on as an argument, so
// percent signs in it are not read as a format again.
qon::result_t InstallerSession::Trace(std::uint32_t severity, const char16_t* format, ...) {
  constexpr std::uint32_t kLevels[] = {600, 500, 400, 300};
  va_list arguments;
  va_start(arguments, format);
  const std::u16string text = windows::FormatWide(format, arguments).substr(0, kLongestTrace);
  va_end(arguments);
  return TraceFormatted(nullptr, severity < std::size(kLevels) ? kLevels[severity] : 500,
                        BL_TRACE_TAG "COXRInstallerImpl::trace: %S", text.c_str());
}

// Both properties are needed by Init, and CreateSession sets them by way of this method.
qon::result_t InstallerSession::AccessProperty(tessel::PropertyId id,
                                               tessel::PropertyAccess& access) {
  switch (id) {
    case kName:
      return AccessText(m_name, access);
    case kCore:
      return AccessValue(m_core, access);
    default:
      return kUnknownProperty;
  }
}

}  // namespace bl
