// The application control's view of the running programs.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/product/application_info.h"
#include "qon/object.h"

namespace product {

using qon::result_t;

// The operations that answer "yes" or "no" do so with 0 or 1.

// An image signed by the maker of the product.
inline constexpr std::uint32_t kImageSigned = 1u << 2;

// A declaration is enough here, since just a pointer to a pointer is used. Who calls methods of
// IModuleInfo has to include module_info.h.
struct IModuleInfo;
struct IImage : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2F;
  // Holds the place of method 3, which makes GetPath the fourth. The order of the declarations is
  // part of the interface.
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t GetPath(std::u16string& path) { return qon::eNotImplemented; }
  virtual result_t GetVersionTexts(VersionTexts& texts) { return qon::eNotImplemented; }
  virtual result_t GetAttributes(std::uint32_t& attributes) { return qon::eNotImplemented; }
  // Of its file.
  virtual result_t GetModuleInfo(IModuleInfo** info) { return qon::eNotImplemented; }
};
struct IApplication : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2E;
  // The path of a process's program takes three steps: IProcess::GetApplication, GetImage here,
  // then IImage::GetPath.
  virtual result_t GetId(std::uint32_t& id) { return qon::eNotImplemented; }
  virtual result_t GetImage(IImage** image) { return qon::eNotImplemented; }
};
struct IProcess : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2D;
  // The reserved methods keep the numbering, which starts with 3: GetPid is 4, GetApplication 5,
  // IsSandboxed 6, GetParent 8, IsTerminated 10 and GetUserSid 12.
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t GetPid(std::uint32_t& id) { return qon::eNotImplemented; }
  virtual result_t GetApplication(IApplication** application) { return qon::eNotImplemented; }
  // The answer is the result itself. The default eNotImplemented is neither "yes" nor "no", so a
  // test for "not 0" would not be enough to conclude "no".
  virtual result_t IsSandboxed() { return qon::eNotImplemented; }
  virtual result_t Reserved7() { return qon::eNotImplemented; }
  virtual result_t GetParent(IProcess** parent) { return qon::eNotImplemented; }
  virtual result_t Reserved9() { return qon::eNotImplemented; }
  // Whether the process has ended is told by the result, not by the exit code.
  virtual result_t IsTerminated(std::uint32_t& exitCode) { return qon::eNotImplemented; }
  virtual result_t Reserved11() { return qon::eNotImplemented; }
  virtual result_t GetUserSid(std::vector<std::uint8_t>& sid) { return qon::eNotImplemented; }
};
struct IProcessEnumerator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2C;
  // Goes back to the start. An enumerator from EnumerateProcesses has been restarted already, so a
  // first pass can begin with Next.
  virtual result_t Restart() { return qon::eNotImplemented; }
  // Other than 0 after the last one.
  virtual result_t Next(IProcess** process) { return qon::eNotImplemented; }
};
struct IProcessMonitor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5553FB2B;
  virtual result_t EnumerateProcesses(IProcessEnumerator** out) { return qon::eNotImplemented; }
  // By the id that no other process gets again.
  virtual result_t GetProcess(std::uint64_t uniqueId, IProcess** out) {
    return qon::eNotImplemented;
  }
  // Windows gives a process id to a new process after the old one has gone, so this finds
  // whichever process has the id now. To get hold of one certain process, use GetProcess.
  virtual result_t GetProcessByPid(std::uint32_t id, IProcess** out) {
    return qon::eNotImplemented;
  }
};

// What the driver knows of a process.
struct IProcessTools : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x80B0D975;
  // A single bit, 0x8000, to be tested with "&", as other flags may be set beside it.
  static constexpr std::uint32_t kSignatureVerified = 1u << 15;
  // Takes the process id, not the unique one. The implementation in process_monitor.cpp answers
  // eNotFound for an id without flags.
  virtual result_t GetProcessFlags(std::uint32_t id, std::uint32_t& flags) {
    return qon::eNotImplemented;
  }
};

struct IApplicationControlAssembler : qon::IObject {
  // With nothing but an id, the interface can be asked for but offers no operation beyond those of
  // IObject.
  static constexpr qon::InterfaceId iid = 0x79DDA126;
};

}  // namespace product
