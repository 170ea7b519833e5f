// Has the application control look at files before anybody uses them: it remembers what it finds.
// Executables that are not signed are asked about in the cloud reputation network as well.
#pragma once

#include <atomic>
#include <string>

#include "platform/product/module_info.h"
#include "platform/product/nyq_requester.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"
#include "platform/qon/tracer.h"

namespace app_ctrl::integrity_control {

class FolderWarmupProcessor {
 public:
  // Throws when a service is missing.
  explicit FolderWarmupProcessor(qon::IServiceLocator* locator);

  // Every file of a drive, and of others to which it links. Throws for one that cannot be opened.
  void ProcessFolder(const std::u16string& folder);
  void ProcessFile(const std::u16string& path);

  // Ends a walk after its present file. Any thread may call it.
  void Stop();
  bool IsStopped() const { return m_isStopped; }

 private:
  bool TryGetModuleInfoAndIo(const std::u16string& path,
                             qon::objptr_t<product::IModuleInfo>& moduleInfo,
                             qon::objptr_t<qon::IStream>& io) const;
  bool TryGetSignatureAndVersion(product::IModuleInfo& moduleInfo) const;
  void GetNyqInfo(const qon::objptr_t<qon::IStream>& io) const;
  bool Succeeded(const char* operation, const char* call, qon::result_t result) const;

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<product::IModuleInfoProvider> m_moduleInfoProvider;
  const qon::objptr_t<qon::IWeakService> m_requester;
  const qon::objptr_t<qon::IEnvironment> m_environment;
  std::atomic<bool> m_isStopped{false};
  const qon::objptr_t<product::IRequesterCallback> m_requesterCallback;
};

// Whether a file has the headers of a Windows executable.
bool IsPeFile(qon::IStream& io);

}  // namespace app_ctrl::integrity_control
