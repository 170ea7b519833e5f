#include "content_exchange.h"

QON_RECORD(bl::ipm::ApplicationVersion)
QON_RECORD(bl::ipm::ApplicationInfo)
QON_RECORD(bl::ipm::Request)
QON_RECORD(bl::ipm::ContentReference)
QON_RECORD(bl::ipm::Response)
