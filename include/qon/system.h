// Small helpers over Windows and over the host's services. They answer result codes unless they say
// otherwise.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/qon/service_locator.h"
#include "platform/windows/file.h"
#include "platform/windows/library.h"
#include "platform/windows/machine.h"
#include "qon/object.h"

namespace qon {

// Something that is worked out on first use and holds for as long as the process runs. A test that
// sets up another machine has it worked out again.
template <class T>
class OncePerMachine {
 public:
  template <class WorkOut>
  T Get(WorkOut workOut) {
    std::scoped_lock lock(m_lock);
    const std::uint64_t machine = windows::GetMachineNumber();
    if (!m_value || m_machine != machine) {
      m_value = workOut();
      m_machine = machine;
    }
    return *m_value;
  }

 private:
  std::mutex m_lock;
  std::uint64_t m_machine = 0;
  std::optional<T> m_value;
};

// The version of Windows is read once; when that fails, it has failed for good.
struct OsVersion {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  std::uint32_t build = 0;
  // The major number in the low half, the minor one in the high half.
  std::uint32_t servicePack = 0;
};
result_t GetOsVersion(OsVersion& version);
result_t GetOsVersionMajor(std::uint32_t& major);
result_t GetOsVersionMinor(std::uint32_t& minor);
result_t GetOsBuildNumber(std::uint32_t& build);

// True only when Windows says so: a failure, too, means no.
bool IsWow64(std::uint32_t processId);

// These two answer Win32 errors. The empty name is that of the program.
std::uint32_t GetModuleHandle(std::u16string_view name, windows::ModuleHandle& module);
std::uint32_t GetProcAddress(windows::ModuleHandle module, const char* name, void*& address);
// The file that holds the code at an address.
result_t GetModulePath(const void* address, std::u16string& path);

// An entry of a folder. A junction or another link is neither a file nor a directory.
struct FindData : windows::EntryData {
  bool IsDirectory() const { return Is(true, false); }
  bool IsFile() const { return Is(false, false); }
  bool IsDirectoryReparsePoint() const { return Is(true, true); }
  bool IsFileReparsePoint() const { return Is(false, true); }

 private:
  bool Is(bool directory, bool link) const {
    return directory == !!(attributes & windows::FILE_ATTRIBUTE_DIRECTORY) &&
           link == !!(attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT);
  }
};

// Goes through the entries of a folder, "." and ".." among them. Open reads the first one.
class FileFind {
 public:
  result_t Open(std::u16string_view folder);
  // 1 at the end.
  result_t Next();
  result_t Close();
  const FindData& Current() const { return m_data; }
  const std::u16string& GetName() const { return m_data.name; }
  static bool IsDotOrDotDot(std::u16string_view name) { return name == u"." || name == u".."; }

 private:
  windows::FileSearch m_search;
  FindData m_data;
};

// Opens the search in the form that Windows needs for long paths.
result_t OpenFolderSearch(FileFind& search, std::u16string_view folder);

// What an event source gives a subscriber.
struct ISubscription : IObject {
  virtual result_t Unused() { return eNotImplemented; }
  virtual result_t Cancel() { return eNotImplemented; }
};
struct IEventSource : IObject {
  virtual result_t Subscribe(IObject* sink, std::uint32_t flags, ISubscription** out) {
    return eNotImplemented;
  }
};

// Holds one subscription until it is cancelled, by whichever thread.
class SubscriptionHandle {
 public:
  SubscriptionHandle(IEventSource* source, IObject* sink);
  SubscriptionHandle(const SubscriptionHandle&) = delete;
  // A second call does nothing.
  void Cancel();

 private:
  std::mutex m_lock;
  objptr_t<ISubscription> m_subscription;
};

// The service that answers `I`; the form of GetInterface that doesn't throw.
template <class I>
result_t GetInterface(IServiceLocator* locator, objptr_t<I>& out, ClassId clsid = 0) {
  return locator->GetService(I::iid, clsid, out.RefVoid());
}

// A new object of one of the host's classes.
result_t CreateObjectByClassId(IServiceLocator* locator, ClassId clsid, InterfaceId id, void** out);
template <class I>
result_t CreateObjectByClassId(IServiceLocator* locator, ClassId clsid, objptr_t<I>& out) {
  return CreateObjectByClassId(locator, clsid, I::iid, out.RefVoid());
}

// Whether the process is being checked by the application verifier.
inline bool IsApplicationVerifierEnabled() { return windows::GetGlobalFlags() & 0x100; }

// Takes out every "{" and "}", wherever they stand.
void RemoveBraces(std::string& text);
std::u16string GetSetupName();

}  // namespace qon
