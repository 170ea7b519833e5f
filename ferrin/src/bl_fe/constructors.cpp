#include "registration_table.h"
#include "wud_platform/src/bl_lib/logic/host/thread_pool_logic.h"

namespace bl {
namespace {

// The interfaces that a component needs stand in the order of its constructor's parameters.
const Constructor kConstructors[] = {
    Constructs<ThreadPool>(0x792B8838),
};

}  // namespace

std::span<const Constructor> Constructors() { return kConstructors; }

}  // namespace bl
