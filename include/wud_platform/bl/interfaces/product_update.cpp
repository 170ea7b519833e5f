#include "wud_platform/bl/interfaces/product_update.h"

QON_RECORD(bl::InstallResultBalloonData)
