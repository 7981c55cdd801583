#include "models/providers/ask_model.h"

#include "base/crypto/random.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/model_call.h"

namespace brask {

namespace {

std::string ask(const EngineSettings& config, std::string_view instructions,
                std::string_view question, const std::string& id, std::string& heard) {
  const WireFormat& format = wire_format(config.provider);
  const WireItems items = {format.user_message({{{"type", "input_text"}, {"text", question}}})};
  const auto listen = [&](const StreamEvent& event) {
    if (event.kind == StreamEvent::Kind::text) heard += event.text;
  };
  const ModelReply reply = call_model({.config = config,
                                       .instructions = instructions,
                                       .input = items,
                                       .tools = {},
                                       .session_id = id,
                                       .on_event = listen,
                                       // Another attempt says it all again.
                                       .on_retry = [&](const ModelRetry&) { heard.clear(); }});
  if (config.count_reply) config.count_reply(config, reply, id);
  return is_blank(heard) ? format.digest(reply, false).text : heard;
}

}  // namespace

std::string ask_model(EngineSettings config, std::string_view instructions,
                      std::string_view question, std::string_view purpose) {
  const std::string id = std::string(purpose) + "-" + new_uuid();
  for (;;) {
    config.unbounded_connection_retries = false;  // there may be nobody who could cancel
    std::string heard;
    try {
      return std::string(trim(ask(config, instructions, question, id, heard)));
    } catch (const ModelError&) {
      if (!heard.empty() || !config.move_to_stand_in()) throw;
    }
  }
}

}  // namespace brask
