#include "wud_platform/bl/interfaces/product_state_balloon.h"

QON_RECORD(bl::ProductStateBalloonInfo)
