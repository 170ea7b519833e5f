// Reads anything as a document. What is understood is written and read again without a loss, and
// may be given to any record. The first byte chooses the form.
//
// Watches: document_xml.cpp document_json.cpp document_binary.cpp
#include <cstdlib>

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  if (size == 0) return 0;
  const struct {
    qon::result_t (*read)(std::string_view, qon::StorageContent&);
    std::string (*write)(const qon::StorageContent&);
  } forms[] = {{fake::FromXml, fake::ToXml},
               {fake::FromJson, fake::ToJson},
               {fake::FromBinary, fake::ToBinary}};
  const auto& form = forms[static_cast<unsigned char>(data[0]) % 3];
  qon::StorageContent content, again;
  if (form.read({data + 1, size - 1}, content) != qon::sOk) return 0;
  const std::string written = form.write(content);
  if (form.read(written, again) != qon::sOk || form.write(again) != written) std::abort();

  qon::anyptr_t record;
  if (fake::FromContent(content, record) != qon::sOk || !record) return 0;
  if (fake::ToContent(qon::RecordRef(record), again) != qon::sOk) std::abort();
  return 0;
}
