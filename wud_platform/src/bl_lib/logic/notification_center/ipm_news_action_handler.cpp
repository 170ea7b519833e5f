/*
 * Registers a component whose two methods succeed without doing any work.
 */
#include "ipm_news_action_handler.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor = Constructs<IpmNewsActionHandler>(0x257C1986);

}  // namespace bl::notification_center
