#include "wud_platform/bl/interfaces/client_identity.h"

QON_RECORD(bl::ClientIdentity)
