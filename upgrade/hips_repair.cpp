#include "upgrade/hips_repair.h"

namespace bl::upgrade {

// The ids hold as they are: this product has no settings yet that another version has made.
void RepairHipsSettings(tessel::CHipsSettings&, qon::RecordRef) {}

}  // namespace bl::upgrade
