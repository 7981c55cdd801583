#include "models/wire/wire_service.h"

#include "models/wire/openai_chat.h"

namespace brask {

const WireService& wire_service(ProviderKind kind) {
  static const OpenAiChat kChat;
  if (kind == ProviderKind::openai_chat) return kChat;
  throw Failure("Model services of the kind \"" + std::string(to_word(kind)) +
                "\" can't be used yet");
}

const WireFormat& wire_format(ProviderKind kind) { return wire_service(kind); }

}  // namespace brask
