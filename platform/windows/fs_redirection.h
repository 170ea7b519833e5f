// On a 64-bit machine a 32-bit process finds "SysWOW64" in the place of "System32", whichever call
// takes the path.
#pragma once

namespace windows {

// Shows the calling thread the machine's own folder. `former` is for the call that restores what
// was. Both fail where nothing is redirected, and are exported by "kernel32.dll".
bool Wow64DisableWow64FsRedirection(void*& former);
bool Wow64RevertWow64FsRedirection(void* former);
bool IsFsRedirected();

}  // namespace windows
