#include "models/wire/gemini_reply.h"

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using Kind = StreamEvent::Kind;

ReplyUsage parse_usage(const Json& usage) {
  const auto input = usage["promptTokenCount"].natural();
  const auto output = usage["candidatesTokenCount"].natural();
  const auto thoughts = usage["thoughtsTokenCount"].natural();
  const auto cached = usage["cachedContentTokenCount"].natural();
  ReplyUsage parsed;
  parsed.input_tokens = input.value_or(0);
  parsed.cached_tokens = cached.value_or(0);
  parsed.cached_tokens_available = cached.has_value();
  parsed.reasoning_tokens = thoughts.value_or(0);
  parsed.output_tokens = add_counts(output.value_or(0), parsed.reasoning_tokens);
  parsed.total_tokens = usage["totalTokenCount"].natural();
  if (!parsed.total_tokens && (input || output || thoughts)) {
    parsed.total_tokens = add_counts(parsed.input_tokens, parsed.output_tokens);
  }
  return parsed;
}

const Json& first_candidate(const Json& event) {
  static const Json kNone;
  const JsonArray* candidates = event["candidates"].array();
  return candidates && !candidates->empty() ? candidates->front() : kNone;
}

// Why the model has stopped, or wasn't asked at all. Nothing while it goes on.
std::optional<std::string> stop_reason_in(const Json& event) {
  const Json* finished = first_candidate(event).find("finishReason");
  const Json& told = finished ? *finished : event["promptFeedback"]["blockReason"];
  const std::string reason(told.text().value_or(""));
  if (reason.empty() || reason.ends_with("_UNSPECIFIED")) return std::nullopt;
  if (reason == "UNEXPECTED_TOOL_CALL" || reason == "MALFORMED_FUNCTION_CALL") {
    throw AttemptError::broken("Gemini rejected the tool call (" + reason + "); it was not run");
  }
  return reason;
}

const Json& signature_of(const Json& part) {
  return first_member(part, {"thoughtSignature", "thought_signature"});
}

bool is_thought(const Json& part) { return part["thought"] == true; }

}  // namespace

ModelReply read_gemini_reply(const Json& whole) {
  const EventSink ignore = [](const StreamEvent&) {};
  StreamWatchdog watchdog({}, ignore);
  StreamedGeminiReply reply(watchdog, ignore);
  reply.take(whole);
  return reply.finish(true);
}

void StreamedGeminiReply::take(const Json& event) {
  if (const auto model = event["modelVersion"].text()) model_ = *model;
  if (event["usageMetadata"].object()) take_usage(usage_, parse_usage(event["usageMetadata"]));
  if (auto reason = stop_reason_in(event)) {
    stop_reason_ = std::move(reason);
    watchdog_.progress();
  }
  for (const Json& part : elements(first_candidate(event)["content"]["parts"])) take_part(part);
}

void StreamedGeminiReply::take_part(const Json& part) {
  const Json& call = part["functionCall"];
  if (call.find("partialArgs") || call["willContinue"] == true) {
    throw AttemptError::broken(
        "Gemini returned partial function arguments instead of a complete args object; tool was "
        "not run");
  }
  if (!part.object()) return;
  const auto text = part["text"].text().value_or("");
  if (!text.empty() || part.find("functionCall") || part.find("thoughtSignature")) {
    watchdog_.progress();
  }
  set_thinking(is_thought(part));
  if (!text.empty()) {
    on_event_({.kind = is_thinking_ ? Kind::reasoning : Kind::text, .text = std::string(text)});
  }
  append(part);
}

void StreamedGeminiReply::set_thinking(bool thinking) {
  if (thinking == is_thinking_) return;
  is_thinking_ = thinking;
  on_event_({.kind = thinking ? Kind::reasoning_started : Kind::reasoning_finished});
}

void StreamedGeminiReply::append(const Json& part) {
  size_.add(part);
  const auto text = part["text"].text();
  const Json* last = parts_.empty() ? nullptr : &parts_.back().value;
  const bool goes_on = last && parts_.back().text && is_thought(*last) == is_thought(part) &&
                       !last->find("thoughtSignature") && (text || is_thought(part));
  if (!goes_on) {
    parts_.push_back({.value = part, .text = std::optional<std::string>(text)});
    return;
  }
  *parts_.back().text += text.value_or("");
  if (const Json& signature = signature_of(part); signature.text()) {
    parts_.back().value.set("thoughtSignature", signature);
  }
}

ModelReply StreamedGeminiReply::finish(bool) {
  if (!stop_reason_) throw AttemptError::broken("Gemini reply ended before finishReason");
  set_thinking(false);
  on_event_({.kind = Kind::item_finished});
  JsonArray output;
  for (Part& part : parts_) {
    if (part.text) part.value.set("text", *part.text);
    output.push_back(std::move(part.value));
  }
  ModelReply reply;
  reply.usage = usage_;
  reply.model = std::move(model_);
  reply.output = std::move(output);
  reply.truncated = stop_reason_ == "MAX_TOKENS";
  if (reply.truncated) reply.incomplete_details = Json{{"reason", "MAX_TOKENS"}};
  if (!reply.truncated && stop_reason_ != "STOP") reply.refusal = Json{{"reason", *stop_reason_}};
  reply.stop_reason = std::move(stop_reason_);
  return reply;
}

}  // namespace brask
