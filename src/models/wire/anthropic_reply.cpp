/*
 * Reads an Anthropic message into a ModelReply, from whole JSON or from the events of a stream.
 * For a stream, take() sorts the events by type: blocks_ holds the content by its index, message_
 * what is said of the whole, and usage_ the counts. finish() joins them into the JSON of a whole
 * message and gives it to read_anthropic_message, so both ways share its checks. It needs
 * message_stop to have come, and it moves the gathered parts out, so it is meant for one call.
 */
#include "models/wire/anthropic_reply.h"

#include "base/text/trim.h"

namespace brask {

namespace {

using Kind = StreamEvent::Kind;

std::optional<ReplyUsage> parse_usage(const Json& usage) {
  const Json& written = usage["cache_creation"];
  const auto count = [](const Json& value) { return value.natural().value_or(0); };
  const auto input = usage["input_tokens"].natural();
  const auto output = usage["output_tokens"].natural();
  const auto cached = usage["cache_read_input_tokens"].natural();
  ReplyUsage parsed;
  parsed.cache_write_tokens = count(usage["cache_creation_input_tokens"]);
  // The counts by lifetime are used only when the sum is missing or zero, so nothing is counted
  // twice.
  if (parsed.cache_write_tokens == 0) {
    parsed.cache_write_tokens = add_counts(count(written["ephemeral_5m_input_tokens"]),
                                           count(written["ephemeral_1h_input_tokens"]));
  }
  // No usage at all is told apart from a usage of zero: an input_tokens of 0 that is present still
  // gives a result.
  if (!input && !output && !cached && parsed.cache_write_tokens == 0) return std::nullopt;
  parsed.cached_tokens = cached.value_or(0);
  parsed.cached_tokens_available = cached.has_value();
  // The service's input_tokens leaves out what the cache read or wrote. 100 with 900 read and 50
  // written makes 1050.
  parsed.input_tokens =
      add_counts(add_counts(input.value_or(0), parsed.cached_tokens), parsed.cache_write_tokens);
  parsed.output_tokens = output.value_or(0);
  parsed.total_tokens = add_counts(parsed.input_tokens, parsed.output_tokens);
  return parsed;
}

// A call with a text in the place of its arguments is refused later.
Json read_or_as_text(const std::string& input) try {
  return parse_json(input);
} catch (const JsonError&) {
  return input;
}

}  // namespace

ModelReply read_anthropic_message(const Json& message) {
  const std::string reason(message["stop_reason"].text().value_or(""));
  // A whole message has a reason for its end, so one without it was cut off and counts as a broken
  // attempt.
  if (reason.empty()) {
    throw AttemptError::broken("the stream ended before message_stop (no stop_reason)");
  }
  const Json& details = message["stop_details"];
  const bool is_refusal = reason == "refusal";
  ModelReply reply;
  reply.usage = parse_usage(message["usage"]);
  reply.model = message["model"].text();
  reply.stop_reason = reason;
  reply.output = message.find("content") ? message["content"] : Json(JsonArray());
  reply.truncated = reason == "max_tokens" || reason == "model_context_window_exceeded";
  if (reply.truncated || is_refusal) {
    // Set for a refusal as well as for a reply cut short.
    reply.incomplete_details = Json{{"reason", reason}};
    if (!details.is_null()) reply.incomplete_details->set("stop_details", details);
  }
  // A refusal without details still has to be seen as one, so it gets a small object in their
  // place.
  if (is_refusal) reply.refusal = details.is_null() ? Json{{"type", "refusal"}} : details;
  return reply;
}

void StreamedAnthropicMessage::take(const Json& event) {
  const auto type = event["type"].text().value_or("");
  // An event without an index counts for block 0.
  const std::uint64_t place = event["index"].natural().value_or(0);
  if (type == "message_start") return take_message(event["message"]);
  if (type == "content_block_start") return begin_block(event, place);
  if (type == "content_block_delta") return take_delta(event["delta"], place);
  if (type == "content_block_stop") return end_block(place);
  if (type == "message_delta") {
    take_message(event["delta"]);
    // In this event the usage stands beside the delta, not in it, so it is wrapped to go the same
    // way.
    take_message({{"usage", event["usage"]}});
  }
  // Events of other types, such as pings, are passed over.
  if (type == "message_stop") stop();
}

// Takes over what is said of the message as a whole.
void StreamedAnthropicMessage::take_message(const Json& message) {
  watchdog_.progress();
  for (const char* name : {"model", "stop_reason", "stop_details"}) {
    // A null never wipes out a known value: message_start has a null stop_reason, and
    // message_delta brings the real one.
    if (!message[name].is_null()) message_.set(name, message[name]);
  }
  take_usage(usage_, parse_usage(message["usage"]));
}

void StreamedAnthropicMessage::begin_block(const Json& event, std::uint64_t place) {
  // Closed blocks stay in blocks_, so an index can't be used again after its end either.
  if (blocks_.contains(place)) throw AttemptError::broken("duplicate content block start");
  const Json* block = event.find("content_block");
  if (!block) return;
  size_.add(*block);
  Block& begun = blocks_[place];
  begun.value = *block;
  if ((*block)["type"] == "tool_use") {
    // An input that is present, even if empty, marks a tool call as open. take_input asks for it,
    // end_block clears it, and stop() refuses to end while one is left.
    begun.input.emplace();
    return watchdog_.tool_input_started();
  }
  watchdog_.progress();
  if ((*block)["type"] == "thinking") on_event_({.kind = Kind::reasoning_started});
}

void StreamedAnthropicMessage::take_delta(const Json& delta, std::uint64_t place) {
  struct Text {
    std::string_view delta;
    const char* member;
    std::optional<Kind> event;
  };
  static constexpr Text kTexts[] = {{"text_delta", "text", Kind::text},
                                    {"thinking_delta", "thinking", Kind::reasoning},
                                    {"signature_delta", "signature", std::nullopt}};
  const auto type = delta["type"].text().value_or("");
  if (type == "input_json_delta") return take_input(delta["partial_json"], place);
  for (const Text& text : kTexts) {
    if (text.delta != type) continue;
    const auto piece = delta[text.member].text().value_or("");
    // An empty piece isn't progress for the watchdog and isn't reported.
    if (piece.empty()) return;
    watchdog_.progress();
    size_.add(piece.size());
    if (const auto block = blocks_.find(place); block != blocks_.end()) {
      // Pieces are gathered apart from the block's value and joined to it in finish().
      block->second.texts[text.member] += piece;
    }
    if (text.event) on_event_({.kind = *text.event, .text = std::string(piece)});
  }
}

void StreamedAnthropicMessage::take_input(const Json& piece, std::uint64_t place) {
  if (!piece.text()) {
    throw AttemptError::broken("invalid tool input_json_delta: missing string fragment");
  }
  const auto block = blocks_.find(place);
  if (block == blocks_.end() || !block->second.input) {
    throw AttemptError::broken("tool argument delta without an open tool_use block");
  }
  // An empty fragment is allowed, but mustn't keep a stalled stream alive.
  if (!piece.text()->empty()) watchdog_.tool_input_progress();
  size_.add(piece.text()->size());
  *block->second.input += *piece.text();
}

void StreamedAnthropicMessage::end_block(std::uint64_t place) {
  watchdog_.progress();
  Kind kind = Kind::item_finished;
  if (const auto found = blocks_.find(place); found != blocks_.end()) {
    Block& block = found->second;
    if (std::as_const(block.value)["type"] == "thinking") kind = Kind::reasoning_finished;
    // Takes the text and closes the call in one step, so a later fragment for this block is
    // refused.
    if (const auto input = std::exchange(block.input, std::nullopt)) {
      watchdog_.tool_input_ended();
      // The fragments are JSON only when all are joined, so they are parsed here. With none, the
      // input from the block's start stays.
      if (!is_blank(*input)) block.value.set("input", read_or_as_text(*input));
    }
  }
  on_event_({.kind = kind});
}

void StreamedAnthropicMessage::stop() {
  watchdog_.progress();
  watchdog_.tool_input_ended();
  for (const auto& [place, block] : blocks_) {
    // The arguments may lack their end, so the call mustn't be used.
    if (block.input) {
      throw AttemptError::broken("message_stop before tool argument block was closed");
    }
  }
  stopped_ = true;
}

// Doesn't ask for stopped_, so it can tell the model and the usage of a stream that is still
// running or has broken off.
ModelReply StreamedAnthropicMessage::told() const {
  const Json* model = message_.find("model");
  return {.usage = usage_,
          .model = model ? std::optional<std::string>(model->text()) : std::nullopt};
}

ModelReply StreamedAnthropicMessage::finish(bool) {
  if (!stopped_) throw AttemptError::broken("stream ended before message_stop");
  JsonArray content;
  for (auto& [place, block] : blocks_) {
    for (const auto& [member, more] : block.texts) {
      if (!block.value.object()) break;
      const Json& begun = std::as_const(block.value)[member];
      // A block may begin with some text of its own: "Hel" at the start and "lo" in the deltas
      // give "Hello".
      block.value.set(member, std::string(begun.text().value_or("")) + more);
    }
    content.push_back(std::move(block.value));
  }
  message_.set("content", std::move(content));
  ModelReply reply = read_anthropic_message(std::move(message_));
  // message_ never gets a usage member, so the reply has none until the counts are put in here.
  reply.usage = usage_;
  return reply;
}

}  // namespace brask
