#include "models/wire/responses_reply.h"

#include "base/json/json_or_null.h"
#include "models/wire/tool_call.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

using Kind = StreamEvent::Kind;

std::optional<ReplyUsage> parse_usage(const Json& usage) {
  const Json& input_details = usage["input_tokens_details"];
  const auto input = usage["input_tokens"].natural();
  const auto output = usage["output_tokens"].natural();
  const auto cached = input_details["cached_tokens"].natural();
  ReplyUsage parsed;
  parsed.total_tokens = usage["total_tokens"].natural();
  if (!input && !output && !parsed.total_tokens) return std::nullopt;
  if (!parsed.total_tokens && (input || output)) {
    parsed.total_tokens = add_counts(input.value_or(0), output.value_or(0));
  }
  parsed.cost = usage["cost_usd"].number();
  parsed.input_tokens = input.value_or(0);
  parsed.cached_tokens = cached.value_or(0);
  parsed.cache_write_tokens = input_details["cache_write_tokens"].natural().value_or(0);
  parsed.output_tokens = output.value_or(0);
  parsed.reasoning_tokens =
      usage["output_tokens_details"]["reasoning_tokens"].natural().value_or(0);
  parsed.cached_tokens_available = cached.has_value();
  return parsed;
}

std::optional<Json> unless_null(const Json& value) {
  return value.is_null() ? std::nullopt : std::optional(value);
}

bool is_call(const Json& item) { return item["type"] == "function_call"; }

// Whether there are any: in "{}" and "null" nothing has a name.
bool are_any(std::string_view arguments) { return arguments.find('"') != arguments.npos; }

// The same text for all ways to write them.
std::string uniform(const std::string& arguments) {
  const Json read = json_or_null(arguments);
  return read.object() ? write_json(read) : arguments;
}

}  // namespace

ModelReply read_response(const Json& response) {
  const bool is_cut = response["status"] == "incomplete";
  if ((response["status"] != "completed" && !is_cut) || !response["output"].array()) {
    throw AttemptError::broken("the API returned an unfinished JSON response");
  }
  ModelReply reply;
  reply.usage = parse_usage(response["usage"]);
  reply.model = response["model"].text();
  reply.stop_reason = response["stop_reason"].text();
  reply.output = response["output"];
  reply.incomplete_details = unless_null(response["incomplete_details"]);
  reply.refusal = unless_null(response["refusal"]);
  reply.truncated = is_cut;
  return reply;
}

void StreamedResponse::take(const Json& event) {
  const auto type = event["type"].text().value_or("");
  const std::uint64_t place = event["output_index"].natural().value_or(items_.size());
  const auto tell = [&](Kind kind) {
    watchdog_.progress();
    on_event_({.kind = kind});
  };
  if (const auto model = event["response"]["model"].text()) model_ = *model;
  if (type == "response.output_text.delta") return take_text(event, Kind::text);
  if (type == "response.reasoning_summary_text.delta") return take_text(event, Kind::reasoning);
  if (type == "response.reasoning_summary_part.added") return tell(Kind::reasoning_started);
  if (type == "response.reasoning_summary_part.done") return tell(Kind::reasoning_finished);
  if (type == "response.output_item.added") return begin_item(event["item"], place);
  if (type == "response.output_item.done") return end_item(event["item"], place);
  if (type == "response.function_call_arguments.delta") return take_arguments(event, place);
  if (type == "response.function_call_arguments.done") {
    watchdog_.progress();
    watchdog_.tool_input_ended();
    note_arguments(event, place);
  }
  if (type == "response.completed" || type == "response.incomplete") end(event);
}

void StreamedResponse::take_text(const Json& event, Kind kind) {
  const auto piece = event["delta"].text().value_or("");
  if (piece.empty()) return;
  watchdog_.progress();
  size_.add(piece.size());
  if (kind == Kind::text) text_ += piece;
  on_event_({.kind = kind, .text = std::string(piece)});
}

void StreamedResponse::begin_item(const Json& item, std::uint64_t place) {
  if (!is_call(item)) return watchdog_.progress();
  open_call(place);
  note_arguments(item, place);
  watchdog_.tool_input_started();
}

void StreamedResponse::open_call(std::uint64_t place) {
  constexpr std::size_t kPlace = 64;  // with what is noted beside it
  if (open_calls_.insert(place).second) size_.add(kPlace);
}

void StreamedResponse::take_arguments(const Json& event, std::uint64_t place) {
  open_call(place);
  const auto piece = event["delta"].text().value_or("");
  if (piece.empty()) return;
  size_.add(piece.size());
  pieces_[place] += piece;
  watchdog_.tool_input_progress();
}

// They come in pieces, and then as a whole, which some services write in another way. The next call
// may have the same place.
void StreamedResponse::note_arguments(const Json& call, std::uint64_t place) {
  for (const std::string& told : {std::exchange(pieces_[place], {}), arguments_in(call)}) {
    if (are_any(told) && arguments_.insert(uniform(told)).second) size_.add(told.size());
  }
}

void StreamedResponse::end_item(const Json& item, std::uint64_t place) {
  watchdog_.progress();
  watchdog_.tool_input_ended();
  on_event_({.kind = Kind::item_finished});
  if (!item.object()) return;
  if (is_call(item)) {
    open_calls_.erase(place);
    note_arguments(item, place);
  }
  size_.add(item);
  items_[place] = item;
  text_.clear();
}

void StreamedResponse::end(const Json& event) {
  watchdog_.progress();
  watchdog_.tool_input_ended();
  const Json* told = event.find("response");
  if (told && !told->object()) throw AttemptError::broken("invalid terminal response object");
  Json response = told ? *told : Json(JsonObject());
  if (event["type"] == "response.incomplete") response.set("status", "incomplete");
  if (!response.find("status")) response.set("status", "completed");

  // Some services don't say again what they have streamed.
  Json& output = response.member("output");
  const bool is_empty = output.is_null() || (output.array() && output.array()->empty());
  if (is_empty && !text_.empty()) {
    const std::uint64_t place = items_.empty() ? 0 : items_.rbegin()->first + 1;
    items_[place] = assistant_message(ProviderKind::openai_responses, text_);
  }
  if (is_empty && !items_.empty()) {
    JsonArray items;
    for (auto& [place, item] : items_) items.push_back(std::move(item));
    output = std::move(items);
  }
  JsonArray* const all = output.array();
  for (const std::uint64_t place : open_calls_) {
    if (!all || place >= all->size() || !is_call((*all)[place])) {
      throw AttemptError::broken("terminal response omitted an unfinished function call");
    }
  }
  if (all) refuse_calls_without_theirs(*all);
  response_ = std::move(response);
}

// Some calls need no arguments. But where some were streamed that no call has in the end, nobody
// can say whose they are, and a call without any may do more than the model has asked for.
void StreamedResponse::refuse_calls_without_theirs(JsonArray& items) {
  for (const auto& [place, pieces] : pieces_) note_arguments(Json(), place);
  for (const Json& item : items) {
    if (is_call(item)) arguments_.erase(uniform(arguments_in(item)));
  }
  if (arguments_.empty()) return;
  for (Json& item : items) {
    if (is_call(item) && !are_any(arguments_in(item))) item.set("status", "incomplete");
  }
}

ModelReply StreamedResponse::finish(bool closed) {
  // Some gateways end the stream as that of a chat.
  const bool has_reply = !text_.empty() || !items_.empty();
  if (!response_ && closed && has_reply && open_calls_.empty()) end(JsonObject());
  if (!response_) throw AttemptError::broken("the stream ended before response.completed");
  return read_response(*response_);
}

}  // namespace brask
