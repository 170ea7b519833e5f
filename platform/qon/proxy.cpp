#include "platform/qon/proxy.h"

QON_RECORD(qon::ProxyCredentials)
QON_RECORD(qon::Proxy)
QON_RECORD(qon::ProxyServiceSettings)
