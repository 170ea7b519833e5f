#include "signature/navt.h"

#include <algorithm>

#include "signature/entry.h"
#include "signature/object_check.h"
#include "signature/registry_trust.h"

using namespace navt;

namespace {

// Runs an operation of the interface: memory that runs out becomes a result code, and the list
// keeps the result.
template <class Operation>
navt_result Guard(navt_list list, Operation operation) {
  navt_result result = NAVT_ERR_NO_MEMORY;
  try {
    result = HasMemory() ? operation() : NAVT_ERR_NOT_INITIALIZED;
  } catch (const std::bad_alloc&) {
  }
  Cell* const lastResult = list ? list->FindProperty(kStatusProperty) : nullptr;
  if (lastResult) lastResult->Set(BytesOf(result));
  return result;
}

void SetStatuses(Node& list, navt_result status) try {
  for (Node* child = list.FirstChild(); child; child = child->NextSibling()) {
    if (!IsEntry(*child)) continue;
    child->RemoveProperty(kVerifiedByProperty);
    child->SetProperty(kStatusProperty, status);
  }
} catch (const std::bad_alloc&) {
}

navt_entry AddBuffer(navt_list list, std::uint16_t kind, std::uint16_t number, const void* buffer,
                     std::uint32_t size, navt_refill refill, void* refillContext) {
  navt_entry entry = nullptr;
  Guard(list, [&] {
    if (!list || !buffer || size == 0) return NAVT_ERR_INVALID_PARAM;
    NodePtr node =
        Node::Create(number != 0 ? MakeId(kind, number) : list->DrawChildId(kind), BytesOf(buffer));
    if (!node) return NAVT_ERR_NO_MEMORY;
    node->SetProperty(kSizeProperty, size);
    node->SetProperty(kRefillProperty, BytesOf(refill));
    node->SetProperty(kRefillContextProperty, BytesOf(refillContext));
    node->SetProperty(kStatusProperty, NAVT_ST_NOT_PROCESSED);
    if (!list->Link(node)) return NAVT_ERR_NO_MEMORY;
    entry = list->LastChild();
    return NAVT_OK;
  });
  return entry;
}

bool IsInMemory(const Node& entry) {
  const std::uint16_t kind = KindOf(entry.Id());
  return kind == kObjectBuffer || kind == kRegistryBuffer || kind == kIndexBuffer;
}

// The cell behind an attribute; null when the entry has none.
Cell* FindAttribute(Node& entry, std::uint16_t attribute) {
  switch (attribute) {
    case NAVT_ATTRIBUTE_BUFFER:
      return IsInMemory(entry) ? &entry.Own() : nullptr;
    case NAVT_ATTRIBUTE_REFILL_CONTEXT:
      return IsInMemory(entry) ? entry.FindProperty(kRefillContextProperty) : nullptr;
    case NAVT_ATTRIBUTE_FAILURE: {
      Cell* const status = entry.FindProperty(kStatusProperty);
      return status && status->Dword() != NAVT_OK ? status : nullptr;
    }
    case NAVT_ATTRIBUTE_REGISTRY:
      if (Cell* const verifiedBy = entry.FindProperty(kVerifiedByProperty)) return verifiedBy;
      break;
    case NAVT_ATTRIBUTE_SIGNER_VALUE:
      return entry.FindProperty(kSignerValueProperty);
  }
  return entry.FindProperty(kAttributeProperties + attribute);
}

}  // namespace

navt_context navt_init(navt_allocate allocate, navt_release release, navt_files* files,
                       bool registerTrees) try {
  if (!RegisterMemory({allocate, release})) return nullptr;
  if (registerTrees) RegisterTrees();
  try {
    NodePtr node = Node::Create(kContextNode);
    if (node) return new Context(std::move(node), files);
  } catch (const std::bad_alloc&) {
  }
  if (registerTrees) UnregisterTrees();
  return nullptr;
} catch (...) {
  return nullptr;
}

navt_result navt_done(navt_context context, bool unregisterTrees) {
  // A set-up that failed holds no registration; the one at hand is somebody else's.
  if (!context) return NAVT_OK;
  delete context;
  if (unregisterTrees) UnregisterTrees();
  return NAVT_OK;
}

navt_result navt_list_create(navt_list* list) {
  return Guard(nullptr, [&] {
    if (!list) return NAVT_ERR_INVALID_PARAM;
    *list = nullptr;
    NodePtr node = Node::Create(kListNode);
    if (!node) return NAVT_ERR_NO_MEMORY;
    node->SetProperty(kStatusProperty, NAVT_OK);
    *list = node.release();
    return NAVT_OK;
  });
}

navt_result navt_list_destroy(navt_list list) {
  if (!HasMemory()) return NAVT_ERR_NOT_INITIALIZED;
  if (!list) return NAVT_ERR_NO_MEMORY;
  Node::Destroy(list);
  return NAVT_OK;
}

navt_entry navt_list_add_object_buffer(navt_list list, std::uint16_t number, const void* buffer,
                                       std::uint32_t size, navt_refill refill,
                                       void* refillContext) {
  return AddBuffer(list, kObjectBuffer, number, buffer, size, refill, refillContext);
}

navt_entry navt_list_add_registry_buffer(navt_list list, std::uint16_t number, const void* buffer,
                                         std::uint32_t size, navt_refill refill,
                                         void* refillContext) {
  return AddBuffer(list, kRegistryBuffer, number, buffer, size, refill, refillContext);
}

navt_result navt_object_add_param(navt_list list, navt_entry object, const void* bytes,
                                  std::uint32_t size) {
  return Guard(list, [&] {
    if (!list || !object || !bytes || !IsObject(*object)) return NAVT_ERR_INVALID_PARAM;
    const Identifier id = object->DrawPropertyId(kParameterKind);
    return object->AddProperty(id, {static_cast<const char*>(bytes), size}) ? NAVT_OK
                                                                            : NAVT_ERR_NO_MEMORY;
  });
}

navt_result navt_entry_set_attribute(navt_list list, navt_entry entry, std::uint16_t attribute,
                                     const void* value, std::uint32_t size) {
  return Guard(list, [&] {
    if (!entry || !value) return NAVT_ERR_INVALID_PARAM;
    const std::string_view bytes(static_cast<const char*>(value), size);
    if (attribute == NAVT_ATTRIBUTE_BUFFER || attribute == NAVT_ATTRIBUTE_REFILL_CONTEXT) {
      Cell* const address = FindAttribute(*entry, attribute);
      if (!address || size != sizeof(void*)) return NAVT_ERR_INVALID_PARAM;
      address->Set(bytes);
    } else {
      entry->SetProperty(kAttributeProperties + attribute, bytes);
      if (attribute == NAVT_ATTRIBUTE_REGISTRY) entry->RemoveProperty(kVerifiedByProperty);
    }
    return NAVT_OK;
  });
}

navt_result navt_entry_get_attribute(navt_list list, navt_entry entry, std::uint16_t attribute,
                                     void* buffer, std::uint32_t* size) {
  return Guard(list, [&] {
    if (!entry || !size) return NAVT_ERR_INVALID_PARAM;
    const Cell* const cell = FindAttribute(*entry, attribute);
    if (!cell) return NAVT_ERR_NO_ATTRIBUTE;
    const std::string_view value = cell->Value();
    const std::uint32_t capacity = std::exchange(*size, static_cast<std::uint32_t>(value.size()));
    if (!buffer) return NAVT_OK;
    if (capacity < value.size()) return NAVT_ERR_BUFFER_TOO_SMALL;
    std::copy(value.begin(), value.end(), static_cast<char*>(buffer));
    return NAVT_OK;
  });
}

navt_result navt_prepare_registries(navt_context context, navt_list list,
                                    std::uint32_t identifier) {
  return Guard(list, [&] {
    if (!context || !list) return NAVT_ERR_INVALID_PARAM;
    return PrepareRegistries(*context, *list, identifier);
  });
}

navt_result navt_check_objects(navt_context context, navt_list list, std::uint32_t identifier) {
  const navt_result result = Guard(list, [&] {
    if (!context || !list) return NAVT_ERR_INVALID_PARAM;
    return CheckObjects(*context, *list, identifier);
  });
  const bool wasChecked = result == NAVT_OK || result == NAVT_ERR_NOT_TRUSTED;
  if (list && !wasChecked) SetStatuses(*list, result);
  return result;
}
