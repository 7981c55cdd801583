/*
 * Gathers what session updates tell of each tool call, so that a permission request which gives
 * little more than an id can be filled in. see() merges the updates by id until the call ends, and
 * complete() looks them up. Both work on one locked list. The function left in the request reads
 * that list only when called, so this object must outlive its use.
 */
#include "external_agents/client/told_calls.h"

#include <algorithm>
#include <utility>

#include "base/json/memory_of.h"

namespace brask {

namespace {

// Tries one member in an otherwise bare call, so that find() can later convert the merged members
// without throwing.
bool can_read(const char* name, const Json& said) {
  try {
    from_json<acp::ToolCallUpdate>({{"toolCallId", ""}, {name, said}});
    return true;
  } catch (const JsonError&) {
    return false;
  }
}

}  // namespace

void ToldCalls::see(const Json& update) {
  constexpr std::size_t kMost = std::size_t{32} << 20;
  const auto kind = update["sessionUpdate"].text();
  const std::string id(update["toolCallId"].text().value_or(""));
  if (id.empty() || (kind != "tool_call" && kind != "tool_call_update")) return;
  const auto status = update["status"].text();
  // Must come before the lock below, as note_answer() takes the same one.
  if (status == "failed") return note_answer(id);  // the agent may ask whether to try again
  const bool has_ended = status == "completed" || status == "cancelled";
  const auto calls = calls_.lock();
  // A new "tool_call" with a known id starts afresh instead of merging with the old members.
  if (has_ended || kind == "tool_call") {
    std::erase_if(*calls, [&](const Call& it) { return it.id == id; });
  }
  if (has_ended) return;

  auto call = std::ranges::find(*calls, id, &Call::id);
  if (call == calls->end()) call = calls->insert(call, {id, {{"toolCallId", id}}});
  for (const char* name : {"title", "kind", "content", "locations", "rawInput"}) {
    const Json& said = update[name];
    if (!said.array()) {
      if (!said.is_null() && can_read(name, said)) call->members.set(name, said);
      continue;
    }
    JsonArray items;
    for (const Json& it : *said.array()) {
      // Words that come later are output. What can't be read takes nothing else along.
      const bool is_output = kind == "tool_call_update" && it["type"] == "content";
      if (!is_output && can_read(name, JsonArray{it})) items.push_back(it);
    }
    // With no readable item left, what was told earlier stays.
    if (!items.empty()) call->members.set(name, std::move(items));
  }
  call->size = memory_of(call->members);
  std::size_t size = 0;
  for (const Call& it : *calls) size += it.size;
  // Drops the calls first told of, even the current one if it alone exceeds the limit.
  for (; size > kMost; calls->pop_front()) size -= calls->front().size;
}

void ToldCalls::complete(acp::PermissionRequest& request) const {
  acp::ToolCallUpdate& call = request.tool_call;
  const bool says_more =
      call.title || call.kind || call.content || call.locations || call.raw_input;
  const std::string id = call.id;
  if (!says_more) {
    acp::ToolCallUpdate told = find(id, true);
    // Status and meta stay those of the request.
    told.status = call.status;
    told.meta = std::move(call.meta);
    call = std::move(told);
  }
  request.told = [this, id] { return find(id, false); };
}

acp::ToolCallUpdate ToldCalls::find(const std::string& id, bool also_answered) const {
  const auto calls = calls_.lock();
  const auto call = std::ranges::find(*calls, id, &Call::id);
  // An answered call still fills in a bare request, but counts as untold for request.told.
  if (call == calls->end() || (call->was_answered && !also_answered)) return {.id = id};
  return from_json<acp::ToolCallUpdate>(call->members);
}

void ToldCalls::note_answer(const std::string& id) {
  const auto calls = calls_.lock();
  const auto call = std::ranges::find(*calls, id, &Call::id);
  if (call != calls->end()) call->was_answered = true;
}

}  // namespace brask
