/*
 * Resolves a host name to numeric address texts. When the machine state holds a table of known
 * hosts, that table alone decides and the system's resolver is not asked.
 */
#include "platform/windows/host_names.h"

#include <netdb.h>
#include <sys/socket.h>

#include <memory>

#include "platform/testing/host_names.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/release_with.h"

namespace windows {

std::int32_t GetAddrInfo(const std::string& host, std::vector<std::string>& addresses) {
  if (const auto known = LockedMachine()->Part<fake::KnownHosts>().addresses) {
    const auto found = known->find(host);
    if (found == known->end()) return EAI_NONAME;
    addresses = found->second;
    return 0;
  }
  addrinfo hints{};
  hints.ai_family = AF_UNSPEC;
  // With one socket type fixed, the resolver does not repeat each address for every type.
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_protocol = IPPROTO_TCP;
  addrinfo* list = nullptr;
  if (const int error = getaddrinfo(host.c_str(), nullptr, &hints, &list)) return error;
  // Keeps the head of the list, so the loop may advance `list` and the whole chain is still freed.
  const std::unique_ptr<addrinfo, ReleaseWith<&freeaddrinfo>> owner(list);
  addresses.clear();
  for (; list; list = list->ai_next) {
    char text[NI_MAXHOST];
    if (getnameinfo(list->ai_addr, list->ai_addrlen, text, sizeof text, nullptr, 0,
                    NI_NUMERICHOST) == 0) {
      addresses.emplace_back(text);
    }
  }
  return 0;
}

}  // namespace windows
