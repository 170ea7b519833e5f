// Result codes: what every operation that crosses an interface answers.
#pragma once

#include <cstdint>

namespace qon {

using result_t = std::int32_t;
using InterfaceId = std::uint32_t;
using ClassId = std::uint32_t;
using SerialId = std::uint32_t;

constexpr result_t Code(std::uint32_t code) { return static_cast<result_t>(code); }

// Positive codes are successes too: 1 answers "no" without being an error.
constexpr bool QON_SUCCEEDED(result_t result) { return result >= 0; }

inline constexpr result_t sOk = 0;
inline constexpr result_t sFalse = 1;
inline constexpr result_t eNoInterface = Code(0x80000001);
inline constexpr result_t eUnexpected = Code(0x80000040);
inline constexpr result_t eOutOfMemory = Code(0x80000041);
inline constexpr result_t eNotSupported = Code(0x80000042);
inline constexpr result_t eNoImplementation = Code(0x80000043);
inline constexpr result_t eBufferTooSmall = Code(0x80000044);
inline constexpr result_t eAccessDenied = Code(0x80000045);
inline constexpr result_t eInvalidArgument = Code(0x80000046);
inline constexpr result_t eNotMatched = Code(0x8000004A);
inline constexpr result_t eUnspecified = Code(0x8000004B);
inline constexpr result_t eNotFound = Code(0x8000004C);
inline constexpr result_t eFound = Code(0x8000004D);
inline constexpr result_t eLocked = Code(0x8000004F);
inline constexpr result_t eNotLocked = Code(0x80000050);
inline constexpr result_t eCancelled = Code(0x80000051);
inline constexpr result_t eInvalidSignature = Code(0x8000005A);
inline constexpr result_t eInvalidVersion = Code(0x8000005B);
inline constexpr result_t eInvalidSize = Code(0x8000005C);
inline constexpr result_t eInvalidType = Code(0x8000005D);
inline constexpr result_t eInvalidIndex = Code(0x8000005E);
inline constexpr result_t eOutOfSpace = Code(0x80000062);
inline constexpr result_t eNotReady = Code(0x80000063);
inline constexpr result_t eProhibited = Code(0x80000066);
inline constexpr result_t eAlreadyDone = Code(0x80000067);
inline constexpr result_t eInvalidState = Code(0x8000006A);
inline constexpr result_t eNotInitialized = Code(0x8000006B);
inline constexpr result_t eInsufficientResources = Code(0x8000006C);
inline constexpr result_t eInvalidResult = Code(0x80000071);
inline constexpr result_t eUnknownException = Code(0x80000072);
inline constexpr result_t eMetaInformationNotFound = Code(0x80000076);
// What a slot answers that its object leaves unimplemented; it has no text of its own.
inline constexpr result_t eNotImplemented = Code(0x800000C2);
inline constexpr result_t ePropertyNotFound = Code(0x80000180);
inline constexpr result_t eTimeout = Code(0x80000221);
inline constexpr result_t ePlatform = Code(0x80010100);
inline constexpr result_t eInvalidHandle = Code(0x80010101);
inline constexpr result_t eFileNotFound = Code(0x80010102);
inline constexpr result_t ePathNotFound = Code(0x80010103);
inline constexpr result_t eSharingViolation = Code(0x80010104);
inline constexpr result_t eAlreadyExists = Code(0x80010105);
inline constexpr result_t eWaitAbandoned = Code(0x80010106);
inline constexpr result_t eInvalidPathName = Code(0x80010109);
inline constexpr result_t eModuleNotFound = Code(0x80010112);

// Every 32-bit value has a text and every Win32 error a code.
const char16_t* ResultCodeToText(result_t code);
result_t Win32ErrorToResult(std::uint32_t error);

}  // namespace qon
