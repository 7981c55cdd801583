/*
 * Turns the application's item commands into calls of the ledger and the results into JSON. A
 * handler reads its request from the call, resolves which item is meant, and passes it on; a
 * Failure on the way leaves the handler as it is. Changes made here go in the name of "owner",
 * except that a comment may name its own author. Once the ledger has returned, the changed item is
 * also emitted as an event, so that other listeners hear of it. The handlers refer to the ledger
 * and hold no state of their own.
 */
#include "work/items/item_commands.h"

#include <map>

#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/numbers.h"
#include "work/items/item_requests.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

// The id wins when both are given. A blank id counts as none, so the number is tried next, and
// without either the command fails before the ledger is asked.
ItemKey key_of(const std::optional<std::string>& id, std::optional<std::int64_t> number) {
  if (auto text = filled(id)) return *std::move(text);
  if (number) return *number;
  throw Failure("Missing 'itemId' or 'number' parameter");
}

// A number, or a text that is one.
std::optional<std::int64_t> before_cursor(const std::optional<Json>& value) {
  if (!value) return std::nullopt;
  // A JSON integer is taken as it is. Any other value that is no text, such as 4.5, is refused and
  // shown in the message as JSON.
  if (const auto number = value->integer()) return number;
  if (!value->text()) throw Failure("Invalid 'before' cursor: " + write_json(*value));
  const auto text = trimmed_text(*value);
  if (!text) return std::nullopt;
  if (const auto number = parse_number<std::int64_t>(*text)) return number;
  // The comparison gives 0 or 1, so exactly one leading sign is skipped. This only finds the
  // reason for the message: "4x" has a character that is no digit, while "-99999999999999999999"
  // is all digits after the sign and is reported as too small.
  const std::string_view digits =
      std::string_view(*text).substr((*text)[0] == '-' || (*text)[0] == '+');
  const bool is_number = !digits.empty() && digits.find_first_not_of("0123456789") == digits.npos;
  throw Failure(fill_in("Invalid 'before' cursor '{}': {}", *text,
                        !is_number               ? "invalid digit found in string"
                        : text->starts_with('-') ? "number too small to fit in target type"
                                                 : "number too large to fit in target type"));
}

Json list(const ItemLedger& items, const Call& call) {
  const auto request = call.read_or_default<ListItemsRequest>();
  auto found = items.list(request.all);
  if (request.workspace_path) {
    const auto wanted = main_directory(*request.workspace_path);
    std::map<std::string, bool> seen;  // many items share a few directories
    std::erase_if(found, [&](const BraskItem& item) {
      // Items without a directory stay in every list. An identical path needs no look at the
      // directories.
      if (!item.workspace_path || item.workspace_path == request.workspace_path) return false;
      // The map holds whether to leave a directory out, not whether it matches: true erases the
      // item. Only a path that is new to the map is resolved.
      const auto [known, is_new] = seen.try_emplace(*item.workspace_path);
      if (is_new) known->second = main_directory(*item.workspace_path) != wanted;
      return known->second;
    });
  }
  return to_json(found);
}

Json events(const ItemLedger& items, const Call& call) {
  const auto request = call.read<ItemEventsRequest>();
  const ItemKey key = key_of(request.item_id, request.number);
  const auto before = before_cursor(request.before);
  // `newest` without a cursor also pages backwards; the ledger then gets an empty cursor and
  // starts from the end of the history.
  const bool backwards = before || request.newest;
  if (backwards && request.after) throw Failure("Cannot combine forward and backward paging");
  const ItemEventsPage page =
      items.events(key, backwards ? before : request.after, request.limit, backwards);
  Json answer = to_json(page);
  // The application sends this cursor back as it is, and has always had it as a text.
  if (backwards && page.next_cursor) answer.set("nextCursor", std::to_string(*page.next_cursor));
  return answer;
}

Json comment(const ItemLedger& items, const Call& call) {
  const auto request = call.read<ItemCommentRequest>();
  const ItemEvent event = post_comment(
      items, request.item_id,
      {.text = request.body, .question_id = request.question_id, .request_id = request.request_id},
      request.images, request.author.value_or("owner"));
  // The comment is already stored here. An error from looking up the item must not become the
  // answer, or the caller would take a comment that was made for one that failed.
  try {
    if (const auto item = items.find(request.item_id)) tell_item_updated(call.events(), *item);
  } catch (const Failure&) {
    // The comment is there all the same.
  }
  return to_json(event);
}

// Takes the result of a finished ledger call, so nobody is told of a change that was refused.
Json tell(const Call& call, const ItemDetail& changed) {
  tell_item_updated(call.events(), changed.item);
  return to_json(changed.item);
}

}  // namespace

void tell_item_updated(const EventBus& events, const BraskItem& item) {
  events.emit("brask://item-updated", to_json(item));
}

constexpr Taking kSavesItem = saves("item", {"itemId", "id"});
constexpr Taking kTellsItem = tells("item", {"itemId", "id"});

void add_item_commands(Router& router, const ItemLedger& items) {
  router.add("brask_item_list", [&](Call& call) { return list(items, call); });
  router.add("brask_item_get", [&](Call& call) {
    // The first of the two names that is present decides, even if its value is no text: with
    // "itemId" 7 and "id" "x" there is no id, and only a number can help.
    const auto id = first_member(call.params(), {"itemId", "id"}).text();
    const auto item = items.find(key_of(id ? std::optional(std::string(*id)) : std::nullopt,
                                        call.params()["number"].integer()));
    return to_json(item);
  });
  router.add("brask_item_events", [&](Call& call) { return events(items, call); });
  router.add("brask_item_create", [&](Call& call) {
    return tell(call, items.create(call.read<CreateItem>(), "owner"));
  });
  router.add("brask_item_update", kSavesItem, [&](Call& call) {
    // The same parameters are read twice, once for the item's id and once for the fields to
    // change.
    const std::string id = call.read<ItemPatchRequest>().item_id;
    return tell(call, items.update(id, call.read<UpdateItem>(), "owner"));
  });
  router.add("brask_item_comment", kTellsItem, [&](Call& call) { return comment(items, call); });
  router.add("brask_item_link", kSavesItem, [&](Call& call) {
    const auto request = call.read<ItemLinkRequest>();
    return tell(call, items.link(request.item_id, request.link, "owner"));
  });
  router.add("brask_item_close", kSavesItem, [&](Call& call) {
    const auto request = call.read<ItemCloseRequest>();
    return tell(call,
                items.close(request.item_id,
                            {request.expected_version, request.note, request.outcome}, "owner"));
  });
  for (const ItemStatus status : {ItemStatus::done, ItemStatus::cancelled}) {
    const char* const name = status == ItemStatus::done ? "brask_item_done" : "brask_item_cancel";
    const Taking taking = status == ItemStatus::done ? kSavesItem : urgent(kSavesItem);
    // `status` is copied because the loop variable is gone when the command runs. Unlike
    // brask_item_close, these two also take an item by its number.
    router.add(name, taking, [&items, status](Call& call) {
      const auto request = call.read_or_default<ItemTerminalActionRequest>();
      return tell(call, items.close(key_of(request.item_id, request.number),
                                    {request.expected_version, request.note, status}, "owner"));
    });
  }
}

}  // namespace brask
