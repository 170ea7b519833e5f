/*
 * Checks the process interfaces against a fake machine with a chain of three processes: the
 * current one, its child 88 and the terminated grandchild 89. It enumerates first, then climbs
 * from 89 up to the current process by GetParent.
 */
#include "platform/product/process_monitor.h"

#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "qon/exception.h"

namespace product {
namespace {

TEST(ProcessMonitor, ShowsTheProcessesOfTheMachine) {
  fake::Machine machine;
  // A parent that the machine already knows, so that the climb ends at a known id.
  const std::uint32_t self = windows::GetCurrentProcessId();
  machine->processes.push_back(
      {.id = 88, .parentId = self, .imagePath = u"C:\\a.exe", .sandboxed = true});
  // The enumeration has to skip this one, although GetProcessByPid must still find it.
  machine->processes.push_back({.id = 89, .parentId = 88, .terminated = true});
  fake::Host host;
  const auto monitor = qon::GetInterface<IProcessMonitor>(host.Locator());

  qon::objptr_t<IProcessEnumerator> processes;
  ASSERT_EQ(monitor->EnumerateProcesses(processes.Ref()), qon::sOk);
  // "last" keeps the latest process, because the Next that ends the loop delivers none. It ends up
  // as 88, the last one added that still runs.
  qon::objptr_t<IProcess> process, last;
  while (processes->Next(process.Ref()) == qon::sOk) last = process;
  qon::objptr_t<IApplication> application;
  qon::objptr_t<IImage> image;
  std::u16string path;
  ASSERT_EQ(last->GetApplication(application.Ref()), qon::sOk);
  ASSERT_EQ(application->GetImage(image.Ref()), qon::sOk);
  ASSERT_EQ(image->GetPath(path), qon::sOk);
  EXPECT_EQ(path, u"C:\\a.exe");

  // Serves as the unused exit code at first and receives the process id at the end.
  std::uint32_t id = 0;
  ASSERT_EQ(monitor->GetProcessByPid(89, process.Ref()), qon::sOk);
  EXPECT_EQ(process->IsTerminated(id), qon::sOk);
  ASSERT_EQ(process->GetParent(last.Ref()), qon::sOk);
  EXPECT_EQ(last->IsSandboxed(), qon::sOk);
  EXPECT_EQ(last->IsTerminated(id), qon::sFalse);
  ASSERT_EQ(last->GetParent(process.Ref()), qon::sOk);
  EXPECT_EQ(process->GetPid(id), qon::sOk);
  EXPECT_EQ(id, self);
  // No process 90 was added, so the lookup has to fail.
  EXPECT_EQ(monitor->GetProcessByPid(90, process.Ref()), qon::eNotFound);
}

}  // namespace
}  // namespace product
