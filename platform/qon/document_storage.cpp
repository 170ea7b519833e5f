// Storages over XML and JSON documents, which are held whole until they are flushed.
#include "platform/qon/document.h"
#include "platform/qon/storage_factories.h"
#include "platform/qon/value_bytes.h"
#include "platform/qon/win32_result.h"
#include "platform/windows/file.h"
#include "platform/windows/native_file.h"
#include "qon/utf.h"

namespace fake {
namespace {

using qon::IStorage;
using qon::objptr_t;
using qon::result_t;
using qon::StorageContent;
using qon::variant_t;

// Shared by the storage of the root and those of its nodes, so that a change or a Flush through
// one of them concerns the same tree.
struct Document {
  std::shared_ptr<StorageContent> root = std::make_shared<StorageContent>();
  std::function<result_t(const StorageContent&)> write;  // none for a document that is only read
};

// A storage of one node in the tree. Changes act on memory at once and show through other storages
// of the same node; they leave the document only at Flush. Nodes and values are looked up
// separately, so one name can stand for both.
class DocumentStorage final : public qon::Object<IStorage> {
 public:
  explicit DocumentStorage(Document document)
      : m_document(std::make_shared<Document>(std::move(document))), m_node(m_document->root) {}
  DocumentStorage(const DocumentStorage& parent, std::shared_ptr<StorageContent> node)
      : m_document(parent.m_document), m_node(std::move(node)) {}

  result_t GetNode(const std::string& name, IStorage** out) override {
    const auto member = FindNode(name);
    return member == m_node->members.end() ? qon::ePathNotFound : Open(*member, out);
  }

  // Values do not use up the index: with the members value, node, value, node, index 1 gives the
  // last one.
  result_t GetNode(std::size_t index, IStorage** out) override {
    for (auto& member : m_node->members) {
      if (member.node && index-- == 0) return Open(member, out);
    }
    return qon::ePathNotFound;
  }

  result_t GetNodesCount(std::size_t& count) override {
    count = std::count_if(m_node->members.begin(), m_node->members.end(), IsNode);
    return qon::sOk;
  }

  // A node that exists is opened with its content, not emptied.
  result_t CreateNode(const std::string& name, IStorage** out) override {
    if (!m_document->write) return qon::eAccessDenied;
    const auto member = FindNode(name);
    if (member != m_node->members.end()) return Open(*member, out);
    m_node->members.push_back({name, {}, std::make_shared<StorageContent>()});
    // The member is taken after the push, which may have moved the list. Open storages do not mind
    // such moves, as they point to the node itself.
    return Open(m_node->members.back(), out);
  }

  result_t RemoveNode(const std::string& name) override {
    if (!m_document->write) return qon::eAccessDenied;
    const auto member = FindNode(name);
    if (member == m_node->members.end()) return qon::ePathNotFound;
    // Storages already open on the node keep it alive, but it has left the tree, so Flush no
    // longer writes it.
    m_node->members.erase(member);
    return qon::sOk;
  }

  result_t GetValue(const std::string& name, variant_t& value) override {
    const auto member = FindValue(name);
    if (member == m_node->members.end()) return qon::eFileNotFound;
    value = member->value;
    return qon::sOk;
  }

  result_t SetValue(const std::string& name, const variant_t& value) override {
    if (!m_document->write) return qon::eAccessDenied;
    // Checked before the search, so a refused value leaves the old one in place.
    if (!IsPlain(value)) return qon::eNotSupported;
    const auto member = FindValue(name);
    if (member == m_node->members.end()) {
      m_node->members.push_back({name, value, nullptr});
    } else {
      member->value = value;
    }
    return qon::sOk;
  }

  result_t GetContent(StorageContent& content) override {
    content = *m_node;
    return qon::sOk;
  }

  // Overwrites the node in place, so its parent and the other storages open on it see the new
  // content.
  result_t SetContent(const StorageContent& content) override {
    if (!m_document->write) return qon::eAccessDenied;
    *m_node = content;
    return qon::sOk;
  }

  result_t Flush() override {
    // Writes from the root, whichever node's storage is asked.
    return m_document->write ? m_document->write(*m_document->root) : qon::eAccessDenied;
  }

 private:
  using Member = StorageContent::Member;

  static bool IsNode(const Member& member) { return member.node != nullptr; }

  std::vector<Member>::iterator FindNode(const std::string& name) {
    return std::find_if(m_node->members.begin(), m_node->members.end(),
                        [&](const Member& member) { return member.node && member.name == name; });
  }
  std::vector<Member>::iterator FindValue(const std::string& name) {
    return std::find_if(m_node->members.begin(), m_node->members.end(),
                        [&](const Member& member) { return !member.node && member.name == name; });
  }

  result_t Open(const Member& member, IStorage** out) {
    *out = qon::MakeObject<DocumentStorage>(*this, member.node).Detach();
    return qon::sOk;
  }

  const std::shared_ptr<Document> m_document;
  const std::shared_ptr<StorageContent> m_node;
};

// To be called right after the call that failed, before another one changes the last error.
result_t LastErrorAsResult() { return Win32Result(windows::GetLastError()); }

class XmlStorageFactory final : public qon::Object<qon::IXmlStorageFactory> {
 public:
  // An empty string starts a new document if it may be written, and is refused as broken XML if it
  // is only read. Flush writes into the caller's string, held by reference, which must therefore
  // outlive a writable storage and the storages of its nodes.
  result_t CreateXmlStorageFromString(std::u16string& text, bool readOnly,
                                      IStorage** out) override {
    Document document;
    if (!text.empty() || readOnly) {
      const result_t result = FromXml(qon::ToUtf8(text), *document.root);
      if (result != qon::sOk) return result;
    }
    if (!readOnly) {
      document.write = [&text](const StorageContent& content) {
        text = qon::FromUtf8(ToXml(content));
        return qon::sOk;
      };
    }
    return Open(std::move(document), out);
  }

  // A missing file is no failure for a writable storage: it begins empty, and nothing is saved
  // before Flush. Other errors are returned, since after an empty start Flush would replace a file
  // that could not be read.
  result_t CreateXmlStorageFromFile(const std::u16string& path, bool readOnly,
                                    IStorage** out) override {
    Document document;
    if (const auto text = windows::ReadWholeFile(path)) {
      const result_t result = FromXml(*text, *document.root);
      if (result != qon::sOk) return result;
    } else if (readOnly || LastErrorAsResult() != qon::eFileNotFound) {
      return LastErrorAsResult();
    }
    if (!readOnly) {
      document.write = [path](const StorageContent& content) {
        return windows::SaveFile(path, ToXml(content)) ? qon::sOk : LastErrorAsResult();
      };
    }
    return Open(std::move(document), out);
  }

 private:
  static result_t Open(Document document, IStorage** out) {
    *out = qon::MakeObject<DocumentStorage>(std::move(document)).Detach();
    return qon::sOk;
  }
};

class JsonStorageFactory final
    : public qon::Object<qon::IJsonStorageFactory, qon::IJsonWriterFactory> {
 public:
  result_t CreateJsonStorage(qon::IStream* stream, IStorage** out) override {
    if (!stream) return qon::eInvalidArgument;
    Document document;
    // The function keeps the stream alive as long as a storage of the document exists. Flush
    // writes from where the stream stands.
    document.write = [stream = objptr_t(stream)](const StorageContent& content) {
      const std::string json = ToJson(content);
      std::uint32_t written = 0;
      const result_t result = stream->Write(json.data(), json.size(), &written);
      // A stream that takes 10 of 25 bytes and still reports sOk ends in eOutOfSpace.
      return result == qon::sOk && written != json.size() ? qon::eOutOfSpace : result;
    };
    *out = qon::MakeObject<DocumentStorage>(std::move(document)).Detach();
    return qon::sOk;
  }

  // No write function is set, so a storage opened this way can be neither changed nor flushed.
  result_t OpenJsonStorage(qon::IStream* stream, IStorage** out) override {
    if (!stream) return qon::eInvalidArgument;
    std::string json;
    char buffer[4096];
    // The 1 only lets the loop begin. A short read is appended and reading goes on; a read of 0
    // bytes ends it.
    for (std::uint32_t read = 1; read != 0; json.append(buffer, read)) {
      const result_t result = stream->Read(buffer, sizeof buffer, &read);
      if (result != qon::sOk) return result;
    }
    Document document;
    const result_t result = FromJson(json, *document.root);
    if (result == qon::sOk) *out = qon::MakeObject<DocumentStorage>(std::move(document)).Detach();
    return result;
  }

  result_t CreateWriter(qon::IStream* stream, IStorage** out) override {
    return CreateJsonStorage(stream, out);
  }
};

}  // namespace

objptr_t<qon::IXmlStorageFactory> CreateXmlStorageFactory() {
  return qon::MakeObject<XmlStorageFactory>();
}

objptr_t<qon::IJsonStorageFactory> CreateJsonStorageFactory() {
  return qon::MakeObject<JsonStorageFactory>();
}

}  // namespace fake
