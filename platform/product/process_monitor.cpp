/*
 * Answers the process interfaces from the process records of the windows layer and the trust data
 * of the fake machine. Monitor looks up a record and wraps a copy in Process, which passes further
 * copies on to Application and Image. Names, paths and ids therefore stay as they were at the
 * lookup, while parent, termination and image attributes are asked for anew on each call. The
 * constants at the end offer the monitor, the tools and the assembler to the fake host.
 */
#include "platform/product/process_monitor.h"

#include "platform/testing/host_service.h"
#include "platform/testing/module_info.h"
#include "platform/testing/process_trust.h"
#include "platform/windows/machine.h"

namespace product {
namespace {

// A "no" is sFalse, a value apart from errors such as eNotFound, so callers have to compare with
// sOk.
constexpr result_t Answer(bool yes) { return yes ? qon::sOk : qon::sFalse; }

// Taking the value by copy leaves a member passed in intact, since just the copy is moved from.
// Raw pointers to new objects go the same way; whatever pointer the output held before is
// overwritten without being released.
template <class T, class Value>
result_t Give(T& out, Value value) {
  out = std::move(value);
  return qon::sOk;
}

class Image final : public qon::Object<IImage> {
 public:
  explicit Image(windows::Process process) : m_process(std::move(process)) {}
  result_t GetPath(std::u16string& path) override { return Give(path, m_process.imagePath); }
  result_t GetVersionTexts(VersionTexts& texts) override {
    // One text is enough for success: with a description but no product name the answer is sOk and
    // productName is empty. When both are empty, the caller's texts stay unchanged.
    if (m_process.description.empty() && m_process.productName.empty()) return qon::eNotFound;
    texts = {.description = m_process.description, .productName = m_process.productName};
    return qon::sOk;
  }
  result_t GetAttributes(std::uint32_t& attributes) override {
    // The lock has to last until the attribute is copied out, because the table belongs to the
    // shared machine. A path without an entry yields the table's default value and sOk, unlike
    // GetProcessFlags, which answers eNotFound.
    const windows::LockedMachine machine;
    return Give(attributes, machine->Part<fake::ProcessTrust>().attributes[m_process.imagePath]);
  }
  result_t GetModuleInfo(IModuleInfo** info) override {
    // Detach gives up the smart pointer's reference, so that the object outlives the temporary and
    // belongs to the caller.
    return Give(*info, fake::DescribeFile(m_process.imagePath).Detach());
  }

 private:
  windows::Process m_process;
};

class Application final : public qon::Object<IApplication> {
 public:
  explicit Application(windows::Process process) : m_process(std::move(process)) {}
  result_t GetId(std::uint32_t& id) override { return Give(id, m_process.applicationId); }
  result_t GetImage(IImage** image) override { return Give(*image, new Image(m_process)); }

 private:
  windows::Process m_process;
};

// Declared ahead because Process::GetParent needs it, while its body needs the complete class
// Process.
result_t FindProcess(std::uint32_t id, IProcess** out);

// A process as it was when it was asked for, but for its end.
class Process final : public qon::Object<IProcess> {
 public:
  explicit Process(windows::Process process) : m_process(std::move(process)) {}
  result_t GetPid(std::uint32_t& id) override { return Give(id, m_process.id); }
  result_t GetApplication(IApplication** out) override {
    return Give(*out, new Application(m_process));
  }
  result_t IsSandboxed() override { return Answer(m_process.sandboxed); }
  // Looks the parent up at the time of the call, so the answer is eNotFound once the machine has
  // no record of it.
  result_t GetParent(IProcess** parent) override { return FindProcess(m_process.parentId, parent); }
  result_t IsTerminated(std::uint32_t&) override {
    // The copy in m_process may be out of date, so the machine is asked again. A process without a
    // record counts as terminated, just like one that is marked so.
    const auto now = windows::FindProcess(m_process.id);
    return Answer(!now || now->terminated);
  }
  result_t GetUserSid(std::vector<std::uint8_t>& sid) override { return Give(sid, m_process.user); }

 private:
  windows::Process m_process;
};

// Finds terminated processes too, as long as the machine lists them. On eNotFound the output is
// not written.
result_t FindProcess(std::uint32_t id, IProcess** out) {
  auto process = windows::FindProcess(id);
  if (!process) return qon::eNotFound;
  *out = new Process(*std::move(process));
  return qon::sOk;
}

class Enumerator final : public qon::Object<IProcessEnumerator> {
 public:
  result_t Restart() override {
    // Takes a fresh list and drops the ended processes, which lookups by id still find. Resetting
    // the index has to go with it, as the new list may be shorter than the old position.
    m_processes = windows::GetProcesses();
    std::erase_if(m_processes, [](const windows::Process& process) { return process.terminated; });
    m_next = 0;
    return qon::sOk;
  }
  result_t Next(IProcess** process) override {
    // Stays at the end until the next Restart, so further calls keep answering sFalse.
    if (m_next == m_processes.size()) return qon::sFalse;
    *process = new Process(m_processes[m_next++]);
    return qon::sOk;
  }

 private:
  std::vector<windows::Process> m_processes;
  std::size_t m_next = 0;
};

class Monitor final : public qon::Object<IProcessMonitor> {
 public:
  result_t EnumerateProcesses(IProcessEnumerator** out) override {
    *out = new Enumerator;
    // A new enumerator has an empty list, and its first Next would answer sFalse; Restart fills it
    // before the caller gets it.
    return (*out)->Restart();
  }
  result_t GetProcess(std::uint64_t uniqueId, IProcess** out) override {
    // The list is not filtered here, so a terminated process can be found by its unique id as
    // well.
    for (windows::Process& process : windows::GetProcesses()) {
      if (process.uniqueId == uniqueId) return Give(*out, new Process(std::move(process)));
    }
    return qon::eNotFound;
  }
  result_t GetProcessByPid(std::uint32_t id, IProcess** out) override {
    return FindProcess(id, out);
  }
};

class Tools final : public qon::Object<IProcessTools> {
 public:
  result_t GetProcessFlags(std::uint32_t id, std::uint32_t& flags) override {
    // Held during the whole lookup, because "known" and "found" refer into the shared machine. The
    // use of find keeps an unknown id from being added to the table.
    const windows::LockedMachine machine;
    const auto& known = machine->Part<fake::ProcessTrust>().flags;
    const auto found = known.find(id);
    return found == known.end() ? qon::eNotFound : Give(flags, found->second);
  }
};

// The interface declares no operations, so there is nothing to override; the object just has to be
// there for who asks for it.
class Assembler final : public qon::Object<IApplicationControlAssembler> {};

// No code calls these by name. They are what makes the classes above available through the host's
// locator, from which the test gets its IProcessMonitor.
const fake::HostService<Monitor, IProcessMonitor> kMonitor;
const fake::HostService<Tools, IProcessTools> kTools;
const fake::HostService<Assembler, IApplicationControlAssembler> kAssembler;

}  // namespace
}  // namespace product
