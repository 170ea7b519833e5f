// Texts for the user in the language of the product.
#pragma once

#include <cstdint>
#include <string>

#include "qon/object.h"

namespace bl {
struct IParamResolver;
}

namespace qon {

struct Culture {
  std::uint32_t id = 8;  // of the language; 8 for English
  std::string region;
  std::string rebrandingCode;
};

struct ILocalizer : IObject {
  virtual result_t GetString(const std::u16string& key, std::u16string& text) {
    return eNotImplemented;
  }
};

// The resolver gives the values of the parameters in the texts; without one they stay as they are.
struct ILocalizationManager : IObject {
  static constexpr InterfaceId iid = 0x9E168F3F;
  virtual result_t Reserved3() { return eNotImplemented; }
  virtual result_t GetLocalizer(const std::u16string& scope, const Culture& culture,
                                bl::IParamResolver* resolver, ILocalizer** localizer) {
    return eNotImplemented;
  }
  // `content` defines one text, "key = text": all that follows is the text, with its lines.
  virtual result_t CreateLocalizerFromString(const std::u16string& content, const Culture& culture,
                                             bl::IParamResolver* resolver, ILocalizer** localizer) {
    return eNotImplemented;
  }
};

struct ICultureConverter : IObject {
  static constexpr InterfaceId iid = 0xBCE7112A;
  // Some ask for the class as if it were the interface.
  static constexpr ClassId clsid = 0x465EBE3F;
  // The name of a localization is a language, then a region and a rebranding code that may be
  // missing: "en-US-bank".
  virtual result_t ConvertToCulture(const std::string& localization, Culture& culture) {
    return eNotImplemented;
  }
  virtual result_t GetLanguage(std::uint32_t id, std::string& language) { return eNotImplemented; }
};

}  // namespace qon
