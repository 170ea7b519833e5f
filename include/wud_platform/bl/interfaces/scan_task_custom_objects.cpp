#include "wud_platform/bl/interfaces/scan_task_custom_objects.h"

QON_RECORD(bl::CustomScanObject)
