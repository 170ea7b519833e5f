// The downloaded setup program of a new version, and the folder that it lies in. It runs with the
// service's rights, so that it is started only from a folder in which nobody else can create
// anything, and only as the maker has signed it.
#pragma once

#include <functional>
#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/stream.h"
#include "platform/qon/tracer.h"

namespace bl::product_update {

std::u16string GetSetupFolder(qon::IServiceLocator* locator);
std::u16string GetSetupPath(qon::IServiceLocator* locator);

// Whether the folder is there as MakeSetupFolder has left it.
bool IsSetupFolderSafe(qon::IServiceLocator* locator);
// Removes whatever is in its place. Throws when that is impossible.
void MakeSetupFolder(qon::IServiceLocator* locator);

// Gives the program, which nobody can change while the stream lives. "Invalid signature" means that
// there is none to be started: one that was refused is deleted. "Not ready" means that it could not
// be checked, and may be as good as ever. A check that nobody wants any more ends like that.
qon::result_t HoldTrustedSetup(qon::IServiceLocator* locator, qon::ITracer* tracer,
                               const std::function<bool()>& isWanted,
                               qon::objptr_t<qon::IStream>& program);

}  // namespace bl::product_update
