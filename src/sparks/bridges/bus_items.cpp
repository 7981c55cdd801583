/*
 * Carries out the item operations that a Spark calls on its bus. call_items() chooses one by name,
 * and each reads its parameters, several of which have more than one spelling, before it turns to
 * the ledger. Ledger calls are wrapped so that a failure says which operation it was. Changes are
 * signed with the calling Spark and announced as events once the ledger has accepted them, so a
 * failed change is not announced.
 */
#include <algorithm>

#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/text/camel_case.h"
#include "base/text/fill_in.h"
#include "sparks/bridges/spark_bus.h"

namespace brask {

namespace {

// The id takes precedence, and the number is looked at only if no id is left after trimming.
ItemKey key_of(const Json& params) {
  if (auto id = trimmed_text(first_member(params, {"id", "itemId", "item_id"}))) {
    return ItemKey(*std::move(id));
  }
  if (const auto number = first_member(params, {"number", "itemNumber"}).integer()) {
    return ItemKey(*number);
  }
  throw Failure("Missing 'id' or 'number' parameter for Brask item lookup");
}

// `complaint` has two gaps, for the name and for the reason. A close with "x" gives "Invalid close
// status 'x': Invalid ItemStatus: x".
ItemStatus status_of(std::string_view name, std::string_view complaint) {
  const auto status = from_word<ItemStatus>(name);
  if (!status) throw Failure(fill_in(complaint, name, fill_in("Invalid ItemStatus: {}", name)));
  return *status;
}

std::optional<std::int64_t> expected_version(const Json& params) {
  return first_member(params, {"expectedVersion", "expected_version"}).integer();
}

// Holds references only, so it must not outlive the call_items() that made it.
struct Caller {
  const ItemLedger& items;
  const EventBus& events;
  const std::string& spark;

  std::string actor() const { return "spark:" + spark; }
  // Callers make their ledger call within the argument, so if that throws, this is not entered and
  // no event goes out.
  Json tell(const ItemDetail& changed, std::string_view action) const {
    events.emit("brask://item-updated", {{"id", changed.item.id},
                                         {"number", changed.item.number},
                                         {"action", action},
                                         {"source", actor()}});
    return to_json(changed);
  }
};

Json list(const Caller& on, const Json& params) {
  // Only a literal true counts; a missing "all" or one of another type is false.
  auto found = or_say("Failed to list Brask items",
                      [&] { return on.items.list(params["all"].boolean() == true); });
  if (const auto name = trimmed_text(params["status"])) {
    const ItemStatus status = status_of(*name, "Invalid item status filter '{}': {}");
    // Narrows what the ledger has returned, so a status that it leaves out without "all" gives an
    // empty list.
    std::erase_if(found, [&](const BraskItem& item) { return item.status != status; });
  }
  // No limit or an unusable one means 50, while 0 becomes 1 and 1000 becomes 200. The cut comes
  // after the filter, so the limit counts matching items.
  const std::size_t limit =
      std::clamp<std::uint64_t>(params["limit"].natural().value_or(50), 1, 200);
  if (found.size() > limit) found.resize(limit);
  return {{"items", to_json(found)}};
}

// Works for new items and patches alike: item_texts() calls `read` with each name and the field
// for it. A text that is not given leaves its field as it was.
void read_texts(const Json& params, auto& into) {
  const auto read = [&](const char* name, auto& text) {
    if (auto given = text_of(params, {name, snake_case(name)})) text = *std::move(given);
  };
  item_texts(read, into);
}

Json create(const Caller& on, const Json& params) {
  auto title = trimmed_text(params["title"]);
  if (!title) throw Failure("Missing non-empty 'title' parameter");
  // A pointer tells a missing owner from one that is present, whose JSON is passed on as it is.
  const Json* owner = params.find("owner");
  CreateItem request = {.title = *std::move(title),
                        .workspace_path = text_of(params, {"workspacePath", "workspace_path"}),
                        .session_id = text_of(params, {"sessionId", "session_id"}),
                        .owner = owner ? std::optional(*owner) : std::nullopt,
                        .made_by = Json({{"kind", "spark"}, {"sparkId", on.spark}}),
                        .origin = Json({{"kind", "spark_bus"}, {"sparkId", on.spark}})};
  read_texts(params, request);
  return on.tell(
      or_say("Failed to create Brask item", [&] { return on.items.create(request, on.actor()); }),
      "created");
}

Json update(const Caller& on, const Json& params) {
  const ItemKey key = key_of(params);
  UpdateItem patch = {.expected_version = expected_version(params),
                      .title = text_of(params, {"title"}),
                      .comment = text_of(params, {"comment"})};
  read_texts(params, patch);
  // A status that is missing or no text stays out of the patch, while a text that names no status
  // throws.
  if (const auto name = params["status"].text()) {
    patch.status = status_of(*name, "Invalid item status '{}': {}");
  }
  return on.tell(or_say("Failed to update Brask item",
                        [&] { return on.items.update(key, patch, on.actor()); }),
                 "updated");
}

Json close(const Caller& on, const Json& params) {
  const ItemKey key = key_of(params);
  // Without a status the item becomes "done". The caller's "reason" is kept as the note.
  const CloseItem request = {.expected_version = expected_version(params),
                             .note = text_of(params, {"reason"}),
                             .status = status_of(params["status"].text().value_or("done"),
                                                 "Invalid close status '{}': {}")};
  return on.tell(or_say("Failed to close Brask item",
                        [&] { return on.items.close(key, request, on.actor()); }),
                 "closed");
}

Json comment(const Caller& on, const Json& params) {
  const ItemKey key = key_of(params);
  auto text = trimmed_text(first_member(params, {"text", "body"}));
  if (!text) throw Failure("Missing non-empty 'text' parameter");
  const ItemComment comment = {.text = *std::move(text),
                               .request_id = text_of(params, {"requestId", "request_id"})};
  const ItemEvent event = or_say("Failed to comment on Brask item",
                                 [&] { return on.items.comment(key, comment, on.actor()); });
  // The ledger returns an event here and not the changed item, so tell() does not fit, and the
  // announcement goes without the item's number.
  on.events.emit("brask://item-updated",
                 {{"id", event.item_id}, {"action", "commented"}, {"source", on.actor()}});
  return to_json(event);
}

}  // namespace

Json call_items(const ItemLedger& items, const EventBus& events, const std::string& spark,
                std::string_view operation, const Json& params) {
  const Caller on = {items, events, spark};
  // Reads only, so nothing is announced.
  if (operation == "get") {
    const ItemKey key = key_of(params);
    return to_json(or_say("Failed to get Brask item", [&] { return items.get(key); }));
  }
  if (operation == "create" || operation == "write") return create(on, params);
  if (operation == "update") return update(on, params);
  if (operation == "close") return close(on, params);
  if (operation == "comment") return comment(on, params);
  // Every other name ends up here, not just "list", so callers have to refuse unknown operations
  // beforehand.
  return list(on, params);
}

}  // namespace brask
