// Does with the module what a service host does: loads it through its exported functions, gives it
// the host's objects, lets it start, starts the protection, and stops it again. What the product
// stores lies in a folder that is named at the end; the next start finds it there.
#include <dlfcn.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "host/balloons.h"
#include "host/component_times.h"
#include "host/content.h"
#include "host/crashes.h"
#include "host/notifications.h"
#include "host/reports.h"
#include "host/statistics.h"
#include "platform/qon/service_locator.h"
#include "platform/tessel/property.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/task_services.h"
#include "platform/testing/tessel.h"
#include "platform/windows/path.h"
#include "platform/windows/power_status.h"
#include "wud_platform/bl/bl_core.h"

namespace {

// Takes the second field of statm, the resident set in pages, and turns it into megabytes: 5120
// pages of 4096 bytes give 20. The total has to be read first only because it stands before it. An
// unreadable file gives 0.
double MegabytesHeld() {
  std::ifstream file("/proc/self/statm");
  double total = 0, resident = 0;
  file >> total >> resident;
  return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

std::string ReadFile(const std::filesystem::path& path) {
  std::ostringstream content;
  // The stream buffer is copied whole, line ends included. A file that is empty or cannot be
  // opened gives an empty string, not an error.
  content << std::ifstream(path).rdbuf();
  return content.str();
}

// Says what happens and lets it happen. False when it goes wrong.
template <class Action>
bool Tell(const char* event, Action action) {
  std::printf("\n%s\n", event);
  const qon::result_t result = action();
  // Only sOk itself counts as success here. A positive code, which Start and Stop of the module
  // let pass as not negative, is printed as a failure too.
  if (result != qon::sOk) std::printf("  FAILED: 0x%08x\n", static_cast<unsigned>(result));
  return result == qon::sOk;
}

// What goes wrong keeps nothing else from happening.
bool LiveThroughTheDay(fake::Host& host, fake::Tessel& tessel, fake::TaskManager& tasks) {
  bool isGood =
      Tell("The user accepts the licence agreement and switches a guard off for a moment.",
           [&] { return ShowBalloons(host, tessel, tasks); });
  // `&=` always evaluates its right side, so each step runs even after an earlier one has failed;
  // `&&` would skip the rest.
  isGood &= Tell("A scan finds a threat, and the network is attacked. The reports remember:",
                 [&] { return ShowReports(host, tasks); });
  isGood &= Tell("The user is told of the threat and has it treated.",
                 [&] { return ShowThreat(host, tessel); });
  isGood &= Tell("The databases have grown old, and the user updates them.",
                 [&] { return ShowUpdate(host, tasks); });
  isGood &= Tell("There are news for the user.", [&] { return ShowContent(host); });
  isGood &= Tell("What happens is told to the product's makers, if the user agrees.",
                 [&] { return ShowStatistics(host, tessel); });
  isGood &= Tell("A program of the product crashes.", [&] { return ShowCrash(host, tessel); });
  return isGood;
}

// The loaded module, driven through its exported functions.
class Module {
 public:
  Module(void* library, fake::Host& host, fake::Tessel& tessel, fake::TaskManager& tasks)
      : m_library(library), m_host(host), m_tessel(tessel), m_tasks(tasks) {}

  // The order matters: the core is created by class id from the root object, so the plugin has to
  // be attached first, and the core gets its properties before Init. A negative result of Init is
  // returned without starting the tasks; otherwise the result of the task manager's start counts.
  qon::result_t Start() {
    m_host.SetModule(Find<qon::GetObjectFactory>("qonGetObjectFactory"));
    m_tessel.Attach(Find<tessel::PluginEntry>("TesselPluginEntry"), m_library);
    m_core = m_tessel.Root().CreateObject(bl::BlCore::kClassId);
    tessel::SetValue(*m_core, bl::BlCore::kTaskManager,
                     static_cast<tessel::ITaskManager*>(&m_tasks));
    // One plain object serves both as message source and as product states.
    tessel::SetValue(*m_core, bl::BlCore::kMessageSource, &m_messageSource);
    tessel::SetValue(*m_core, bl::BlCore::kProductStates, &m_messageSource);
    const qon::result_t result = m_core->Init();
    m_tasks.SetCore(m_core.get());
    return result < 0 ? result : m_tasks.Start();
  }

  // Succeeds when nothing of the module is in use any more.
  qon::result_t Stop() {
    // Undoes Start backwards. The tasks are prepared while the core still exists, and the task
    // manager forgets the core before it is destroyed, so that it keeps no dangling pointer.
    const qon::result_t result = m_tasks.PrepareToStop();
    m_tasks.SetCore(nullptr);
    m_tessel.Destroy(std::move(m_core));
    m_tessel.Detach(Find<tessel::PluginEntry>("TesselPluginEntry"));
    m_host.SetModule(nullptr);
    // The module is asked last, when the core, the plugin and the factory have been given up;
    // asked earlier, it would still be in use. A failure to prepare the tasks takes precedence
    // over its answer.
    return result < 0 ? result : Find<qon::result_t (*)()>("qonCanUnloadModule")();
  }

 private:
  template <class Function>
  Function Find(const char* name) const {
    // Nothing checks the cast: the caller has to name the exact type of the exported function.
    return reinterpret_cast<Function>(dlsym(m_library, name));
  }

  // Borrowed: Run opens the library and closes it after Stop.
  void* const m_library;
  fake::Host& m_host;
  fake::Tessel& m_tessel;
  fake::TaskManager& m_tasks;
  // Stands before m_core so that it is destroyed after it, for the core is given its address.
  tessel::Object m_messageSource;
  std::unique_ptr<tessel::Object> m_core;
};

int Run(const std::filesystem::path& path, const std::filesystem::path& data) {
  std::filesystem::create_directories(data / "C");
  windows::SetDriveRoot(data.string());
  const std::filesystem::path profiles = data / "profiles", traces = data / "traces.txt";
  // Must be asked before the end of Run, which writes this file and so makes the next start in the
  // same folder a later one.
  const bool isFirstStart = !exists(profiles);

  fake::Machine machine;
  fake::Host host;
  host.Get<fake::SystemInfo>().isOnBattery = windows::RunsOnBattery();
  fake::Tessel tessel(host.Locator());
  // Built from the objects above it. Locals are destroyed in reverse, so the task manager goes
  // before the host and the Tessel it refers to.
  fake::TaskManager tasks(tessel, host.calls);
  fake::ServeTasks(host, tasks);
  if (!isFirstStart && tasks.Load(ReadFile(profiles)) < 0) {
    std::printf("The stored profiles cannot be read; the product starts with its own.\n");
  }
  const auto times = qon::MakeObject<ComponentTimes>(host.tracer);
  // Registered before the library is loaded, since the count and the times printed after the start
  // come from this object.
  host.Register<qon::ITracer>(times);

  const auto begin = std::chrono::steady_clock::now();
  // RTLD_NOW resolves all symbols at once, so an unresolved function shows up here and not in the
  // middle of the day. The clock already runs, so the time printed includes the loading.
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    std::printf("The module cannot be loaded: %s\n", dlerror());
    // Leaves before the profiles are written, so a first start that fails here is a first start
    // again next time.
    return 1;
  }
  Module module(library, host, tessel, tasks);
  const char* start = isFirstStart ? "The product starts for the first time."
                                   : "The product starts again, with what it stored before.";
  bool isGood = Tell(start, [&] { return module.Start(); });
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
  // A successful Start is not enough: the task itself has to be running.
  isGood = isGood && tasks.State("Protection") == tessel::kTaskRunning;
  if (isGood) {
    std::printf("  Protection runs after %.0f ms, with %zu components in %.0f MB. The slowest:\n",
                time.count(), times->Count(), MegabytesHeld());
    times->Print(5);
    host.WaitForTasks();
    isGood = LiveThroughTheDay(host, tessel, tasks);
  } else {
    std::printf("  PROTECTION DOES NOT RUN: state 0x%x\n", tasks.State("Protection"));
  }

  // Also done when the start failed, because Start may have attached the plugin and created the
  // core by then, and both need the library's code until they are gone.
  isGood &= Tell("The machine shuts down.", [&] { return module.Stop(); });
  dlclose(library);
  // RTLD_NOLOAD loads nothing and gives a handle only if the library is still resident, which
  // after dlclose means that something else holds it.
  if (dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD)) {
    std::printf("  THE MODULE STAYS IN MEMORY\n");
    isGood = false;
  }
  // Saved after the stop and whatever the outcome; the old content is replaced.
  std::ofstream(profiles) << tasks.Save();
  std::ofstream(traces) << host.tracer->Text();
  std::printf(isGood ? "  The product has stopped and left nothing in memory.\n"
                     : "\nSOMETHING WENT WRONG on this day.\n");
  std::printf("  Its data are in %s, what it traced in traces.txt there.\n", data.c_str());
  return isGood ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  // The library is looked for beside the executable, whatever the current directory is, while a
  // relative data folder is taken from the current directory.
  const auto program = std::filesystem::canonical("/proc/self/exe");
  const std::filesystem::path data = argc > 1 ? argv[1] : "out/product";
  return Run(program.parent_path() / "libbl_fe.so", std::filesystem::absolute(data));
}
