// Some placeholders only the older framework can fill in. It is asked by a message.
#pragma once

#include <string>

#include "platform/tessel/messages.h"
#include "platform/tessel/root.h"

namespace bl {

// "%ProductVersion%" and its like, as the older framework knows them. "Not found" when that changes
// nothing; after a failure, too, the text is as it was.
inline qon::result_t ExpandMacros(std::u16string& text) {
  tessel::IRoot* const root = g_root;
  if (!root) return qon::eUnexpected;
  std::u16string expanded = text;
  const qon::result_t result = root->SendMessage(
      {.messageClass = tessel::kTextClass, .messageId = tessel::kExpandText, .buffer = &expanded});
  if (!qon::QON_SUCCEEDED(result)) return result;
  if (expanded == text) return qon::eNotFound;
  text = std::move(expanded);
  return qon::sOk;
}

}  // namespace bl
