/*
 * Loads, transforms and saves XML with libxml2 and libxslt, keeping documents from reaching other
 * files or the network. Loading parses once to look at the declared entities and, if there is a
 * document type, again to put them in. A transformation runs under process-wide prohibitions and a
 * limit on its steps, and leaves its result in a document that the caller has made.
 */
#include "platform/windows/xml_engine.h"

#include <libxml/parser.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/native_file.h"
#include "platform/windows/release_with.h"

namespace windows {

// Owns its tree, which is null until a transformation fills it; xmlFreeDoc accepts that.
struct XmlDocument {
  xmlDoc* tree = nullptr;
};

void CloseXmlDocument::operator()(XmlDocument* document) const {
  xmlFreeDoc(document->tree);
  delete document;
}

namespace {

// 16 MiB, which also lets the size fit the int that xmlReadMemory takes.
constexpr std::uint64_t kMaximumSize = 16 << 20;
// Steps of a transformation. Ordinary documents take some thousands.
constexpr unsigned long kMaximumSteps = 50'000'000;

using StyleSheet = std::unique_ptr<xsltStylesheet, ReleaseWith<&xsltFreeStylesheet>>;
using Context = std::unique_ptr<xsltTransformContext, ReleaseWith<&xsltFreeTransformContext>>;

// Swallows the library's messages; failure shows in the results alone.
void KeepQuiet(void*, const char*, ...) {}

// Style sheets are bound by it already while they are read: they can include others.
xsltSecurityPrefs* Prohibitions() {
  static xsltSecurityPrefs* const all = [] {
    xsltSecurityPrefs* made = xsltNewSecurityPrefs();
    for (const xsltSecurityOption option :
         {XSLT_SECPREF_READ_FILE, XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY,
          XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK}) {
      xsltSetSecurityPrefs(made, option, &xsltSecurityForbid);
    }
    // As the default, they hold while a style sheet is parsed, when there is no context yet to
    // carry them.
    xsltSetDefaultSecurityPrefs(made);
    xsltSetGenericErrorFunc(nullptr, &KeepQuiet);
    return made;
  }();
  return all;
}

XmlDocumentPtr Parse(const std::string& text, int options = 0) {
  options |= XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  xmlDoc* const tree =
      xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr, options);
  return XmlDocumentPtr(tree ? new XmlDocument{tree} : nullptr);
}

// Whether an entity stands for another file.
bool IsAnyExternal(void* entities) {
  bool isExternal = false;
  const auto look = [](void* entity, void* found, const xmlChar*) {
    const auto type = static_cast<xmlEntity*>(entity)->etype;
    const bool isInternal = type == XML_INTERNAL_GENERAL_ENTITY ||
                            type == XML_INTERNAL_PARAMETER_ENTITY ||
                            type == XML_INTERNAL_PREDEFINED_ENTITY;
    if (!isInternal) *static_cast<bool*>(found) = true;
  };
  // A table exists only if something was declared, so null means that there is no such entity.
  if (entities) xmlHashScan(static_cast<xmlHashTable*>(entities), look, &isExternal);
  return isExternal;
}

}  // namespace

// Entities are put in only when it is known that none is a file. The library refuses those that
// grow out of all proportion.
XmlDocumentPtr LoadXmlDocument(std::u16string_view path) {
  const auto text = ReadWholeFile(path, kMaximumSize);
  if (!text) return nullptr;
  XmlDocumentPtr document = Parse(*text);
  // Null without a document type declaration; the first parse is then final.
  const xmlDtd* const declared = document ? document->tree->intSubset : nullptr;
  if (!declared) return document;
  // General and parameter entities stand in separate tables, and one external entity in either is
  // enough to refuse the document.
  if (IsAnyExternal(declared->entities) || IsAnyExternal(declared->pentities)) return nullptr;
  return Parse(*text, XML_PARSE_NOENT);
}

XmlDocumentPtr CreateXmlDocument() { return XmlDocumentPtr(new (std::nothrow) XmlDocument); }

bool TransformXmlDocument(const XmlDocument& input, const XmlDocument& styleSheet,
                          XmlDocument& output) {
  // Has to come before the style sheet is parsed, since the first call installs the defaults.
  xsltSecurityPrefs* const prohibitions = Prohibitions();
  // A parsed style sheet owns its tree and frees it, so it gets a copy and the caller's document
  // stays whole.
  xmlDoc* const copy = xmlCopyDoc(styleSheet.tree, true);
  const StyleSheet sheet(xsltParseStylesheetDoc(copy));
  if (!sheet) {
    // No style sheet was made that could own the copy.
    xmlFreeDoc(copy);
    return false;
  }
  const Context context(xsltNewTransformContext(sheet.get(), input.tree));
  // A style sheet can be returned although errors were counted in it.
  if (!context || sheet->errors != 0) return false;
  xsltSetCtxtSecurityPrefs(prohibitions, context.get());
  // Ends a style sheet that would otherwise recurse or loop without end.
  context->opLimit = kMaximumSteps;
  // The old result goes before the new one is made, so `output` must be neither `input` nor
  // `styleSheet`.
  xmlFreeDoc(output.tree);
  output.tree =
      xsltApplyStylesheetUser(sheet.get(), input.tree, nullptr, nullptr, nullptr, context.get());
  // A stopped transformation may still yield a tree, hence the look at the state. A result without
  // a root element, such as plain text, counts as failure; `output` keeps and later frees it.
  return output.tree && context->state == XSLT_STATE_OK && xmlDocGetRootElement(output.tree);
}

std::int32_t SaveXmlDocument(const XmlDocument& document, std::u16string_view path) {
  // Makes an HRESULT of a Win32 error: 5 becomes 0x80070005, which is negative as a signed number.
  constexpr std::uint32_t kOfWin32 = 0x80070000;
  xmlChar* text = nullptr;
  int size = 0;
  xmlDocDumpMemoryEnc(document.tree, &text, &size, "UTF-8");
  if (!text) return static_cast<std::int32_t>(kOfWin32 | ERROR_NOT_ENOUGH_MEMORY);
  const bool isWritten =
      SaveFile(path, {reinterpret_cast<const char*>(text), static_cast<size_t>(size)});
  // Fetched before anything else is called that might change it.
  const std::uint32_t error = GetLastError();
  xmlFree(text);
  return isWritten ? 0 : static_cast<std::int32_t>(kOfWin32 | error);
}

}  // namespace windows
