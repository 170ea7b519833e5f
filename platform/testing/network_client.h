// The host's HTTP client on the real network, in place of the pages of fake::Web:
//
//   host.Register(fake::CreateNetworkClientFactory());
//
// It only fetches. Redirects are followed, from HTTPS never to HTTP; no server is trusted but by
// whoever checks certificates.
#pragma once

#include "platform/qon/http_client.h"

namespace fake {

qon::objptr_t<qon::IDefaultHttpClientFactory> CreateNetworkClientFactory();

}  // namespace fake
