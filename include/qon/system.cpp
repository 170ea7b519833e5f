/*
 * Wraps calls to Windows and to the host's services so that failures come back as codes. ToError
 * and ToResult read the last error, so they have to follow directly on the call they judge. The
 * version getters share one remembered answer, folder searches run from OpenFolderSearch into
 * FileFind, and new objects come from a factory that is found through the locator.
 */
#include "qon/system.h"

#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "qon/filesystem.h"
#include "qon/sync.h"

namespace qon {
namespace {

// Windows takes shorter absolute paths as they stand.
constexpr std::size_t kLongPath = 247;

// Handles and pointers are passed as `success` too; a null one counts as failure.
std::uint32_t ToError(bool success) {
  return success ? windows::ERROR_SUCCESS : windows::GetLastError();
}

result_t ToResult(bool success) { return Win32ErrorToResult(ToError(success)); }

result_t GetVersionPart(std::uint32_t OsVersion::*part, std::uint32_t& out) {
  OsVersion version;
  const result_t result = GetOsVersion(version);
  // After a failure the caller's value is as it was.
  if (QON_SUCCEEDED(result)) out = version.*part;
  return result;
}

}  // namespace

result_t GetOsVersion(OsVersion& version) {
  static OncePerMachine<std::optional<OsVersion>> read;
  // The optional is itself the remembered value, so an empty one is kept like any other and a
  // failed read is not tried again on the same machine.
  const std::optional<OsVersion> known = read.Get([]() -> std::optional<OsVersion> {
    windows::OsVersion v;
    if (!windows::GetVersionEx(v)) return std::nullopt;
    // Service pack 1.2 becomes 1 | 2 << 16, which is 0x20001.
    const std::uint32_t servicePack = v.servicePackMajor | std::uint32_t{v.servicePackMinor} << 16;
    return OsVersion{v.major, v.minor, v.build, servicePack};
  });
  if (!known) return eUnspecified;
  version = *known;
  return sOk;
}

result_t GetOsVersionMajor(std::uint32_t& major) {
  return GetVersionPart(&OsVersion::major, major);
}
result_t GetOsVersionMinor(std::uint32_t& minor) {
  return GetVersionPart(&OsVersion::minor, minor);
}
result_t GetOsBuildNumber(std::uint32_t& build) { return GetVersionPart(&OsVersion::build, build); }

bool IsWow64(std::uint32_t processId) {
  const windows::ModuleHandle kernel = windows::GetModuleHandle(u"kernel32");
  if (!kernel) return false;
  // Looked up at run time, so that a kernel32 without the function gives a plain "no" instead of
  // keeping the program from loading.
  auto* const isWow64Process =
      windows::GetProcAddress<decltype(windows::IsWow64Process)>(kernel, "IsWow64Process");
  bool isWow64 = false;
  return isWow64Process && isWow64Process(processId, isWow64) && isWow64;
}

std::uint32_t GetModuleHandle(std::u16string_view name, windows::ModuleHandle& module) {
  module = windows::GetModuleHandle(name);
  return ToError(module);
}

std::uint32_t GetProcAddress(windows::ModuleHandle module, const char* name, void*& address) {
  address = windows::GetProcAddress(module, name);
  return ToError(address);
}

result_t GetModulePath(const void* address, std::u16string& path) {
  const windows::ModuleHandle module = windows::GetModuleHandleFromAddress(address);
  if (module) path = windows::GetModuleFileName(module);
  return ToResult(module);
}

result_t FileFind::Open(std::u16string_view folder) {
  // "C:\" becomes "C:\*" and "C:\a" becomes "C:\a\*", without a doubled backslash.
  const char16_t* const mask = folder.ends_with(u'\\') ? u"*" : u"\\*";
  return ToResult(m_search.FindFirst(std::u16string(folder) + mask, m_data));
}

result_t FileFind::Next() {
  if (m_search.FindNext(m_data)) return sOk;
  // Windows reports the end of the folder as an error; here it is an answer of its own, apart from
  // real failures.
  return windows::GetLastError() == windows::ERROR_NO_MORE_FILES ? sFalse : ToResult(false);
}

result_t FileFind::Close() { return ToResult(m_search.Close()); }

result_t OpenFolderSearch(FileFind& search, std::u16string_view folder) {
  // An absolute path of 246 characters still goes as it stands, one of 247 does not.
  const bool isShort = filesystem::IsAbsolutePath(folder) && folder.size() < kLongPath;
  if (folder.starts_with(u"\\\\") || isShort) return search.Open(folder);
  const std::u16string full = windows::GetFullPathName(folder);
  // Windows doesn't resolve relative parts behind this prefix, so the path has to be made full
  // first.
  return full.empty() ? ToResult(false) : search.Open(u"\\\\?\\" + full);
}

SubscriptionHandle::SubscriptionHandle(IEventSource* source, IObject* sink) {
  // When the source gives no subscription, the pointer stays empty and Cancel has nothing to do.
  source->Subscribe(sink, 0, m_subscription.Ref());
}

void SubscriptionHandle::Cancel() {
  // Taken out under the lock but cancelled outside of it: of two threads only one gets the
  // pointer, and a source that calls back into Cancel doesn't block on the lock.
  auto subscription = qon::TakeUnder(m_lock, m_subscription);
  if (subscription) subscription->Cancel();
}

result_t CreateObjectByClassId(IServiceLocator* locator, ClassId clsid, InterfaceId id,
                               void** out) {
  // Both pointers give up their references on return, whichever step fails, and the caller gets
  // the code of that step.
  objptr_t<IObjectFactoryRegistry> registry;
  result_t result = GetInterface(locator, registry);
  if (!QON_SUCCEEDED(result)) return result;
  objptr_t<IObjectFactory> factory;
  result = registry->GetFactory(clsid, factory.Ref());
  return QON_SUCCEEDED(result) ? factory->CreateInstance(locator, id, out) : result;
}

void RemoveBraces(std::string& text) {
  std::erase_if(text, [](char c) { return c == '{' || c == '}'; });
}

std::u16string GetSetupName() { return u"Setup"; }

}  // namespace qon
