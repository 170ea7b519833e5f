// The component object model, as far as its users have to start it on their threads.
#pragma once

#include <cstdint>

namespace windows {

using HResult = std::int32_t;

inline constexpr HResult RPC_E_CHANGED_MODE = static_cast<HResult>(0x80010106);

enum CoInit : std::uint32_t { COINIT_MULTITHREADED = 0, COINIT_APARTMENTTHREADED = 2 };

HResult CoInitializeEx(CoInit model);
void CoUninitialize();

}  // namespace windows
