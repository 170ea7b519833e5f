/*
 * Registers TicketProvider under its id; its header holds the rest.
 */
#include "ticket_provider.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<TicketProvider>(0xDE3809FD);

}  // namespace bl
