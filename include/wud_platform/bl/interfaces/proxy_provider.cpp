#include "wud_platform/bl/interfaces/proxy_provider.h"

QON_RECORD(bl::ProxyCredentials)
QON_RECORD(bl::Proxy)
QON_RECORD(bl::ProxySettings)
QON_RECORD(bl::ProxyServiceSettings)
QON_RECORD(bl::CredentialsAnswer)
