/*
 * Reads and changes conversation items in the formats of several services without being told which
 * one an item has: the fields that are present decide. ItemCalls gathers the ids of calls and
 * results, unanswered_calls matches them over the whole conversation, and answer_calls fills the
 * gaps. Other functions find text, tool outputs and images. Those that give pointers point into
 * the item itself, so the pointers hold only until its lists or members change.
 */
#include "models/wire/wire_items.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <span>

#include "base/json/elements.h"
#include "models/wire/image_part.h"

namespace brask {

namespace {

// Null where there is no such member.
Json* member(Json* value, std::string_view name) {
  // Takes null as well, so lookups can be chained through several levels without a check at each.
  JsonObject* members = value ? value->object() : nullptr;
  return members ? members->find(name) : nullptr;
}

std::span<Json> elements(Json* value) {
  JsonArray* all = value ? value->array() : nullptr;
  return all ? std::span<Json>(*all) : std::span<Json>();
}

void add(std::vector<std::string>& ids, const Json& id) {
  // A call without a text as its id is left out, so it is never reported as unanswered.
  if (const auto text = id.text()) ids.emplace_back(*text);
}

void add_named(std::vector<std::string>& ids, const Json& call) {
  if (!call.object()) return;
  ids.push_back(
      named_call_id(call["name"].text().value_or("tool"), call["id"].text().value_or("")));
}

void add_images(std::vector<Json*>& images, std::span<Json> parts) {
  for (Json& part : parts) {
    // Results of tools can hold images of their own, so their content is searched too.
    if (is_image_part(part)) {
      images.push_back(&part);
    } else if (std::as_const(part)["type"] == "tool_result") {
      add_images(images, elements(member(&part, "content")));
    }
  }
}

}  // namespace

ItemCalls::ItemCalls(const Json& item) {
  if (item["type"] == "function_call") add(made, item["call_id"]);
  // Unlike a call, a result without an id is still noted, with "" in its place.
  const auto add_answer = [&](const Json& id) { answered.emplace_back(id.text().value_or("")); };
  if (item["type"] == "function_call_output") add_answer(item["call_id"]);
  if (item["role"] == "tool") add_answer(item["tool_call_id"]);
  for (const Json& call : elements(item["tool_calls"])) add(made, call["id"]);
  for (const Json& part : elements(item["content"])) {
    if (part["type"] == "tool_use") add(made, part["id"]);
    if (part["type"] == "tool_result") add_answer(part["tool_use_id"]);
  }
  for (const Json& part : elements(item["parts"])) {
    // These parts are matched by name and id together, see named_call_id.
    add_named(made, part["functionCall"]);
    add_named(answered, part["functionResponse"]);
  }
}

// Without an id the name alone has to match: a call and a response named "read" both give
// "read::".
std::string named_call_id(std::string_view name, std::string_view id) {
  return std::string(name) + "::" + std::string(id);
}

bool is_of_model(const Json& item) {
  return item["role"] == "assistant" || item["role"] == "model" ||
         item["type"] == "function_call" || item["type"] == "reasoning";
}

std::string text_of_content(const Json& content) {
  // Content may be one text or a list of blocks. Whichever it isn't adds nothing, so both are
  // simply tried.
  std::string all(content.text().value_or(""));
  for (const Json& part : elements(content)) {
    const Json& type = part["type"];
    const bool is_text = type == "text" || type == "input_text" || type == "output_text";
    if (is_text) all += part["text"].text().value_or("");
  }
  return all;
}

std::string text_of_item(const Json& item) {
  std::string all = text_of_content(item["content"]);
  for (const Json& part : elements(item["parts"])) {
    // Parts marked as thoughts are not text of the item; a part without the mark counts.
    if (part["thought"] != true) all += part["text"].text().value_or("");
  }
  return all;
}

void append_content(Json& message, Json content) {
  Json& blocks = message.member("content");
  // Plain text becomes the first block of a list, so that more can follow: "a" and then "b" end as
  // two text blocks, not as "ab".
  if (!blocks.array()) blocks = JsonArray{{{"type", "text"}, {"text", std::move(blocks)}}};
  if (JsonArray* more = content.array()) {
    std::ranges::move(*more, std::back_inserter(*blocks.array()));
  } else {
    blocks.array()->push_back({{"type", "text"}, {"text", std::move(content)}});
  }
}

std::vector<Json*> tool_outputs_in(Json& item) {
  const Json& read = item;
  std::vector<Json*> found;
  const auto add = [&](Json* output) {
    if (output) found.push_back(output);
  };
  if (read["type"] == "function_call_output") {
    add(member(&item, "output"));
  } else if (read["role"] == "tool") {
    // Here the content of the message is itself the output of the tool.
    add(member(&item, "content"));
  } else if (read["role"] == "user") {
    for (Json& part : elements(member(&item, "content"))) {
      if (std::as_const(part)["type"] == "tool_result") add(member(&part, "content"));
    }
    for (Json& part : elements(member(&item, "parts"))) {
      // Any missing level gives null, which `add` drops.
      add(member(member(member(&part, "functionResponse"), "response"), "output"));
    }
  }
  return found;
}

std::vector<Json*> images_in(Json& item) {
  std::vector<Json*> images;
  add_images(images, elements(member(&item, "content")));
  add_images(images, elements(member(&item, "parts")));
  if (std::as_const(item)["type"] == "function_call_output") {
    add_images(images, elements(member(&item, "output")));
  }
  return images;
}

std::size_t count_images(const Json& item) {
  std::size_t images = 0;
  for (const char* name : {"content", "parts", "output"}) {
    for (const Json& part : elements(item[name])) {
      // A result counts by the images within it, and not as one itself.
      images += is_image_part(part) ? 1 : part["type"] == "tool_result" ? count_images(part) : 0;
    }
  }
  return images;
}

// Gives, for each item, the ids of its calls that have no result in the same item or further on. A
// result that stands before its call doesn't count for it.
std::vector<std::vector<std::string>> unanswered_calls(const WireItems& items) {
  std::vector<std::vector<std::string>> unanswered(items.size());
  std::map<std::string, int> answered;  // further on; several calls may have one id
  // Goes backwards, so `answered` holds the results not yet used by a later call. With call a,
  // call a, result a, the second call takes the result, and the first is reported.
  for (std::size_t i = items.size(); i-- > 0;) {
    ItemCalls calls(items[i]);
    // Results come before calls, so one in the same item counts as well.
    for (const std::string& id : calls.answered) ++answered[id];
    for (const std::string& id : calls.made) {
      if (--answered[id] >= 0) continue;
      // Without this reset the count would stay at -1 and use up the result of an earlier pair: in
      // call a, result a, call a, the first call would be reported too.
      answered[id] = 0;
      unanswered[i].push_back(id);
    }
  }
  return unanswered;
}

std::size_t answer_calls(WireItems& items,
                         const std::function<WireItems(const std::vector<std::string>&)>& answer) {
  // Worked out before the loop, which moves the items away one by one.
  const auto unanswered = unanswered_calls(items);
  WireItems answered;
  std::size_t added = 0;
  for (std::size_t i = 0; i < items.size(); ++i) {
    answered.push_back(std::move(items[i]));
    if (unanswered[i].empty()) continue;
    // Counts calls, not the items that `answer` gives, as one item may hold several results.
    added += unanswered[i].size();
    // The results go directly behind the item with the calls, ahead of whatever followed it.
    for (Json& result : answer(unanswered[i])) answered.push_back(std::move(result));
  }
  items = std::move(answered);
  return added;
}

Json assistant_message(ProviderKind provider, const std::string& text) {
  switch (provider) {
    case ProviderKind::openai_responses:
      return {{"type", "message"},
              {"role", "assistant"},
              {"status", "completed"},
              {"content", JsonArray{{{"type", "output_text"}, {"text", text}}}}};
    case ProviderKind::anthropic:
      return {{"role", "assistant"}, {"content", JsonArray{{{"type", "text"}, {"text", text}}}}};
    case ProviderKind::gemini:
      return {{"role", "model"}, {"parts", JsonArray{{{"text", text}}}}};
    case ProviderKind::openai_chat:
      break;
  }
  // Chat completions take the text as it is, without blocks.
  return {{"role", "assistant"}, {"content", text}};
}

}  // namespace brask
