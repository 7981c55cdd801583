#include "models/providers/ask_model.h"

#include "base/crypto/random.h"
#include "base/json/json_or_null.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/reply_counter.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// `heard` belongs to the caller, who can still see after an exception whether some text had come.
std::string ask(const EngineSettings& config, std::string_view instructions,
                std::string_view question, const std::string& id, std::string& heard) {
  const WireFormat& format = wire_format(config.provider);
  const WireItems items = {format.user_message({text_part(question)})};
  const auto listen = [&](const StreamEvent& event) {
    if (event.kind == StreamEvent::Kind::text) heard += event.text;
  };
  const auto count = reply_counter(config, id);
  const ModelReply reply = call_model({.config = config,
                                       .instructions = instructions,
                                       .input = items,
                                       .tools = {},
                                       .session_id = id,
                                       .on_event = listen,
                                       // Another attempt says it all again.
                                       .on_retry = [&](const ModelRetry&) { heard.clear(); },
                                       .on_broken_off = count});
  count(reply);
  // When the stream brought no text, it is taken from the finished reply.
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

std::string_view without_thoughts(std::string_view answer) {
  constexpr std::string_view kEnd = "</think>";
  const std::size_t end = answer.find(kEnd);
  // Some services leave out where they begin.
  if (end != answer.npos) return answer.substr(end + kEnd.size());
  return trim_start(answer).starts_with("<think>") ? "" : answer;
}

Json object_in_answer(std::string_view answer) {
  // Thoughts may have braces, too, and the object may speak of thoughts.
  for (const std::string_view text : {answer, without_thoughts(answer)}) {
    const std::size_t begin = text.find('{'), end = text.rfind('}');
    if (begin == text.npos || end == text.npos || end < begin) continue;
    // From the first opening to the last closing brace: 'Here: {"a":1}.' gives '{"a":1}'. With
    // '{x}</think>{"a":1}' the whole is no JSON, but the second round finds the object.
    Json found = json_or_null(text.substr(begin, end + 1 - begin));
    if (found.object()) return found;
  }
  return nullptr;
}

}  // namespace brask
