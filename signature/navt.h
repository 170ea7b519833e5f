// Decides whether data was issued by the maker. The caller hands over a set of signed key
// registries and the objects to check, all in memory, and gets a result code for each call and a
// status for each entry:
//
//   navt_init, navt_list_create, navt_list_add_registry_buffer for each registry,
//   navt_prepare_registries, then a fresh list with navt_list_add_object_buffer for the data,
//   navt_object_add_param for its name, navt_check_objects, navt_list_destroy, navt_done.
//
// Trust starts at one public key that is built in (see anchor.cpp). Nothing is thrown. A context
// and its lists belong to one thread at a time; callers hold one process-wide lock around navt_init
// and navt_done.
#pragma once

#include <cstddef>
#include <cstdint>

namespace navt {
class Context;
class Node;
}  // namespace navt

using navt_context = navt::Context*;
using navt_list = navt::Node*;
using navt_entry = navt::Node*;
using navt_result = std::uint32_t;

// Codes are compared for equality only; success is not zero.
inline constexpr navt_result NAVT_OK = 0xE9BA5770;
inline constexpr navt_result NAVT_ERR_NOT_INITIALIZED = 0xD10CC37A;
inline constexpr navt_result NAVT_ERR_INVALID_PARAM = 0x5AAEEAE0;
inline constexpr navt_result NAVT_ERR_NO_MEMORY = 0x6EB9A4A4;
inline constexpr navt_result NAVT_ERR_EMPTY_LIST = 0xA200485B;
inline constexpr navt_result NAVT_ST_NOT_PROCESSED = 0x7051B0AC;
inline constexpr navt_result NAVT_ST_NOT_VERIFIED = 0x9CEF5380;
inline constexpr navt_result NAVT_ERR_NOT_FOUND = 0x8F995FFD;
inline constexpr navt_result NAVT_ERR_ALREADY_KNOWN = 0xF06901C5;
inline constexpr navt_result NAVT_ERR_REGISTRY_CONFLICT = 0xDEC30EBE;
inline constexpr navt_result NAVT_ERR_REGISTRY_REJECTED = 0xE75ABF28;
inline constexpr navt_result NAVT_ERR_AMBIGUOUS = 0x474677E6;
inline constexpr navt_result NAVT_ERR_NOT_TRUSTED = 0xC58506ED;
inline constexpr navt_result NAVT_ERR_INDEX_RANGE = 0xBB25EA66;
inline constexpr navt_result NAVT_ERR_NO_KEYS = 0x408B1C02;
inline constexpr navt_result NAVT_ERR_SIGNATURE_MALFORMED = 0xA0F61271;
inline constexpr navt_result NAVT_ERR_SIGNATURE_INVALID = 0x38F3542D;
inline constexpr navt_result NAVT_ERR_NO_IO = 0x04529DA3;
inline constexpr navt_result NAVT_ERR_OPEN_REGISTRY = 0x3D0507BD;
inline constexpr navt_result NAVT_ERR_OPEN_OBJECT = 0x14064F2A;
inline constexpr navt_result NAVT_ERR_EMPTY_OBJECT = 0x7D11F7E2;
inline constexpr navt_result NAVT_ERR_NO_READ_BUFFER = 0x9F1E269C;
inline constexpr navt_result NAVT_ERR_NO_WORK_BUFFER = 0x7AFA8B14;
inline constexpr navt_result NAVT_ERR_READ = 0xFD6EB8BE;
inline constexpr navt_result NAVT_ERR_BAD_MAGIC = 0xC2FEF413;
inline constexpr navt_result NAVT_ERR_BAD_VERSION = 0x2A592774;
inline constexpr navt_result NAVT_ERR_WRONG_ID = 0x4EF35E4D;
inline constexpr navt_result NAVT_ERR_BAD_BUFFER = 0xDEABF3F6;
inline constexpr navt_result NAVT_ERR_NO_ATTRIBUTE = 0xDDEE3E3D;
inline constexpr navt_result NAVT_ERR_BUFFER_TOO_SMALL = 0x504DE1B9;

using navt_allocate = void* (*)(std::size_t size);
using navt_release = void (*)(void* memory);

// Fills the buffer of an entry again and again: operation 1 = start from the beginning, 2 = fill
// the buffer and answer how many bytes it holds (0 at the end), 4 = finished. Negative answers
// fail.
using navt_refill = int (*)(void* context, void* buffer, std::uint32_t capacity, int operation);

// Opens the files of entries that name one, in the manner of the platform's own calls.
struct navt_files {
  virtual void AddRef() = 0;
  virtual void Release() = 0;
  // A handle, or -1.
  virtual std::intptr_t Open(const char* name, std::uint32_t access, std::uint32_t sharing,
                             void* security, std::uint32_t disposition, std::uint32_t flags,
                             std::intptr_t pattern) = 0;
  virtual void Close(std::intptr_t file) = 0;
  virtual int Read(std::intptr_t file, void* buffer, std::uint32_t count, std::uint32_t* read,
                   void* reserved) = 0;
  virtual void Reserved() {}
  virtual void Seek(std::intptr_t file, std::int32_t distance, std::int32_t* high,
                    std::uint32_t origin) = 0;
  virtual std::uint32_t Size(std::intptr_t file, std::uint32_t* high) = 0;

 protected:
  ~navt_files() = default;
};

// Null when it fails. All memory comes from the first pair of functions that the process gives;
// another pair is refused. Trees can only be made while a context holds `registerTrees`.
navt_context navt_init(navt_allocate allocate, navt_release release, navt_files* files,
                       bool registerTrees);
navt_result navt_done(navt_context context, bool unregisterTrees);

navt_result navt_list_create(navt_list* list);
navt_result navt_list_destroy(navt_list list);

// The buffers are not copied: they outlive the list. A number of 0 draws one. Null when it fails;
// the reason is the list's last result.
navt_entry navt_list_add_object_buffer(navt_list list, std::uint16_t number, const void* buffer,
                                       std::uint32_t size, navt_refill refill, void* refillContext);
navt_entry navt_list_add_registry_buffer(navt_list list, std::uint16_t number, const void* buffer,
                                         std::uint32_t size, navt_refill refill,
                                         void* refillContext);
// Bytes that take part in the object's digest, such as its name.
navt_result navt_object_add_param(navt_list list, navt_entry object, const void* bytes,
                                  std::uint32_t size);

// The attributes with a meaning of their own; others hold whatever is set.
inline constexpr std::uint16_t NAVT_ATTRIBUTE_BUFFER = 1;
inline constexpr std::uint16_t NAVT_ATTRIBUTE_REFILL_CONTEXT = 2;
inline constexpr std::uint16_t NAVT_ATTRIBUTE_FAILURE = 3;  // only read
// Set before the check: the registry that has to vouch for an object. Afterwards: 1 = a catalogue
// lists it, 2 = its signature was verified.
inline constexpr std::uint16_t NAVT_ATTRIBUTE_REGISTRY = 4;
inline constexpr std::uint16_t NAVT_ATTRIBUTE_IDENTIFIER = 5;    // what a registry was accepted as
inline constexpr std::uint16_t NAVT_ATTRIBUTE_POSITION = 6;      // of the digest in the catalogue
inline constexpr std::uint16_t NAVT_ATTRIBUTE_SIGNER_VALUE = 7;  // 8 bytes, after a signature check

navt_result navt_entry_set_attribute(navt_list list, navt_entry entry, std::uint16_t attribute,
                                     const void* value, std::uint32_t size);
// `size` holds the buffer's size and receives the value's.
navt_result navt_entry_get_attribute(navt_list list, navt_entry entry, std::uint16_t attribute,
                                     void* buffer, std::uint32_t* size);

// `identifier` limits the object registries that are looked for; 0 = all.
navt_result navt_prepare_registries(navt_context context, navt_list list, std::uint32_t identifier);
navt_result navt_check_objects(navt_context context, navt_list list, std::uint32_t identifier);
