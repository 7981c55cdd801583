#include "models/wire/refusal_words.h"

#include "base/json/elements.h"

namespace brask {

std::string refusal_words(const ModelReply& reply) {
  std::string words;
  for (const Json& item : elements(reply.output)) {
    for (const Json& part : elements(item["content"])) {
      if (part["type"] == "refusal") words += part["refusal"].text().value_or("");
    }
  }
  if (words.empty() && reply.refusal) {
    words = reply.refusal->text().value_or((*reply.refusal)["explanation"].text().value_or(""));
  }
  return words;
}

}  // namespace brask
