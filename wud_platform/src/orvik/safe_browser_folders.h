// The protected browser keeps files of each user in a folder of its own, which only that user may
// open, and which the host intrusion prevention keeps other programs out of.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "platform/tessel/records/hips_settings.h"

namespace bl::orvik {

using qon::result_t;

std::u16string GetSafeBrowserTraceFolder(qon::IServiceLocator* locator);
std::u16string GetUserSafeBrowserTraceFolder(qon::IServiceLocator* locator,
                                             const std::u16string& userSid);

// Makes the folder unless the user has it. Another user may have put something in its place, which
// goes: he could always open it. Failures are traced.
void EnsureUserFolder(qon::ITracer* tracer, const std::u16string& folder,
                      const std::u16string& userSid);
// Gives each user the folder that bears his SID: all the first time, later those that an older
// version has left to the system, or open to others. Failures are traced.
void AdjustProfileFolders(qon::ITracer* tracer, const std::u16string& traceFolder,
                          bool isFirstTime);

// Adds the folder's files to the resources that are guarded; those that are there already follow
// the folder. Without the group for them, which comes with the product's rules, nothing changes.
void ApplyHipsProtection(qon::ITracer* tracer, tessel::CHipsSettings& settings,
                         const std::u16string& traceFolder);

}  // namespace bl::orvik
