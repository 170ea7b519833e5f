#include "wud_platform/bl/interfaces/proxy_provider.h"

QON_RECORD(bl::ProxySettings)
QON_RECORD(bl::CredentialsAnswer)
