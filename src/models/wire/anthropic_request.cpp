/*
 * Builds the body of a request in the Messages format from a conversation held as JSON items. A
 * copy of the items is marked at its settled places, rid of blocks the service would refuse, and
 * joined so that neighbouring user messages become one. Further cache marks go onto the result,
 * and system prompt, thinking, tools and extra members are added around it. The order matters:
 * settled places count items of the unchanged input, while the later marks need the joined
 * messages. A second entry point takes a finished body and removes a thinking budget that its last
 * messages rule out.
 */
#include "models/wire/anthropic_request.h"

#include <algorithm>

#include "base/json/elements.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/claude_models.h"
#include "models/wire/local_image.h"
#include "models/wire/own_call_ids.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

bool has_text(const Json& value) { return !value.text().value_or("").empty(); }

// Blocks that say nothing are refused, and so are thoughts without their proof.
bool is_sendable(const Json& block) {
  const Json& type = block["type"];
  if (type == "text") return !is_blank(block["text"].text().value_or(""));
  if (type == "thinking") return has_text(block["signature"]);
  if (type == "redacted_thinking") return has_text(block["data"]);
  return true;
}

// Whether anything is left of the message.
bool leave_out_unsendable(Json& message) {
  // A message that isn't an object or has no content counts as empty, like one whose blocks are
  // all dropped here, and messages_of then removes it whole. Content may be plain text instead of
  // an array.
  JsonObject* members = message.object();
  Json* content = members ? members->find("content") : nullptr;
  if (!content) return false;
  if (JsonArray* blocks = content->array()) {
    std::erase_if(*blocks, [](const Json& block) { return !is_sendable(block); });
    return !blocks->empty();
  }
  return !is_blank(std::as_const(*content).text().value_or(""));
}

// Ids are replaced in the order the blocks stand in, with one OwnCallIds for the whole
// conversation, so a result has to come after its call. When the id "a" returns in a later reply,
// it becomes "a_2", and the result behind it follows.
void give_own_ids(Json& message, OwnCallIds& ids) {
  JsonArray* blocks = message.array("content");
  if (!blocks) return;
  for (Json& block : *blocks) {
    if (block["type"] == "tool_use" && block["id"].text()) ids.made(block.member("id"));
    if (block["type"] == "tool_result" && block["tool_use_id"].text()) {
      ids.answered(block.member("tool_use_id"));
    }
  }
}

// The last block of a message, if the service may keep all that stands before its end.
Json* markable_block(Json& message) {
  const Json& role = std::as_const(message)["role"];
  JsonArray* blocks = message.array("content");
  if ((role != "user" && role != "assistant") || !blocks || blocks->empty()) return nullptr;
  Json& last = blocks->back();
  const Json& type = std::as_const(last)["type"];
  // Thoughts can't carry a mark. A block that has one already is passed over too, so no caller
  // marks or counts it twice.
  const bool is_thought = type == "thinking" || type == "redacted_thinking";
  return last.object() && !is_thought && !last.object()->find("cache_control") ? &last : nullptr;
}

// In front of a reply, since what the user says there becomes one message.
void mark_settled(WireItems& items, std::size_t settled) {
  // Walks back from the settled place to the nearest reply and marks the message before that. With
  // replies at the odd places, a settled 6 goes back to the reply at 5 and marks item 4. A place
  // of 0, or one without a reply at or before it, marks nothing.
  std::size_t end = std::min(settled, items.size());
  while (end > 0 && (end == items.size() || std::as_const(items[end])["role"] != "assistant"))
    --end;
  Json* const block = end > 0 ? markable_block(items[end - 1]) : nullptr;
  if (block) block->set("cache_control", {{"type", "ephemeral"}});
}

JsonArray messages_of(const ModelRequest& request) {
  WireItems sendable = request.input;
  // Before the erasing below, which would shift the places that settled counts.
  for (const std::size_t settled : request.settled) mark_settled(sendable, settled);
  std::erase_if(sendable, [](Json& message) { return !leave_out_unsendable(message); });
  const bool takes_notes = takes_system_notes(request.config.model);
  const auto role_of = [&](std::size_t i) -> Json {
    const Json& message = sendable[i];
    if (message["role"] != "system") return message["role"];
    // A note stays with the system if it comes last or right before a reply and the model takes
    // notes; elsewhere the user says it. Looking at i + 1 is possible because the loop below has
    // moved out just the messages before i.
    const bool stands_well = i + 1 == sendable.size() || sendable[i + 1]["role"] == "assistant";
    return takes_notes && stands_well ? "system" : "user";
  };
  JsonArray messages;
  OwnCallIds ids(OwnCallIds::Form::plain);
  for (std::size_t i = 0; i < sendable.size(); ++i) {
    const Json role = role_of(i);
    Json& message = sendable[i];
    message.set("role", role);
    give_own_ids(message, ids);
    load_local_images(message, request.config);
    // Models that see the results of one reply apart soon call only one tool at a time.
    if (role == "user" && !messages.empty() && std::as_const(messages.back())["role"] == "user") {
      append_content(messages.back(), message.take("content"));
    } else {
      messages.push_back(std::move(message));
    }
  }
  return messages;
}

// Counted in the finished messages, not taken from the number of settled places, since two of
// these can end at one block and others at none.
std::size_t count_marks(const JsonArray& messages) {
  std::size_t marks = 0;
  for (const Json& message : messages) {
    const JsonArray* blocks = message["content"].array();
    if (!blocks) continue;
    marks += std::ranges::count_if(
        *blocks, [](const Json& block) { return block.find("cache_control") != nullptr; });
  }
  return marks;
}

// Marks where the last requests ended, which is in front of each reply: so far the service
// finds the conversation in its cache. Where there is a mark already, what stands before that won't
// change soon, and the end of this request is worth keeping as well.
void mark_for_cache(JsonArray& messages) {
  constexpr std::size_t kMost = 3;  // and the one behind the system prompt
  std::size_t marks = count_marks(messages);
  // A count above zero also proves that messages isn't empty, which back() needs.
  if (marks > 0 && marks < kMost) {
    if (Json* end = markable_block(messages.back())) {
      end->set("cache_control", {{"type", "ephemeral"}});
      ++marks;
    }
  }
  // Goes from the newest reply to the oldest and leaves out index 0, which has nothing in front of
  // it. The nearest block that can still be marked is taken, so a mark set earlier sends the
  // search further back.
  for (std::size_t reply = messages.size(); reply-- > 1 && marks < kMost;) {
    if (std::as_const(messages[reply])["role"] != "assistant") continue;
    Json* block = nullptr;
    for (std::size_t i = reply; i-- > 0 && !block;) block = markable_block(messages[i]);
    if (!block) return;
    block->set("cache_control", {{"type", "ephemeral"}});
    ++marks;
  }
}

JsonArray format_tools(const std::vector<Json>& tools) {
  JsonArray formatted;
  for (const Json& tool : tools) {
    // A tool that names no parameters still gets a schema, one that takes an object.
    const Json* parameters = tool.find("parameters");
    formatted.push_back({{"name", tool["name"].text().value_or("")},
                         {"description", tool["description"].text().value_or("")},
                         {"input_schema", parameters ? *parameters : Json{{"type", "object"}}}});
  }
  return formatted;
}

}  // namespace

Json anthropic_request(const ModelRequest& request) {
  const EngineSettings& config = request.config;
  JsonArray messages = messages_of(request);
  mark_for_cache(messages);
  JsonObject body = {
      {"model", config.deployment_model()},
      {"max_tokens", config.max_output_tokens.value_or(usual_output_limit(config.model))},
      {"messages", std::move(messages)},
      {"stream", config.stream}};
  // The service refuses a blank text.
  if (!is_blank(request.instructions)) {
    const Json mark = {{"type", "ephemeral"}};
    // A list with one block instead of plain text, because the cache mark needs a block to sit on.
    const Json system = {{"type", "text"}, {"text", request.instructions}, {"cache_control", mark}};
    body.set("system", JsonArray{system});
  }
  const auto effort = thinking_effort(config.model, config.reasoning_effort.value_or("medium"));
  // Where thinking_effort gives nothing, as for an effort of "none", neither thinking nor
  // output_config is sent.
  if (effort && !config.catalog_request_policy) {
    Json thinking = {{"type", "adaptive"}};
    if (config.reasoning_summary) thinking.set("display", "summarized");
    body.set("thinking", std::move(thinking));
    body.set("output_config", {{"effort", *effort}});
  }
  if (!request.tools.empty()) {
    body.set("tools", format_tools(request.tools));
    if (!config.parallel_tool_calls) {
      body.set("tool_choice", {{"type", "auto"}, {"disable_parallel_tool_use", true}});
    }
  }
  if (config.request_extra) {
    // Comes last, so a configured member replaces one of the same name set above.
    for (const auto& [name, value] : *config.request_extra) body.set(name, value);
  }
  return body;
}

void leave_out_impossible_thinking(JsonObject& body) {
  if (std::as_const(body)["thinking"]["type"] != "enabled") return;
  const auto messages = elements(std::as_const(body)["messages"]);
  const auto has = [](const Json& message, std::string_view type) {
    return std::ranges::any_of(elements(message["content"]),
                               [&](const Json& block) { return block["type"] == type; });
  };
  if (messages.size() < 2 || !has(messages.back(), "tool_result")) return;
  // The message before the results. Its first block decides: a reply that opens with a tool call
  // costs the whole request its budget, while one without blocks leaves it.
  const auto reply = elements(messages[messages.size() - 2]["content"]);
  if (reply.empty()) return;
  const Json& first = reply.front()["type"];
  if (first != "thinking" && first != "redacted_thinking") body.erase("thinking");
}

}  // namespace brask
