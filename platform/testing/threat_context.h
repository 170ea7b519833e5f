// A threat as the anti-malware component hands it over:
//
//   const auto context = qon::MakeObject<fake::ThreatContext>();
//   context->object.name = u"C:\\virus.exe";
//   context->properties->Put(product::threat_property_id::kTaskId, std::uint32_t{7});
#pragma once

#include <map>
#include <optional>

#include "platform/product/anti_malware.h"
#include "wud_platform/bl/interfaces/property_bag.h"

namespace fake {

// Answers questions about one threat straight from the public fields that a test fills in. Each
// call reads the fields as they are at that moment, so a test may change them between calls, but
// nothing is locked. Single values are copied out, while the parts of a composite threat go out as
// small objects of their own. QueryService decides which further interfaces the threat shows.
class ThreatContext final
    : public qon::Object<product::IThreatContext, product::IObjectsCollection> {
 public:
  product::VerdictInfo verdict;
  product::ObjectInfo object;
  std::vector<product::ObjectInfo> objects;  // of a threat that consists of several
  std::optional<std::uint32_t> processId;
  // What the threat's source knows of it; without a source there is none.
  qon::objptr_t<bl::IPropertyBag> properties = bl::CreatePropertyBag();
  // What QueryService finds besides.
  std::map<qon::InterfaceId, qon::objptr_t<qon::IObject>> services;

  // In the component's list of threats.
  void SetThreatId(std::uint64_t id) {
    // The id travels as an object inside the bag, so it comes out through GetThreatSource.
    // `properties` must not be null here.
    properties->Put(product::threat_property_id::kThreat,
                    qon::objptr_t<qon::IObject>(qon::MakeObject<StoredThreat>(id)));
  }

  qon::result_t QueryService(qon::InterfaceId id, std::uint32_t, void** out) override {
    // An entry in `services` wins over the threat's own collection. It must not be null and must
    // itself support the id that it is filed under.
    const auto found = services.find(id);
    if (found != services.end()) return found->second->QueryInterface(id, out);
    // With an empty `objects` the threat passes for a single object, and the collection is refused
    // here.
    return id == IObjectsCollection::iid && !objects.empty() ? QueryInterface(id, out)
                                                             : qon::eNoInterface;
  }
  qon::result_t GetVerdictInfo(product::VerdictInfo& info) override {
    // The comma copies the verdict first and then yields the result code.
    return info = verdict, qon::sOk;
  }
  qon::result_t GetObjectInfo(product::ObjectInfo& info) override {
    return info = object, qon::sOk;
  }
  qon::result_t GetProcessId(std::uint32_t& id) override {
    // Without a process `id` keeps the caller's value.
    if (!processId) return qon::eNotFound;
    return id = *processId, qon::sOk;
  }
  qon::result_t GetThreatSource(qon::IObject** source) override {
    if (!properties) return qon::eNotFound;
    return properties->QueryInterface(0, reinterpret_cast<void**>(source));
  }

  qon::result_t GetSize(std::uint32_t& count) override {
    count = static_cast<std::uint32_t>(objects.size());
    return qon::sOk;
  }
  qon::result_t GetObjectInfo(std::uint32_t index, product::IObjectInfo** info) override {
    // With two objects the indexes 0 and 1 are valid; 2 is refused and leaves `info` untouched.
    // Detach hands the reference to the caller.
    if (index >= objects.size()) return qon::eInvalidArgument;
    *info = qon::MakeObject<Part>(objects[index]).Detach();
    return qon::sOk;
  }

 private:
  struct StoredThreat final : qon::Object<product::IStoredThreat> {
    explicit StoredThreat(std::uint64_t id) : id(id) {}
    qon::result_t GetId(std::uint64_t& out) override { return out = id, qon::sOk; }
    const std::uint64_t id;
  };
  // Holds a copy, so it stays valid when the test changes `objects` afterwards.
  struct Part final : qon::Object<product::IObjectInfo> {
    explicit Part(product::ObjectInfo info) : info(std::move(info)) {}
    qon::result_t GetObjectInfo(product::ObjectInfo& out) override { return out = info, qon::sOk; }
    const product::ObjectInfo info;
  };
};

// What potentially unwanted software changed: context->services[IPupwareVerdict::iid] = verdict.
struct PupwareVerdict final : qon::Object<product::IPupwareVerdict> {
  qon::result_t GetProperties(bl::IPropertyBag* out) override {
    for (const auto& [id, value] : properties) out->Put(id, value);
    return qon::sOk;
  }
  std::map<std::uint32_t, qon::variant_t> properties;
};

}  // namespace fake
