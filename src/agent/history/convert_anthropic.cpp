// Conversations from and to the Messages format.
#include <algorithm>

#include "agent/history/common_items.h"
#include "base/json/elements.h"
#include "models/wire/image_part.h"
#include "models/wire/own_call_ids.h"

namespace brask {

namespace {

Json text_block(std::string_view text) { return {{"type", "text"}, {"text", text}}; }

// Content comes in two shapes: a plain string gives one text block, an array is converted part by
// part. Empty texts leave no block, so an empty list means there is nothing to send. add_message
// and the result case of common_to_anthropic rely on that.
JsonArray blocks_of(const Json& content) {
  JsonArray blocks;
  const auto add_text = [&](const Json& text) {
    if (!text_or(text).empty()) blocks.push_back(text_block(text_or(text)));
  };
  add_text(content);
  for (const Json& part : elements(content)) {
    const Json& type = part["type"];
    if (type == "text" || type == "input_text" || type == "output_text") add_text(part["text"]);
    if (type == "refusal") add_text(part["refusal"]);
    // Text and refusal parts are done by now and leave here, as do parts of a type that isn't
    // known.
    if (type != "image_url" && type != "input_image") continue;
    if (const auto image = inline_image(part)) {
      const Json source = {
          {"type", "base64"}, {"media_type", image->media_type}, {"data", image->data}};
      blocks.push_back({{"type", "image"}, {"source", source}});
    } else {
      // The note takes the place of the image, so a message that held nothing else still has a
      // block and isn't dropped.
      blocks.push_back(text_block(kImageLeftOut));
    }
  }
  return blocks;
}

// What an assistant says in one go is one message.
void add_message(WireItems& messages, std::string_view role, JsonArray blocks) {
  if (blocks.empty()) return;
  // User blocks don't join: the results of c1 and c2 become two user messages, while a text and
  // the two calls behind it share one assistant message.
  const bool goes_on = role == "assistant" && !messages.empty() &&
                       std::as_const(messages.back())["role"] == "assistant";
  if (!goes_on) {
    messages.push_back({{"role", role}, {"content", std::move(blocks)}});
    return;
  }
  // An assistant message in this list was made by the push above, with an array as its content, so
  // the pointer isn't null.
  std::ranges::move(blocks, std::back_inserter(*messages.back().array("content")));
}

// Results stand as items in front of all else that the message says.
void add_user_message(WireItems& items, const JsonArray& blocks) {
  JsonArray said;
  for (const Json& block : blocks) {
    if (block["type"] != "tool_result") {
      std::ranges::move(common_parts(JsonArray{block}), std::back_inserter(said));
      continue;
    }
    const Json& content = block["content"];
    // The output takes the text of the result; its images come right behind it as a user message
    // of their own.
    items.push_back(common_result(text_or(block["tool_use_id"]), text_of_content(content)));
    JsonArray images = common_parts(content);
    // The text is in the output already and would be said twice if it stayed here.
    std::erase_if(images, [](const Json& part) { return part["type"] != "input_image"; });
    if (!images.empty()) items.push_back(common_message("user", std::move(images)));
  }
  if (!said.empty()) items.push_back(common_message("user", std::move(said)));
}

// Text is gathered until a call comes and is then closed as a message, so the order survives: text
// A, call c1, text B give a message, a call and a message. Blocks of other types, such as
// thinking, add nothing.
void add_assistant_message(WireItems& items, const JsonArray& blocks) {
  JsonArray said;
  const auto end_message = [&] {
    if (!said.empty()) items.push_back(common_message("assistant", std::exchange(said, {})));
  };
  for (const Json& block : blocks) {
    const std::string text = text_or(block["text"]);
    if (block["type"] == "text" && !text.empty()) {
      said.push_back({{"type", "output_text"}, {"text", text}});
    }
    if (block["type"] != "tool_use") continue;
    end_message();
    const Json* input = block.find("input");
    items.push_back(common_call(text_or(block["id"]), text_or(block["name"]),
                                input ? write_json(*input) : "{}"));
  }
  end_message();
}

}  // namespace

WireItems common_from_anthropic(const WireItems& messages) {
  WireItems items;
  for (const Json& message : messages) {
    const Json& content = message["content"];
    JsonArray blocks = content.array() ? *content.array() : JsonArray();
    // String content becomes a single block, so the helpers below need to know only one shape.
    if (content.text()) blocks.push_back(text_block(*content.text()));
    if (message["role"] == "system") {
      items.push_back(common_message("developer", {text_part(text_of_content(content))}));
    } else if (message["role"] == "user") {
      add_user_message(items, blocks);
    } else if (message["role"] == "assistant") {
      add_assistant_message(items, blocks);
    }
  }
  return items;
}

WireItems common_to_anthropic(const WireItems& items) {
  WireItems messages;
  for (const Json& item : items) {
    const std::string id = text_or(item["call_id"]);
    switch (kind_of(item)) {
      case CommonKind::call:
        // The call and its result send their id through the same function, so they still match
        // afterwards: "Read::a 1" turns into "Read__a_1_9ffef2248db1" in both.
        add_message(messages, "assistant",
                    {{{"type", "tool_use"},
                      {"id", plain_call_id(id)},
                      {"name", text_or(item["name"])},
                      {"input", arguments_of(item)}}});
        break;
      case CommonKind::result: {
        // Output that is a string stays a string. An array becomes blocks, and if none come of it,
        // the content falls back to a string, so the result is still sent and its call isn't left
        // without an answer.
        JsonArray shown = item["output"].text() ? JsonArray() : blocks_of(item["output"]);
        const Json content = shown.empty() ? Json(text_or(item["output"])) : Json(std::move(shown));
        add_message(
            messages, "user",
            {{{"type", "tool_result"}, {"tool_use_id", plain_call_id(id)}, {"content", content}}});
        break;
      }
      case CommonKind::system:
        // This goes past add_message, so a system message between two assistant items also keeps
        // them from joining.
        messages.push_back({{"role", "system"}, {"content", text_of_content(item["content"])}});
        break;
      case CommonKind::user:
        add_message(messages, "user", blocks_of(item["content"]));
        break;
      case CommonKind::assistant:
        add_message(messages, "assistant", blocks_of(item["content"]));
        break;
      default:
        break;
    }
  }
  return messages;
}

}  // namespace brask
