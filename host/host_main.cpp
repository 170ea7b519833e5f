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
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/task_services.h"
#include "platform/testing/tessel.h"
#include "platform/windows/path.h"
#include "platform/windows/power_status.h"

namespace {

constexpr std::uint32_t kCoreClass = 43;

double MegabytesHeld() {
  std::ifstream file("/proc/self/statm");
  double total = 0, resident = 0;
  file >> total >> resident;
  return resident * static_cast<double>(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// Runs a step and shows its result and what it cost.
template <class Action>
bool Step(const char* name, Action action) {
  const auto begin = std::chrono::steady_clock::now();
  const qon::result_t result = action();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - begin;
  std::printf("  %-34s %8.1f ms   %6.1f MB held", name, time.count(), MegabytesHeld());
  if (result != 0) std::printf("   result 0x%08x", static_cast<unsigned>(result));
  std::printf("\n");
  return result >= 0;
}

// The module traces each item of the product's state that comes and goes, each component and what
// fails.
class TraceReader {
 public:
  explicit TraceReader(fake::Tracer& tracer) : m_tracer(tracer) {}

  void ShowStateChanges() {
    const auto lines = m_tracer.Lines();
    m_tracer.Clear();
    for (const auto& [level, line] : lines) {
      if (level <= kFailures) std::printf("    ! %s\n", line.c_str());
      for (const char* change : {" appeared", " disappeared"}) {
        if (line.ends_with(change))
          std::printf("    %s\n", line.substr(line.rfind('\t') + 1).c_str());
      }
      m_components += line.find("Creating logic ") != line.npos && !line.ends_with(kEnvironment);
    }
  }
  int Components() const { return m_components; }

 private:
  static constexpr std::uint32_t kFailures = 300;
  static constexpr const char* kEnvironment = "(clsid 0x5ae82666)";  // made like a component

  fake::Tracer& m_tracer;
  int m_components = 0;
};

std::string ReadFile(const std::filesystem::path& path) {
  std::ostringstream content;
  content << std::ifstream(path).rdbuf();
  return content.str();
}

int Run(const std::filesystem::path& library, const std::filesystem::path& data) {
  std::filesystem::create_directories(data / "C");
  windows::SetDriveRoot(data.string());
  const std::filesystem::path profiles = data / "profiles";
  const bool isFirstStart = !exists(profiles);
  std::printf(isFirstStart ? "The first start of the product.\n"
                           : "The product was here before.\n");

  fake::Machine machine;
  fake::Host host;
  host.Get<fake::SystemInfo>().isOnBattery = windows::RunsOnBattery();
  fake::Tessel tessel(host.Locator());
  fake::TaskManager tasks(tessel, host.calls);
  fake::ServeTasks(host, tasks);
  if (!isFirstStart && tasks.Load(ReadFile(profiles)) < 0) {
    std::printf("The stored profiles cannot be read; the product starts with its own.\n");
  }
  TraceReader traces(*host.tracer);
  const auto times = qon::MakeObject<ComponentTimes>(host.tracer);
  host.Register<qon::ITracer>(times);
  tessel::Object messageSource;
  std::unique_ptr<tessel::Object> core;

  const auto begin = std::chrono::steady_clock::now();
  void* module = nullptr;
  const bool loaded = Step("load the module", [&]() -> qon::result_t {
    module = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
    return module ? qon::sOk : qon::eModuleNotFound;
  });
  if (!loaded) {
    std::printf("%s\n", dlerror());
    return 1;
  }
  const auto entry = reinterpret_cast<tessel::PluginEntry>(dlsym(module, "TesselPluginEntry"));
  const auto canUnload = reinterpret_cast<qon::result_t (*)()>(dlsym(module, "qonCanUnloadModule"));
  host.SetModule(reinterpret_cast<qon::GetObjectFactory>(dlsym(module, "qonGetObjectFactory")));

  bool succeeded = Step("initialise, create all components", [&] {
    tessel.Attach(entry, module);
    core = tessel.Root().CreateObject(kCoreClass);
    tessel::SetValue(*core, 0x23201000, static_cast<tessel::ITaskManager*>(&tasks));
    tessel::SetValue(*core, 0x23201001, &messageSource);
    tessel::SetValue(*core, 0x23201009, &messageSource);
    const qon::result_t result = core->Init();
    tasks.SetCore(core.get());
    return result;
  });
  traces.ShowStateChanges();
  succeeded = succeeded && Step("start up, start the protection", [&] { return tasks.Start(); });
  const std::chrono::duration<double, std::milli> start = std::chrono::steady_clock::now() - begin;
  host.WaitForTasks();
  traces.ShowStateChanges();
  std::printf("  protection is in state 0x%x after %.1f ms, with %d components; the slowest:\n",
              tasks.State("Protection"), start.count(), traces.Components());
  times->Print(5);
  succeeded = succeeded &&
              Step("tell of events, read their reports", [&] { return ShowReports(host, tasks); });
  succeeded = succeeded &&
              Step("show the user the balloons", [&] { return ShowBalloons(host, tessel, tasks); });
  succeeded = succeeded && Step("find a threat, list notifications",
                                [&] { return ShowNotifications(host, tessel); });
  succeeded = succeeded &&
              Step("tell of events, send statistics", [&] { return ShowStatistics(host, tessel); });
  succeeded = succeeded && Step("ask the server for content", [&] { return ShowContent(host); });
  succeeded = succeeded && Step("crash, report it", [&] { return ShowCrash(host, tessel); });

  Step("prepare to stop", [&] { return tasks.PrepareToStop(); });
  traces.ShowStateChanges();
  Step("close", [&] {
    tasks.SetCore(nullptr);
    tessel.Destroy(std::move(core));
    tessel.Detach(entry);
    host.SetModule(nullptr);
    return canUnload();
  });
  Step("unload the module", [&]() -> qon::result_t {
    dlclose(module);
    return dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD) ? qon::eUnexpected : qon::sOk;
  });
  std::ofstream(profiles) << tasks.Save();
  std::printf("The product's data are in %s\n", data.c_str());
  return succeeded ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  const auto program = std::filesystem::canonical("/proc/self/exe");
  const std::filesystem::path data = argc > 1 ? argv[1] : "out/product";
  return Run(program.parent_path() / "libbl_fe.so", std::filesystem::absolute(data));
}
