// Accepts registries down a chain of roles. Each is signed by a key that a registry one level up
// authorises for exactly that role:
//
//   the built-in anchor -> the root key registry -> intermediate key registries
//       -> object registries, whose identifiers the intermediate ones name
#pragma once

#include "signature/context.h"
#include "signature/entry.h"

namespace navt {

// Adds the keys of a registry that may sign `target` (0 = any) and that the parameters of the list
// admit (null = none to heed).
void CollectKeys(const Node& registry, std::uint32_t target, const Node* parameters, Keys* keys);

// Whether a key that may sign registries with this identifier, for lists with these parameters
// (null = any), has signed the one with this digest.
bool IsVerified(const Context& context, std::string_view digest, std::uint32_t id,
                const Node* parameters);

// The object registries that the context's index names, or `wanted` alone when it is not 0. An
// index is read from the list when the context has none.
Vector<std::uint32_t> FindNeededRegistries(Context& context, const Node& list,
                                           std::uint32_t wanted);

navt_result PrepareRegistries(Context& context, Node& list, std::uint32_t wanted);

}  // namespace navt
