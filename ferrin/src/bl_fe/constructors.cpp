#include "registration_table.h"
#include "wud_platform/src/bl_lib/logic/host/thread_pool_logic.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"

namespace bl {
namespace {

// The interfaces that a component needs stand in the order of its constructor's parameters.
const Constructor kConstructors[] = {
    Constructs<ProductStatesProvider>(0xE6B8592C),
    Constructs<ThreadPool>(0x792B8838),
};

}  // namespace

std::span<const Constructor> Constructors() { return kConstructors; }

}  // namespace bl
