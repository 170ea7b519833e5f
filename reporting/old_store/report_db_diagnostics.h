// Deletes the files of the older store of reports, so that it begins anew.
#pragma once

#include "platform/qon/service_locator.h"

namespace bl {

// Leaves what is no part of it: files of the extension "rpt", and folders named "Database".
qon::result_t DeleteReportDbFiles(qon::IServiceLocator* locator);

}  // namespace bl
