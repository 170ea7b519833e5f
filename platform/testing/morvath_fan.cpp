/*
 * Offers the membership and the source of its change events to the host as two separate services.
 */
#include "platform/testing/morvath_fan.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<MorvathFan, product::IMorvathFanSettings> kSettings;
const HostService<MorvathFanEvents, product::IMorvathFanSettingsEventsSource> kEvents;
}  // namespace

MorvathFan::MorvathFan() = default;
MorvathFan::~MorvathFan() = default;

}  // namespace fake
