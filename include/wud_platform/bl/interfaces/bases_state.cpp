#include "wud_platform/bl/interfaces/bases_state.h"

QON_RECORD(bl::BasesReducedBalloonInfo)
