#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "orchestration/tool_families.h"
#include "work/items/item_commands.h"

namespace brask {

namespace {

constexpr const char* kAgent = "agent";

ItemKey key_of(const Json& arguments) {
  if (const auto id = arguments["id"].text(); id && !is_blank(*id)) return std::string(*id);
  if (const auto number = arguments["number"].integer()) return *number;
  refuse_arguments("Provide either id (UUID) or number");
}

// Agents see all but what only the application needs.
Json without(Json record, std::initializer_list<const char*> members) {
  for (const char* name : members) record.object()->erase(name);
  Json view{JsonObject()};
  for (auto& [name, value] : *record.object()) {
    if (!value.is_null()) view.set(name, std::move(value));
  }
  return view;
}
Json shown(const BraskItem& item) {
  return without(to_json(item), {"questions", "links", "createdAt", "owner", "madeBy", "origin",
                                 "closeNote", "waitingAt", "waitingAskEventId", "othersLastEventId",
                                 "snoozedUntil", "mailState", "staysHere"});
}
Json shown(const ItemEvent& event) {
  return without(to_json(event), {"itemId", "actor", "action", "mail", "staysHere"});
}

// Runs what may fail as items do.
Json attempt(const Json& arguments, const std::function<Json()>& work) {
  try {
    return work();
  } catch (const ItemNotFound& missing) {
    throw JsonRpcError(ToolCode::kNotFound, missing.what());
  } catch (const ItemVersionConflict& conflict) {
    const auto expected = arguments["expectedVersion"].integer().value_or(0);
    throw JsonRpcError(
        ToolCode::kVersionConflict,
        fill_in("Item version conflict: expected {}, actual {}", expected, conflict.actual),
        Json{{"actualVersion", conflict.actual}, {"expectedVersion", expected}});
  }
}

Json add(const ItemLedger& items, const EventBus& events, const Json& arguments) {
  CreateItem wanted = read_arguments<CreateItem>(arguments);
  if (is_blank(wanted.title)) refuse_arguments("title must not be empty");
  wanted.workspace_path.reset();  // it is that of the agent
  const auto made = items.create(wanted, kAgent);
  tell_item_updated(events, made.item);
  return shown(made.item);
}

Json show(const ItemLedger& items, const EventBus&, const Json& arguments) {
  const ItemKey key = key_of(arguments);
  try {
    const ItemDetail detail = items.get(key);
    JsonArray events;
    for (const ItemEvent& event : detail.events) events.push_back(shown(event));
    return {{"item", shown(detail.item)}, {"events", std::move(events)}};
  } catch (const Failure& failure) {
    const auto id = std::get_if<std::string>(&key);
    const std::string mission(id ? trim(*id) : "");
    if (!mission.starts_with("msn_")) throw;
    refuse_arguments(
        fill_in("{} — `{}` looks like a Super Agent mission ID; call "
                "`super_agent_overview(missionId=\"{}\")` instead",
                failure.what(), mission, mission));
  }
}

Json list(const ItemLedger& items, const EventBus&, const Json& arguments) {
  const auto status = arguments["status"].text();
  const std::uint64_t limit = arguments["limit"].natural().value_or(-1);
  JsonArray found;
  for (const BraskItem& item : items.list(arguments["all"].boolean().value_or(false))) {
    if (found.size() >= limit) break;
    if (status && to_word(item.status) != *status) continue;
    found.push_back({{"id", item.id},
                     {"number", item.number},
                     {"version", item.version},
                     {"title", item.title},
                     {"status", to_word(item.status)},
                     {"updatedAt", item.updated_at}});
  }
  return {{"items", std::move(found)}};
}

Json comment(const ItemLedger& items, const EventBus& events, const Json& arguments) {
  const auto text = [&](const char* name) {
    return filled(std::string(arguments[name].text().value_or("")));
  };
  if (!text("text")) refuse_arguments("text must not be empty");
  const std::string author = text("author").value_or(kAgent);
  // What the owner says answers questions, so nobody else may use his name.
  if (equal_ignoring_case(author, "owner") || equal_ignoring_case(author, "system")) {
    refuse_arguments(fill_in("author must not be \"{}\"", author));
  }
  const ItemKey key = key_of(arguments);
  const ItemEvent event = items.comment(
      key, {.text = std::string(*arguments["text"].text()), .request_id = text("requestId")},
      author);
  try {
    if (const auto item = items.find(key)) tell_item_updated(events, *item);
  } catch (const Failure&) {
    // The comment is there all the same.
  }
  return shown(event);
}

std::int64_t expected_version(const Json& arguments) {
  const auto version = arguments["expectedVersion"].integer();
  if (!version) refuse_arguments("expectedVersion must be the version read from item_show");
  return *version;
}

Json set(const ItemLedger& items, const EventBus& events, const Json& arguments) {
  const ItemKey key = key_of(arguments);
  expected_version(arguments);
  const auto status = arguments["status"].text();
  if (status && !from_word<ItemStatus>(*status)) {
    refuse_arguments("Invalid ItemStatus: " + std::string(*status));
  }
  const auto changed = items.update(key, read_arguments<UpdateItem>(arguments), kAgent);
  tell_item_updated(events, changed.item);
  return shown(changed.item);
}

template <ItemStatus kStatus>
Json close(const ItemLedger& items, const EventBus& events, const Json& arguments) {
  const auto reason = arguments["reason"].text();
  const auto closed =
      items.close(key_of(arguments),
                  {expected_version(arguments),
                   reason ? std::optional(std::string(*reason)) : std::nullopt, kStatus},
                  kAgent);
  tell_item_updated(events, closed.item);
  return shown(closed.item);
}

}  // namespace

ToolFamily item_family(const ItemLedger& items, const EventBus& events) {
  using namespace schema;
  const auto with_texts = [](JsonObject properties) {
    const BraskItem any;
    item_texts([&](const char* name, auto&) { properties.set(name, kText); }, any);
    return properties;
  };
  const auto call = [&](Json (*run)(const ItemLedger&, const EventBus&, const Json&)) {
    return [&items, events, run](const ToolCaller& caller, const Json& arguments) {
      return attempt(arguments, [&] {
        return run(items.for_agent(caller.hearers(), caller.root), events, arguments);
      });
    };
  };
  const Json closing =
      members({{"id", kText}, {"number", kCount}, {"expectedVersion", kCount}, {"reason", kText}},
              {"expectedVersion"});
  return {
      {"item_add", "Create a durable Brask item (work record) with a done-means definition.",
       members(with_texts({{"title", kFilledText}, {"workspacePath", kText}, {"sessionId", kText}}),
               {"title"}),
       call(add)},
      {"item_show", "Show one item with its full event ledger.",
       members({{"id", kText}, {"number", kCount}}), call(show)},
      {"item_list", "List active items; all=true includes done and cancelled items.",
       members({{"all", kYesOrNo}, {"status", kText}, {"limit", kCount}}), call(list)},
      {"item_comment",
       "Append a mail-ledger comment to an item. requestId makes the append idempotent.",
       members({{"id", kText},
                {"number", kCount},
                {"text", kFilledText},
                {"author", kText},
                {"sessionId", kText},
                {"requestId", kText}},
               {"text"}),
       call(comment)},
      {"item_set", "Update an item using the version read from item_show (optimistic check).",
       members(with_texts({{"id", kText},
                           {"number", kCount},
                           {"expectedVersion", kCount},
                           {"title", kText},
                           {"status", kText},
                           {"waitingNote", kText},
                           {"comment", kText}}),
               {"expectedVersion"}),
       call(set)},
      {"item_done", "Mark an item done with the expected version.", closing,
       call(close<ItemStatus::done>)},
      {"item_cancel", "Cancel an item with the expected version.", closing,
       call(close<ItemStatus::cancelled>)}};
}

}  // namespace brask
