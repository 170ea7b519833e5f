#include "upgrade/profile_context.h"

#include "platform/tessel/structure.h"
#include "qon/utf.h"
#include "upgrade/freg_context.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using qon::RecordRef;
using qon::ValueKind;
using tessel::cCfg;
using tessel::cProfileTree;

constexpr std::u16string_view kSettings = u"settings";
constexpr std::u16string_view kProfiles = u"profiles";

bool IsKey(const qon::ValueType& type) {
  return type.kind == ValueKind::kRecord || type.kind == ValueKind::kList ||
         type.kind == ValueKind::kAny;
}

bool IsRecordList(const qon::ValueType& type) {
  return type.kind == ValueKind::kList && type.element->kind == ValueKind::kRecord;
}

std::u16string Widen(std::string_view name) { return {name.begin(), name.end()}; }

// Whoever else holds a record keeps what he has: each "any" below gets a record of its own.
void MakeOwnCopies(const qon::ValueType& type, void* value) {
  if (type.kind == ValueKind::kList) {
    for (std::size_t i = 0; IsKey(*type.element) && i < type.count(value); ++i) {
      MakeOwnCopies(*type.element, type.at(value, i));
    }
    return;
  }
  RecordRef record;
  if (type.kind == ValueKind::kRecord) record = {type.record(), value};
  if (type.kind == ValueKind::kAny) {
    auto& any = *static_cast<qon::anyptr_t*>(value);
    any = RecordRef(any).Copy();
    record = any;
  }
  if (!record) return;
  for (const qon::Field& field : record.Type()->fields) {
    if (IsKey(*field.type)) MakeOwnCopies(*field.type, field.locate(record.Value()));
  }
}

void MakeOwnCopies(cProfileTree& profile) {
  MakeOwnCopies(qon::detail::TypeOf<qon::anyptr_t>(), &profile.m_cfg.m_settings);
  for (cProfileTree& child : profile.children) MakeOwnCopies(child);
}

}  // namespace

ProfileNode::ProfileNode(cProfileTree& profile)
    : m_kind(Kind::kProfile), m_name(profile.name), m_value(&profile) {}

ProfileNode::ProfileNode(Kind kind, std::u16string_view name, void* value,
                         const qon::ValueType* type)
    : m_kind(kind), m_name(name), m_type(type), m_value(value) {}

ProfileNode ProfileNode::Child(std::u16string_view name) const {
  return FindChild([name](const ProfileNode& child) { return child.Name() == name; });
}

std::vector<ProfileNode> ProfileNode::Children() const {
  std::vector<ProfileNode> children;
  if (m_kind == Kind::kProfiles) {
    for (cProfileTree& profile : *static_cast<std::vector<cProfileTree>*>(m_value)) {
      children.emplace_back(profile);
    }
    return children;
  }
  if (const RecordRef record = Record()) {
    for (const qon::Field& field : record.Type()->fields) {
      if (!IsKey(*field.type)) continue;
      void* const value = field.locate(record.Value());
      const bool isSettings = m_kind == Kind::kProfile && field.type->kind == ValueKind::kAny;
      children.push_back({Kind::kField, isSettings ? std::u16string(kSettings) : Widen(field.name),
                          value, field.type});
    }
  }
  if (m_kind != Kind::kProfile) return children;
  auto& profiles = static_cast<cProfileTree*>(m_value)->children;
  if (!profiles.empty()) children.push_back({Kind::kProfiles, kProfiles, &profiles});
  return children;
}

RecordRef ProfileNode::Record() const {
  if (m_kind == Kind::kProfile) return static_cast<cProfileTree*>(m_value)->m_cfg;
  if (m_kind != Kind::kField) return {};
  if (m_type->kind == ValueKind::kRecord) return {m_type->record(), m_value};
  if (m_type->kind == ValueKind::kAny) return *static_cast<qon::anyptr_t*>(m_value);
  return {};
}

const qon::ValueType* ProfileNode::ListType() const {
  return m_kind == Kind::kField && IsRecordList(*m_type) ? m_type : nullptr;
}

const qon::Field* ProfileNode::FindValue(std::u16string_view name) const {
  const RecordRef record = Record();
  const qon::Field* field = record ? record.Type()->Find(qon::ToUtf8(name)) : nullptr;
  return field && !IsKey(*field->type) ? field : nullptr;
}

void ProfileNode::Read(const tessel::RegistryKey& key, const std::u16string& path) const {
  if (const RecordRef record = Record()) {
    TraceFormatted(nullptr, 500, "UPGR\tdeserObjectFrom, parent ser iid: %08x, %s, path: %S",
                   record.Type()->serid, record.Type()->name, path.c_str());
    tessel::ReadRecord(key, record);
  }
  if (m_kind == Kind::kField) return;
  for (const ProfileNode& child : Children()) {
    // The other parts of a profile's configuration are in its record.
    const bool isPart = child.m_kind == Kind::kField && child.m_name != kSettings;
    const tessel::RegistryKey* source = isPart ? nullptr : key.keys.Find(child.m_name);
    if (source) child.Read(*source, path + u'\\' + child.m_name);
  }
}

result_t ProfileContext::LoadFromProfile(cProfileTree* profile) {
  if (!profile) return qon::eInvalidArgument;
  MakeOwnCopies(*profile);
  m_profile = profile;
  return qon::sOk;
}

ProfileNode ProfileContext::Root() const {
  return m_profile ? ProfileNode(*m_profile) : ProfileNode();
}

result_t ProfileContext::GetValue(std::u16string_view name, SettingsValue& value) {
  const ProfileNode node = Current();
  const qon::Field* field = node.FindValue(name);
  if (!field) return qon::eNotFound;
  return ToValue(*field->type, field->locate(node.Record().Value()), value) ? qon::sOk
                                                                            : qon::eNotSupported;
}

result_t ProfileContext::SetValue(std::u16string_view name, const SettingsValue& value) {
  const ProfileNode node = Current();
  const qon::Field* field = node.FindValue(name);
  if (!field) return qon::eNotFound;
  if (field->type->kind == ValueKind::kBlob) return qon::eNotSupported;
  return FromValue(value, *field->type, field->locate(node.Record().Value())) ? qon::sOk
                                                                              : qon::eNotSupported;
}

result_t ProfileContext::ReplaceFrom(IUpgradeContext& source) {
  const ProfileNode node = Current();
  if (!node) return qon::eNotFound;
  if (node.ListType()) return LoadArrayFrom(source);
  std::unique_ptr<tessel::TesselRegistry> copy;
  result_t result = CreateTesselRegistry(copy);
  if (result >= 0) result = source.CopyCurrentTo(*copy);
  if (result < 0) return result;
  node.Read(copy->Top(), CurrentPath());
  return qon::sOk;
}

result_t ProfileContext::LoadStruct(qon::SerialId id, qon::anyptr_t& structure) {
  const ProfileNode node = Current();
  if (!node) return qon::eNotImplemented;
  const RecordRef record = node.Record();
  if (!record) return node.ListType() ? qon::eInvalidType : qon::eUnexpected;
  if (record.Type()->serid != id) return qon::eInvalidType;
  structure = record.Copy();
  return qon::sOk;
}

// A list has the type of its elements.
result_t ProfileContext::FindList(qon::SerialId id, ProfileNode& node) const {
  node = Current();
  const qon::ValueType* list = node.ListType();
  if (list) return list->element->record().serid == id ? qon::sOk : qon::eNotFound;
  return node.Record() && node.Record().Type()->serid == id ? qon::eNotSupported : qon::eNotFound;
}

result_t ProfileContext::LoadArray(qon::SerialId id, std::vector<qon::anyptr_t>& elements) {
  ProfileNode node;
  const result_t result = FindList(id, node);
  if (result < 0) return result;
  const qon::ValueType& type = *node.ListType();
  elements.clear();
  for (std::size_t i = 0, count = type.count(node.List()); i < count; ++i) {
    elements.push_back(RecordRef(type.element->record(), type.at(node.List(), i)).Copy());
  }
  return qon::sOk;
}

result_t ProfileContext::StoreArray(qon::SerialId id, const std::vector<qon::anyptr_t>& elements) {
  ProfileNode node;
  const result_t result = FindList(id, node);
  if (result < 0) return result;
  for (const qon::anyptr_t& element : elements) {
    if (!RecordRef(element).IsBasedOn(id)) return qon::eInvalidType;
  }
  const qon::ValueType& type = *node.ListType();
  if (type.resize(node.List(), elements.size()) < 0) return qon::eInvalidSize;
  for (std::size_t i = 0; i < elements.size(); ++i) {
    tessel::Assign({type.element->record(), type.at(node.List(), i)}, elements[i]);
  }
  return qon::sOk;
}

result_t ProfileContext::LoadArrayFrom(IUpgradeContext& source) {
  const ProfileNode node = Current();
  if (!node) return qon::eNotFound;
  if (!node.ListType()) return qon::eNotSupported;
  const qon::SerialId id = node.ListType()->element->record().serid;
  std::vector<qon::anyptr_t> elements;
  const result_t result = source.LoadArray(id, elements);
  return result < 0 ? result : StoreArray(id, elements);
}

result_t ProfileContext::ListChildren(std::vector<std::u16string>& names) {
  names.clear();
  const ProfileNode node = Current();
  if (!node) return qon::eNotImplemented;
  for (const ProfileNode& child : node.Children()) names.emplace_back(child.Name());
  return qon::sOk;
}

}  // namespace bl::upgrade
