// One run of an update of the content: asks the server what the product shall hold, and brings the
// downloaded content to that state. The content service starts the runs, one at a time.
#pragma once

#include <vector>

#include "content_exchange.h"
#include "content_folders.h"
#include "content_updates.h"
#include "platform/qon/service_locator.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl::ipm {

struct ContentUpdateSettings {
  std::vector<ContentReference> known;  // what the product holds of the downloaded content
  ContentFolders folders;
  qon::objptr_t<qon::IServiceLocator> locator;
  qon::objptr_t<IUpdateContentTaskObserver> observer;
  qon::objptr_t<IIpmParametersConfigurator> parameters;
  qon::objptr_t<IPersistentStorage> storage;
};

struct IContentUpdate : qon::IObject {
  // Once. The pool holds the update until it has run. The observer hears of nothing after a failure
  // of this.
  virtual qon::result_t Start(IThreadPool* pool) { return qon::eNotImplemented; }
  // Lets a run end early and in silence.
  virtual qon::result_t Stop() { return qon::eNotImplemented; }
  // Fails the run if the server has not answered yet.
  virtual qon::result_t GiveUpOnServer() { return qon::eNotImplemented; }
};

qon::objptr_t<IContentUpdate> CreateContentUpdate(ContentUpdateSettings settings);

}  // namespace bl::ipm
