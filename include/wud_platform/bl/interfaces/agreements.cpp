#include "wud_platform/bl/interfaces/agreements.h"

QON_RECORD(bl::AgreementInfo)
