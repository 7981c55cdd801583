/*
 * Turns answers of chat completions services into a ModelReply, whether they come whole or in
 * events. read_chat_reply reads one finished JSON object; StreamedChatReply gathers text,
 * reasoning, refusal and tool calls event by event, reports text and reasoning to the event sink
 * as they come, and builds the message only in finish. Both ways end in reply_of, which judges the
 * stop reason, so truncation, refusals and failures come out alike. Events have to be taken in
 * their order, and finish called once, at the end, as it moves gathered state out.
 */
#include "models/wire/chat_reply.h"

#include <algorithm>
#include <array>
#include <set>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "models/wire/attempt_error.h"
#include "models/wire/tool_call.h"

namespace brask {

namespace {

using Kind = StreamEvent::Kind;

// Vendors have several names for it; the first that is there decides.
const Json& reasoning_of(const Json& message) {
  return first_member(message, {"reasoning_content", "reasoning", "reasoning_text", "thought"});
}

// What stands in a text, or in the parts of a list.
std::string text_of(const Json& content) {
  std::string text(content.text().value_or(""));
  for (const Json& part : elements(content)) {
    text += part.text() ? *part.text() : part["text"].text().value_or("");
  }
  return text;
}

// How vendors say that an answer isn't all that the model wanted to say.
constexpr std::array<std::string_view, 3> kTooLong = {"length", "model_length",
                                                      "model_context_window_exceeded"};
constexpr std::array<std::string_view, 2> kFiltered = {"content_filter", "sensitive"};
constexpr std::array<std::string_view, 3> kBrokenOff = {"error", "network_error",
                                                        "insufficient_system_resource"};

// What follows from why the model stopped. Throws AttemptError when the service has failed.
ModelReply reply_of(Json message, std::optional<std::string> stop_reason,
                    const std::string& refusal) {
  const auto is_among = [&](const auto& reasons) {
    return stop_reason && std::ranges::find(reasons, *stop_reason) != reasons.end();
  };
  if (is_among(kBrokenOff)) {
    throw AttemptError::broken("the service has broken off its answer (" + *stop_reason + ")");
  }
  ModelReply reply;
  reply.output = std::move(message);
  reply.truncated = is_among(kTooLong);
  if (reply.truncated) reply.incomplete_details = Json{{"reason", *stop_reason}};
  // A filter's stop reason makes a refusal even without words from the model; it then has no
  // explanation.
  if (!refusal.empty() || is_among(kFiltered)) {
    reply.refusal = Json{{"type", "refusal"}};
    if (!refusal.empty()) reply.refusal->set("explanation", refusal);
  }
  reply.stop_reason = std::move(stop_reason);
  return reply;
}

// The choice that is read: the first, whatever else the service offers.
const Json* first_choice(const Json& event) {
  const JsonArray* choices = event["choices"].array();
  if (!choices) return nullptr;
  // A choice without an index counts as index 0, so services that leave it out still work.
  const auto found = std::ranges::find_if(
      *choices, [](const Json& choice) { return choice["index"].natural().value_or(0) == 0; });
  return found == choices->end() ? nullptr : &*found;
}

// Whether the arguments of a call are all there.
bool is_whole(const std::string& arguments) {
  // Blank counts as whole and {"a": 1} does too, while {"a": is still growing.
  return is_blank(arguments) || is_json_object(arguments);  // some calls need none
}

std::optional<std::uint64_t> largest(std::initializer_list<const Json*> counts) {
  std::optional<std::uint64_t> largest;
  // An empty optional compares less than any number, so a count that isn't told never hides one
  // that is, and a told 0 differs from none. With 0, nothing and 300 the result is 300.
  for (const Json* count : counts) largest = std::max(largest, count->natural());
  return largest;
}

}  // namespace

std::optional<ReplyUsage> parse_chat_usage(const Json& usage) {
  const Json& prompt_details = usage["prompt_tokens_details"];
  const auto first = [&](const char* name, const char* other_name) {
    const auto count = usage[name].natural();
    return count ? count : usage[other_name].natural();
  };
  const auto input = first("prompt_tokens", "input_tokens");
  const auto output = first("completion_tokens", "output_tokens");
  const auto cached =
      largest({&prompt_details["cached_tokens"], &usage["prompt_cache_hit_tokens"],
               &usage["cache_read_input_tokens"], &usage["input_tokens_details"]["cached_tokens"],
               &usage["cached_tokens"]});

  const auto total = usage["total_tokens"].natural();
  if (!input && !output && !total) return std::nullopt;
  ReplyUsage parsed;
  parsed.input_tokens = input.value_or(0);
  parsed.output_tokens = output.value_or(0);
  parsed.total_tokens = total;
  if (!parsed.total_tokens && (input || output)) {
    parsed.total_tokens = add_counts(parsed.input_tokens, parsed.output_tokens);
  }
  parsed.cached_tokens = cached.value_or(0);
  // Tells a cached count of 0 apart from one that the service never gave; cached_tokens is 0 in
  // both cases.
  parsed.cached_tokens_available = cached.has_value();
  parsed.cache_write_tokens =
      largest({&prompt_details["cache_write_tokens"], &usage["cache_creation_input_tokens"],
               &usage["cache_write_tokens"]})
          .value_or(0);
  parsed.reasoning_tokens =
      usage["completion_tokens_details"]["reasoning_tokens"].natural().value_or(0);
  parsed.cost = usage["cost"].number();
  return parsed;
}

void StreamedList::merge(const Json& pieces) {
  if (!pieces.array()) return;
  for (const Json& piece : *pieces.array()) {
    const auto place = piece["index"].natural();
    // The index is taken as a position in entries_, so it reaches an earlier entry only when it is
    // smaller than their number. A piece with a larger index, with none, or with another type than
    // the entry it points to is added at the end.
    Entry* const entry = place && *place < entries_.size() ? &entries_[*place] : nullptr;
    JsonObject* const members = entry ? entry->value.object() : nullptr;
    if (!members || std::as_const(entry->value)["type"] != piece["type"]) {
      entries_.push_back({piece});
      continue;
    }
    for (const auto& [name, value] : *piece.object()) {
      const std::string key{std::string_view(name)};
      const bool grows = key == "text" || key == "data" || key == "signature" || key == "summary";
      if (grows && value.text()) {
        const auto [text, fresh] = entry->texts.try_emplace(key);
        // The first growing piece brings along what the entry already holds: after {"text":
        // "Hel"}, a piece "lo" starts from "Hel" and makes "Hello". The growing text lives in
        // texts, and the value stays behind until take writes it back.
        if (fresh) text->second = std::as_const(entry->value)[key].text().value_or("");
        text->second += *value.text();
      } else if (!value.is_null()) {
        members->set(key, value);
        // The new value replaces the whole member; a text left in texts would overwrite it again
        // in take.
        entry->texts.erase(key);
      }
    }
  }
}

JsonArray StreamedList::take() {
  JsonArray list;
  for (Entry& entry : entries_) {
    for (const auto& [name, text] : entry.texts) entry.value.set(name, text);
    list.push_back(std::move(entry.value));
  }
  return list;
}

void StreamedChatReply::take(const Json& event) {
  if (const auto model = event["model"].text()) model_ = *model;
  // Usage is read before the choice, because an event may bring usage and no choice at all.
  take_usage(usage_, parse_chat_usage(event["usage"]));
  const Json* const choice = first_choice(event);
  if (!choice) return;

  // Some gateways send the whole message in one event, and others once more behind its end.
  const Json& delta = (*choice)["delta"];
  // Without a delta the message is read in its place, but only until a stop reason has come; a
  // message repeated after that would double the text.
  if (!delta.is_null() || !stop_reason_) {
    take_delta(delta.is_null() ? (*choice)["message"] : delta);
  }
  const auto reason = (*choice)["finish_reason"].text().value_or("");
  if (reason.empty()) return;
  watchdog_.progress();
  watchdog_.tool_input_ended();
  stop_reason_ = reason;
}

void StreamedChatReply::take_delta(const Json& delta) {
  if (const auto refusal = delta["refusal"].text().value_or(""); !refusal.empty()) {
    watchdog_.progress();
    size_.add(refusal.size());
    refusal_ += refusal;
  }
  take_reasoning(delta);
  if (const std::string text = text_of(delta["content"]); !text.empty()) {
    watchdog_.progress();
    watchdog_.tool_input_ended();
    size_.add(text.size());
    end_reasoning();
    text_ += text;
    on_event_({.kind = Kind::text, .text = text});
  }
  if (const JsonArray* pieces = delta["tool_calls"].array()) {
    for (std::size_t place = 0; place < pieces->size(); ++place) {
      take_tool_call((*pieces)[place], place);
    }
  }
}

void StreamedChatReply::take_reasoning(const Json& delta) {
  if (const Json* details = delta.find("reasoning_details")) {
    watchdog_.progress();
    size_.add(*details);
    reasoning_details_.merge(*details);
  }
  const auto piece = reasoning_of(delta).text().value_or("");
  if (piece.empty()) return;
  watchdog_.progress();
  size_.add(piece.size());
  // exchange sets the flag and gives its old value, so the start is reported once for each stretch
  // of reasoning.
  if (!std::exchange(is_reasoning_, true)) on_event_({.kind = Kind::reasoning_started});
  reasoning_ += piece;
  on_event_({.kind = Kind::reasoning, .text = std::string(piece)});
}

// Nobody says so: it's over when the answer begins.
void StreamedChatReply::end_reasoning() {
  if (std::exchange(is_reasoning_, false)) on_event_({.kind = Kind::reasoning_finished});
}

// A piece with an id of its own belongs to no call that is whole already.
StreamedChatReply::ToolCall& StreamedChatReply::call_for(const Json& piece, std::uint64_t place) {
  const std::uint64_t index = piece["index"].natural().value_or(place);
  // Finds the newest call of this index: the first key of any later index, then one step back.
  // With calls {0,0}, {0,1} and {2,0}, index 0 gives {0,1}; index 1 also lands on {0,1}, and the
  // check of the index below turns it down.
  const auto next = calls_.lower_bound({index + 1, 0});
  const auto last = next == calls_.begin() ? calls_.end() : std::prev(next);
  std::size_t count = 0;
  if (last != calls_.end() && last->first.first == index) {
    const ToolCall& call = last->second;
    const auto id = piece["id"].text().value_or("");
    // A new call under an old index takes an id that differs from the known one, a name, and
    // earlier arguments that are whole. After {"x": 1} under id a at index 0, a named piece with
    // id b opens {0,1}; after {"x": alone it goes on with the same call.
    const bool is_another = !id.empty() && !call.id.empty() && id != call.id &&
                            !piece["function"]["name"].text().value_or("").empty();
    if (!is_another || !is_whole(call.arguments)) return last->second;
    count = last->first.second + 1;
  }
  watchdog_.tool_input_started();
  return calls_[{index, count}];
}

void StreamedChatReply::take_tool_call(const Json& piece, std::uint64_t place) {
  if (!piece.object()) return;
  end_reasoning();
  size_.add(piece);
  ToolCall& call = call_for(piece, place);

  const Json& function = piece["function"];
  const Json& arguments = function["arguments"];
  if (!arguments.is_null() && !arguments.text()) {
    throw AttemptError::broken("invalid tool argument delta: expected a JSON string fragment");
  }
  const auto id = piece["id"].text().value_or("");
  const auto name = function["name"].text().value_or("");
  const auto more_arguments = arguments.text().value_or("");
  if (!id.empty() || !name.empty() || !more_arguments.empty()) watchdog_.tool_input_progress();
  if (!id.empty()) call.id = id;
  // Names may come in pieces or be repeated whole: "read" then "_file" gives "read_file", while a
  // second "read" right after "read" adds nothing.
  if (name != call.name) call.name += name;  // some tell it with each piece
  call.arguments += more_arguments;

  for (const auto& [key, value] : *piece.object()) {
    const bool known = key == "id" || key == "index" || key == "type" || key == "function";
    if (known || value.is_null()) continue;
    Json* const earlier = call.others.find(key);
    // Objects are merged member by member, one level deep; any other value takes the place of the
    // earlier one. These members go out with the call in message.
    if (earlier && earlier->object() && value.object()) {
      for (const auto& [member, inner] : *value.object()) earlier->object()->set(member, inner);
    } else {
      call.others.set(key, value);
    }
  }
}

Json StreamedChatReply::message() {
  JsonObject message = {{"role", "assistant"}, {"content", text_}};
  if (text_.empty() && calls_.empty()) message.set("content", nullptr);
  // Some services give each piece of a call the name of its tool and another id. Its beginning has
  // no arguments yet, and would run as a call that needs none.
  std::set<std::pair<std::uint64_t, std::string_view>> with_arguments;
  for (const auto& [place, call] : calls_) {
    if (!is_blank(call.arguments)) with_arguments.emplace(place.first, call.name);
  }
  JsonArray calls;
  for (auto& [place, call] : calls_) {
    // For example, three pieces named f at index 0, with id a and no arguments, id b and {"x": and
    // id c and 1}, make an empty call {0,0} and a call {0,1} that ends up with id c. The empty one
    // is left out here.
    if (is_blank(call.arguments) && with_arguments.contains({place.first, call.name})) continue;
    // A call without an id gets one from its place among the calls that are kept, starting at
    // call_0.
    if (call.id.empty()) call.id = "call_" + std::to_string(calls.size());
    call.others.set("id", call.id);
    call.others.set("type", "function");
    call.others.set("function", {{"name", call.name}, {"arguments", call.arguments}});
    calls.push_back(std::move(call.others));
  }
  if (!calls.empty()) message.set("tool_calls", std::move(calls));
  if (!reasoning_.empty()) message.set("reasoning_content", reasoning_);
  if (!reasoning_details_.empty()) message.set("reasoning_details", reasoning_details_.take());
  return message;
}

ModelReply StreamedChatReply::finish(bool closed) {
  // Some services never say why they stop. A call may then be half a call.
  const bool whole = calls_.empty() && (!text_.empty() || !reasoning_.empty() || !refusal_.empty());
  // With a stop reason the reply stands as it is. Without one, it counts only if the stream was
  // closed and brought text, reasoning or a refusal but no call.
  if (!stop_reason_ && !(closed && whole)) {
    throw AttemptError::broken("the stream ended before its final chunk");
  }
  // A reply of reasoning alone has had no text or call to end it.
  end_reasoning();
  on_event_({.kind = Kind::item_finished});
  ModelReply reply = reply_of(message(), std::move(stop_reason_), refusal_);
  reply.usage = usage_;
  reply.model = std::move(model_);
  return reply;
}

ModelReply read_chat_reply(const Json& reply) {
  const JsonArray* const choices = reply["choices"].array();
  const Json choice = choices && !choices->empty() ? choices->front() : Json();
  const Json& message = choice["message"];
  if (!message.object() || choice["finish_reason"].is_null()) {
    throw AttemptError::broken("the API returned an unfinished JSON response");
  }
  const Json* const content = message.find("content");
  // A content of null is kept as null; only a missing one becomes empty text.
  JsonObject output = {{"role", "assistant"}, {"content", content ? *content : Json("")}};
  const auto keep = [&](const char* name, const Json& value) {
    if (!value.is_null()) output.set(name, value);
  };
  keep("tool_calls", message["tool_calls"]);
  keep("reasoning_content", reasoning_of(message));
  keep("reasoning_details", message["reasoning_details"]);

  ModelReply read =
      reply_of(std::move(output), std::optional<std::string>(choice["finish_reason"].text()),
               std::string(message["refusal"].text().value_or("")));
  read.usage = parse_chat_usage(reply["usage"]);
  read.model = reply["model"].text();
  return read;
}

}  // namespace brask
