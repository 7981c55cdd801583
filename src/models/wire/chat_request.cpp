/*
 * Builds the JSON body of a chat completions request from a ModelRequest. chat_request copies the
 * conversation, makes its image parts sendable, settles the ids of calls, and passes each item
 * through append_message, which drops, joins or inserts messages, partly as the ChatDialect asks.
 * Cache marks are set only when the list of messages is complete, and the members of the body
 * follow. OwnCallIds and ShortIds live for one request and are shared by its items, so these have
 * to go through in the order of the conversation.
 */
#include "models/wire/chat_request.h"

#include <algorithm>
#include <array>

#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/chat_dialect.h"
#include "models/wire/own_call_ids.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

struct Image {
  std::string url;
  std::string detail;
};

// The address may stand some levels down: {"image_url": {"image_url": "..."}}.
Image find_image(const Json& part) {
  Image image{.detail = std::string(part["detail"].text().value_or(""))};
  const Json* place = part.find("image_url");
  while (place && place->object()) {
    if (const auto detail = (*place)["detail"].text()) image.detail = *detail;
    const Json* url = place->find("url");
    const bool here = url && !url->text().value_or("").empty();
    place = here ? url : place->find("image_url");
  }
  if (place) image.url = place->text().value_or("");
  return image;
}

// The address of {"type": "url", "url"} or {"type": "base64", "media_type", "data"}.
std::string source_url(const Json& source) {
  if (source["type"] == "url") return std::string(source["url"].text().value_or(""));
  constexpr std::array<std::string_view, 4> kTypes = {"image/jpeg", "image/png", "image/gif",
                                                      "image/webp"};
  const auto type = source["media_type"].text().value_or("");
  const auto data = source["data"].text().value_or("");
  const bool known = source["type"] == "base64" && std::ranges::find(kTypes, type) != kTypes.end();
  if (!known || data.empty()) return "";
  return "data:" + std::string(type) + ";base64," + std::string(data);
}

// Gives a part of a message that is an image, in whatever form, the one that services
// take. An image that can't be sent becomes a remark; all else stays.
Json sendable_part(const Json& part) {
  const auto type = part["type"].text().value_or("");
  const bool is_source = type == "image";
  if (type != "input_image" && type != "image_url" && !is_source) return part;
  // Already in the wanted form, so its detail and other members go out untouched.
  if (type == "image_url" && !part["image_url"]["url"].text().value_or("").empty()) return part;

  Image image = find_image(part);
  if (is_source) image.url = source_url(part["source"]);
  JsonObject sendable;
  if (image.url.empty()) {
    sendable = {{"type", "text"},
                {"text", "[harness] image not sent: missing or invalid image URL or source."}};
  } else {
    Json address = {{"url", image.url}};
    // Any other detail is dropped, and the image still goes out.
    const bool known = image.detail == "low" || image.detail == "high" || image.detail == "auto";
    if (known) address.set("detail", image.detail);
    sendable = {{"type", "image_url"}, {"image_url", std::move(address)}};
  }
  if (const Json* mark = part.find("cache_control")) sendable.set("cache_control", *mark);
  return sendable;
}

constexpr std::array kReasoning = {"reasoning_content", "reasoning", "reasoning_details"};

// Ids of nine letters and digits for ids of any kind, each its own.
class ShortIds {
 public:
  void shorten(Json& id) {
    const auto text = id.text();
    if (!text) return;
    // The same long id gives the same short one, which keeps a tool's answer tied to its call.
    const auto [known, added] = short_ids_.try_emplace(std::string(*text));
    if (added) known->second = make(*text);
    id = known->second;
  }

 private:
  static constexpr std::size_t kSize = 9;

  std::string make(std::string_view id) {
    std::string letters;
    std::ranges::copy_if(id, std::back_inserter(letters), is_letter_or_digit);
    // call_1 leaves call1, five characters, and the first four digits of its hash fill it up to
    // nine.
    if (letters.size() < kSize) letters += sha256_hex(id);
    std::string candidate = letters.substr(0, kSize);
    // Two long ids may share their first nine letters: call_abcdefgh1 and call_abcdefgh2 both give
    // callabcde. The second is then hashed until a free one turns up. Nothing here is random, so
    // the same conversation gives the same ids again.
    while (!taken_.insert(candidate).second) {
      candidate = sha256_hex(candidate + "x", kSize);
    }
    return candidate;
  }

  std::map<std::string, std::string> short_ids_;
  std::set<std::string> taken_;
};

bool is_filled(const Json& value) {
  return !value.text().value_or("").empty() || (value.array() && !value.array()->empty());
}

// Brings an assistant's message into the form that the vendor wants. False when
// nothing of it can be sent.
bool prepare_reply(JsonObject& message, const ChatDialect& dialect, ShortIds& ids) {
  if (!dialect.echo_reasoning) {
    // Erased before the checks below, so a message that held nothing but reasoning counts as empty
    // for a dialect that doesn't echo it.
    for (const char* name : kReasoning) message.erase(name);
  }
  const Json* text = message.find("content");
  Json* calls = message.find("tool_calls");
  const bool has_calls = calls && calls->array() && !calls->array()->empty();
  const bool has_reasoning =
      std::ranges::any_of(kReasoning, [&](auto name) { return message.find(name) != nullptr; });
  if (!(text && is_filled(*text)) && !has_calls && !has_reasoning) return false;

  if (dialect.mistral && has_calls) {
    for (Json& call : *calls->array()) {
      if (Json* id = call.find("id")) ids.shorten(*id);
    }
  }
  if (!text || text->is_null()) message.set("content", "");
  if (dialect.echo_reasoning && dialect.fill_reasoning && has_calls &&
      !message.find("reasoning_content")) {
    // The member is filled from reasoning if that is there, and else with empty text; a
    // reasoning_content that came with the message stays.
    const Json* reasoning = message.find("reasoning");
    message.set("reasoning_content", reasoning ? reasoning->text().value_or("") : "");
  }
  return true;
}

// Some services refuse a conversation in which an id comes twice. All others stay as they are:
// gateways keep notes of their own in long ids, and want them back.
void give_own_ids(Json& message, OwnCallIds& ids) {
  if (JsonArray* calls = message.array("tool_calls")) {
    for (Json& call : *calls) {
      if (std::as_const(call)["id"].text()) ids.made(call.member("id"));
    }
  }
  if (std::as_const(message)["tool_call_id"].text()) ids.answered(message.member("tool_call_id"));
}

void append_message(JsonArray& messages, Json item, const ChatDialect& dialect, ShortIds& ids) {
  const auto role = std::as_const(item)["role"].text().value_or("");
  if (role == "assistant") {
    // When a reply is dropped here, the users before and after it become neighbours and are joined
    // below.
    if (!prepare_reply(*item.object(), dialect, ids)) return;
  } else if (dialect.mistral && role == "tool") {
    if (Json* id = item.object()->find("tool_call_id")) ids.shorten(*id);
  } else if (dialect.mistral && role == "user" && !messages.empty() &&
             std::as_const(messages.back())["role"] == "tool") {
    // With this reply in between, the last message is no longer a tool's, and the user's message
    // is added on its own.
    messages.push_back({{"role", "assistant"}, {"content", "Done."}});
  }
  // The templates of many models want the user and the assistant to take turns.
  if (role == "user" && !messages.empty() && std::as_const(messages.back())["role"] == "user") {
    Json& last = messages.back();
    const auto before = std::as_const(last)["content"].text();
    const auto text = std::as_const(item)["content"].text();
    // Two texts "a" and "b" become one text with an empty line between them; as soon as one side
    // isn't plain text, append_content takes over.
    if (before && text) {
      last.set("content", std::string(*before) + "\n\n" + std::string(*text));
    } else {
      append_content(last, item.take("content"));
    }
    return;
  }
  messages.push_back(std::move(item));
}

// Lets the service keep all that stands before the end of this message.
void mark_for_cache(Json& message) {
  JsonObject* const members = message.object();
  Json* const content = members ? members->find("content") : nullptr;
  if (!content || !is_filled(*content)) return;
  const Json mark = {{"type", "ephemeral"}};
  if (JsonArray* parts = content->array()) {
    JsonObject* const last = parts->back().object();
    if (last && !last->find("cache_control")) last->set("cache_control", mark);
  } else {
    // Plain text has no place for a mark, so it becomes a list of one text part. The part copies
    // the text before the content is replaced.
    Json part = {{"type", "text"}, {"text", *content}, {"cache_control", mark}};
    *content = JsonArray{std::move(part)};
  }
}

// Takes the items by value, so the caller's conversation keeps its images as they were. Content
// that is plain text is passed over.
WireItems with_sendable_images(WireItems items) {
  for (Json& item : items) {
    Json* const content = item.object() ? item.object()->find("content") : nullptr;
    if (!content || !content->array()) continue;
    for (Json& part : *content->array()) part = sendable_part(part);
  }
  return items;
}

JsonArray format_tools(const std::vector<Json>& tools) {
  JsonArray formatted;
  for (const Json& tool : tools) {
    // Without parameters the tool gets the schema {"type": "object"}, which names no members.
    const Json* parameters = tool.find("parameters");
    const Json function = {{"name", tool["name"].text().value_or("")},
                           {"description", tool["description"].text().value_or("")},
                           {"parameters", parameters ? *parameters : Json{{"type", "object"}}}};
    formatted.push_back({{"type", "function"}, {"function", function}});
  }
  return formatted;
}

// Goes by the beginning of the name: o3-mini gets max_completion_tokens, gpt-4o gets max_tokens.
// chat_request hands in dialect.model rather than the configured name, as a vendor's name in front
// would hide the family.
const char* output_limit_name(const std::string& model) {
  const bool reasons =
      std::ranges::any_of(std::array{"o1", "o3", "o4", "gpt-5", "gpt-6"},
                          [&](const char* family) { return model.starts_with(family); });
  return reasons ? "max_completion_tokens" : "max_tokens";
}

}  // namespace

Json chat_request(const ModelRequest& request) {
  const EngineSettings& config = request.config;
  const ChatDialect dialect(config, request.input);

  JsonArray messages;
  if (!is_blank(request.instructions)) {
    messages.push_back({{"role", "system"}, {"content", request.instructions}});
  }
  ShortIds ids;
  OwnCallIds own_ids(dialect.brief_ids ? OwnCallIds::Form::brief : OwnCallIds::Form::any);
  for (Json& item : with_sendable_images(request.input)) {
    // Has to come before append_message: ShortIds gives equal ids equal short ones, so two calls
    // with the same id must be told apart first.
    give_own_ids(item, own_ids);
    append_message(messages, std::move(item), dialect, ids);
  }
  // The first message and the last are marked; a lone message is both and is marked once. Marking
  // earlier would turn texts into lists and change how users' messages are joined.
  if (dialect.mark_for_cache && !messages.empty()) {
    mark_for_cache(messages.front());
    if (messages.size() > 1) mark_for_cache(messages.back());
  }

  // These come first, so that what is set below wins over a member of the same name.
  JsonObject body =
      config.catalog_request_policy ? JsonObject() : dialect.reasoning_members(config);
  body.set("model", config.deployment_model());
  body.set("messages", std::move(messages));
  body.set("stream", config.stream);
  if (config.stream) body.set("stream_options", {{"include_usage", true}});
  if (!request.tools.empty()) body.set("tools", format_tools(request.tools));
  if (config.max_output_tokens) {
    body.set(output_limit_name(dialect.model), *config.max_output_tokens);
  }
  if (config.service_tier && !config.service_tier->empty()) {
    body.set("service_tier", *config.service_tier);
  }
  // Set last, so a configured member replaces one of the same name above, even messages or model.
  if (config.request_extra) {
    for (const auto& [name, value] : *config.request_extra) body.set(name, value);
  }
  return body;
}

}  // namespace brask
