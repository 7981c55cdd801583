#include "models/providers/ask_model.h"

#include "base/crypto/random.h"
#include "base/text/trim.h"
#include "models/wire/model_call.h"

namespace brask {

std::string ask_model(CorvaleConfig config, std::string_view instructions,
                      std::string_view question, std::string_view purpose) {
  config.unbounded_connection_retries = false;  // there may be nobody who could cancel
  const WireFormat& format = wire_format(config.provider);
  const WireItems items = {format.user_message({{{"type", "input_text"}, {"text", question}}})};
  const std::string id = std::string(purpose) + "-" + new_uuid();
  std::string heard;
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
  if (is_blank(heard)) heard = format.digest(reply, false).text;
  return std::string(trim(heard));
}

}  // namespace brask
