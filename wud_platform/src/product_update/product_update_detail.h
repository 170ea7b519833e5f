#pragma once

#include "qon/record.h"

namespace bl::product_update {

// Never fails: what goes wrong is traced in place of the record.
void TraceAsXml(qon::RecordRef record);

}  // namespace bl::product_update
