/*
 * Finds a record type's description at the host by its id, and creates and copies records through
 * the functions that the description holds. Whatever goes wrong is thrown as an exception with a
 * result code.
 */
#include "qon/anyptr_helpers.h"

#include "platform/qon/storage.h"

namespace qon {
namespace {

constexpr const char* kSource = "include\\qon/util/rtl_impl/anyptr_helpers";

}  // namespace

const TypeRecord& GetStructDescriptor(IServiceLocator* locator, SerialId id) {
  if (!locator) {
    throw InvalidArgumentException(kSource, 29, eInvalidArgument, u"No service locator");
  }
  objptr_t<IMetaInfoProvider> provider;
  result_t result = locator->GetService(IMetaInfoProvider::iid, 0, provider.RefVoid());
  if (!QON_SUCCEEDED(result)) {
    throw InvalidResultException(kSource, 33, result, u"No meta info provider");
  }
  const TypeRecord* type = nullptr;
  result = provider->GetDescriptor(id, &type);
  // The provider's own code is passed on, so an unknown id can be told from an absent provider.
  if (!QON_SUCCEEDED(result)) {
    throw InvalidResultException(kSource, 36, result,
                                 u"This structure is not registered at meta info provider");
  }
  // The reference outlives the hold on the provider, so it relies on descriptions that last
  // longer.
  return *type;
}

anyptr_t CreateAnyPtr(IServiceLocator* locator, SerialId id) {
  const TypeRecord& type = GetStructDescriptor(locator, id);
  return {type, type.create()};
}

void AssignRecord(RecordRef target, RecordRef source) {
  // Empty references are ruled out first, because the types are dereferenced next.
  if (!target || !source || target.Type()->serid != source.Type()->serid) {
    throw InvalidArgumentException(kSource, 92, eInvalidArgument,
                                   u"Descriptors doesn`t match each other");
  }
  target.Type()->assign(target.Value(), source.Value());
}

}  // namespace qon
