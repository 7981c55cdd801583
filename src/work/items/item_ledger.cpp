/*
 * Reads and changes the items in a SQLite database, within what one workspace and one agent's
 * hearers may see. A method opens a connection of its own, and a change then runs in one
 * transaction: fetch the item through the visibility checks, alter the copy in memory, save it,
 * append to its history, commit. An exception or an early return before the commit leaves the
 * database as it was, which is why checks may come after changes to the copy. An item that may not
 * be seen is treated like one that doesn't exist. Ledgers made for agents share one extra
 * connection with the ledger they came from.
 */
#include "work/items/item_ledger.h"

#include <algorithm>
#include <limits>

#include "base/containers/once_each.h"
#include "base/crypto/random.h"
#include "base/sqlite/whole_database.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

void require(const char* name, const std::string& value) {
  if (is_blank(value)) throw Failure(std::string(name) + " cannot be empty");
}

// Unlike filled() this keeps the white space around the text.
std::optional<std::string> unless_blank(const std::string& text) {
  return is_blank(text) ? std::nullopt : std::optional(text);
}

JsonObject status_change(ItemStatus before, ItemStatus now) {
  return {{"previousStatus", to_word(before)}, {"status", to_word(now)}};
}

JsonObject comment_metadata(const ItemComment& comment, bool answers) {
  return {{"answered", answers},
          {"images", to_json(comment.images)},
          {"questionId", comment.question_id},
          {"requestId", comment.request_id}};
}

// Adds a comment to an item's history. With `answers` it answers the question that it names, if it
// names one.
void add_comment(ItemsDatabase& database, BraskItem& item, const ItemComment& comment, bool answers,
                 const std::string& actor, const std::string& time) {
  // Images alone make a comment, so the text may be blank only if there are some.
  if (comment.images.empty()) require("comment", comment.text);
  if (answers) {
    // A comment without a question id matches nothing here, since an empty optional equals no id.
    // It then still counts as an answer, but closes no question.
    const auto answered = std::ranges::find(item.questions, comment.question_id, &ItemQuestion::id);
    if (answered != item.questions.end()) {
      item.questions.erase(answered);
    } else if (comment.question_id) {
      // Naming a question that was answered or replaced meanwhile fails the whole change, so the
      // comment isn't stored either.
      throw Failure("Item question is no longer open: " + *comment.question_id);
    }
    // One answer is enough to get the item going again, even if other questions stay open.
    if (item.status == ItemStatus::needs_you) {
      item.status = ItemStatus::in_progress;
      item.waiting_note.reset();
    }
    // An answer leaves two events with the same text, "answered" and then "comment". The order
    // matters: ItemLedger::comment returns the last event as the one that holds the comment.
    database.append(item, {"answered", actor, comment.text, comment_metadata(comment, true)}, time);
  }
  database.append(item, {"comment", actor, comment.text, comment_metadata(comment, answers)}, time);
}

// Keeps the fields that belong to a status in step with it. `waiting_at` is the start of the wait,
// so setting waiting again doesn't renew it, and any other status clears it.
void set_status(BraskItem& item, ItemStatus status, const std::string& time) {
  if (status == ItemStatus::waiting) {
    if (item.status != ItemStatus::waiting) item.waiting_at = time;
  } else {
    item.waiting_at.reset();
  }
  if (status != ItemStatus::needs_you) item.waiting_ask_event_id.reset();
  item.status = status;
}

}  // namespace

// The workspace is reduced to its main directory once, here, because in_workspace compares it with
// the main directory of each item's path.
ItemLedger::ItemLedger(fs::path database, std::optional<fs::path> workspace)
    : database_(std::move(database)),
      workspace_(workspace ? std::optional(main_directory(*workspace)) : std::nullopt) {}

// Whoever closes the last connection of all puts the log away, and locks out the others meanwhile:
// for good, should his process be stopped then. So one stays open.
ItemsDatabase ItemLedger::open() const {
  {
    // The lock covers both the check and the opening, so only the first of several tasks opens the
    // kept connection. It's released before the caller's own connection is made.
    const auto kept = kept_->lock();
    if (!*kept) open_whole(database_, [&] { kept->emplace(database_); });
  }
  return ItemsDatabase(database_, writes_for_here());
}

fs::path ItemLedger::attachments() const {
  return database_.parent_path() / "brask_items" / "attachments";
}

bool ItemLedger::in_workspace(const std::string& path) const {
  // With a workspace, an empty or relative path never belongs to it. So a scoped ledger doesn't
  // see items that have no directory.
  return !workspace_ || (path.starts_with('/') && main_directory(path) == *workspace_);
}
bool ItemLedger::in_workspace(const BraskItem& item) const {
  return in_workspace(item.workspace_path.value_or(""));
}

// All three reasons give the same exception, so an agent can't tell a hidden item from a missing
// one.
BraskItem ItemLedger::needed(ItemsDatabase& database, const ItemKey& key) const {
  auto item = database.find(key);
  if (!item || !in_workspace(*item) || !may_read(*item)) throw ItemNotFound(key);
  return *std::move(item);
}

ItemDetail ItemLedger::detail(ItemsDatabase& database, BraskItem item) const {
  item.links = database.links(item.id);
  auto events = database.events(item.id);
  // Takes hidden events out of the answer only; they stay in the database for those who may read
  // them.
  std::erase_if(events, [&](const ItemEvent& event) { return !may_read(event); });
  return {std::move(item), std::move(events)};
}

std::vector<BraskItem> ItemLedger::list(bool include_closed) const {
  ItemsDatabase database = open();
  const Transaction now(database, Transaction::Kind::snapshot);
  auto items = database.items(include_closed);
  auto is_here = once_each([this](const std::string& path) { return in_workspace(path); });
  std::erase_if(items, [&](const BraskItem& item) {
    // may_read comes first, so directories are looked up only for items that can be shown at all.
    return !may_read(item) || !is_here(item.workspace_path.value_or(""));
  });
  return items;
}

std::optional<BraskItem> ItemLedger::find(const ItemKey& key) const {
  ItemsDatabase database = open();
  const Transaction now(database, Transaction::Kind::snapshot);
  auto item = database.find(key);
  // The same checks as in needed(), but the answer is empty instead of an exception.
  if (!item || !in_workspace(*item) || !may_read(*item)) return std::nullopt;
  item->links = database.links(item->id);
  return item;
}

ItemDetail ItemLedger::get(const ItemKey& key) const {
  ItemsDatabase database = open();
  const Transaction now(database, Transaction::Kind::snapshot);
  return detail(database, needed(database, key));
}

ItemEventsPage ItemLedger::events(const ItemKey& key, std::optional<std::int64_t> cursor,
                                  std::optional<std::uint32_t> limit, bool descending) const {
  // A limit of 0 becomes 1, and 1000 becomes 100.
  const std::size_t most = std::clamp(limit.value_or(50), 1U, 100U);
  ItemsDatabase database = open();
  const std::string id = needed(database, key).id;
  // Without a cursor the search starts beyond either end: 0 is below the first event, whose seq is
  // 1, and the maximum is above the last.
  const std::int64_t end = descending ? std::numeric_limits<std::int64_t>::max() : 0;
  ItemEventsPage page;
  // One event more than wanted is fetched, only to learn whether others follow. With 120 events
  // and a limit of 10, paging backwards fetches 120 down to 110, drops 110 and gives 111 as the
  // cursor, from which the next page goes on with 110.
  page.events = database.events(id, cursor.value_or(end), descending, most + 1);
  if (page.events.size() > most) {
    page.events.pop_back();
    page.next_cursor = page.events.back().seq;
  }
  // Pages are oldest first in both directions. This has to come after the cursor is taken, which
  // relies on the last fetched event being at the back.
  if (descending) std::ranges::reverse(page.events);
  return page;
}

ItemDetail ItemLedger::create(const CreateItem& request, const std::string& actor) const {
  require("title", request.title);
  BraskItem item;
  item.id = new_uuid();
  item.created_at = item.updated_at = item_time();
  item.title = request.title;
  item_texts([](auto, std::string& text, const std::string& given) { text = given; }, item,
             request);
  // A ledger with a workspace puts its own directory in, whatever the request says; otherwise the
  // new item could be invisible to its maker.
  item.workspace_path =
      workspace_ ? std::optional(to_utf8(workspace_->native())) : request.workspace_path;
  item.session_id = request.session_id;
  item.owner = request.owner;
  item.made_by = request.made_by.value_or(Json({{"kind", actor}}));
  item.origin = request.origin;
  // An origin that was given is kept. Otherwise it's made up from the session and directory, if
  // there is at least one of them.
  if (!item.origin && (item.workspace_path || item.session_id)) {
    item.origin = {{"sessionId", item.session_id}, {"workspacePath", item.workspace_path}};
  }
  item.mail_state = "none";
  item.stays_here = writes_for_here();

  ItemsDatabase database = open();
  Transaction change(database);
  database.insert(item);
  // The item is read back because its number isn't set here, and the result has to carry it.
  BraskItem made = needed(database, item.id);
  database.append(made, {"created", actor, made.title}, made.created_at);
  ItemDetail result = detail(database, std::move(made));
  change.commit();
  return result;
}

ItemDetail ItemLedger::update(const ItemKey& key, const UpdateItem& patch,
                              const std::string& actor) const {
  ItemsDatabase database = open();
  Transaction change(database);
  BraskItem item = needed(database, key);
  const ItemStatus before = item.status;
  // A copy, since the patch may replace the questions below, and the comment has to be weighed
  // against those that were open before.
  const std::vector<ItemQuestion> asked_before = item.questions;

  if (patch.title) require("title", item.title = *patch.title);
  // Notes whether the patch brings any text. A change of status alone doesn't count, so it doesn't
  // hide a shared item from other agents.
  bool tells = patch.title || patch.waiting_note;
  item_texts(
      [&](auto, std::string& text, const auto& given) {
        tells |= given.has_value();
        text = given.value_or(text);
      },
      item, patch);
  // Only ever switches the mark on; a later change by someone else doesn't take it off.
  item.stays_here |= tells && writes_for_here();
  // Checked after the texts are merged, as it's the merged value that is tested.
  if (patch.done_means) require("doneMeans", item.done_means);
  // In this and the similar fields below, a field that is absent from the patch changes nothing,
  // and a blank one clears the value.
  if (patch.waiting_note) item.waiting_note = unless_blank(*patch.waiting_note);
  if (patch.workspace_path) item.workspace_path = unless_blank(*patch.workspace_path);
  if (patch.session_id) item.session_id = unless_blank(*patch.session_id);
  // Has to follow the assignment of the path. In a scoped ledger this also refuses a blank path,
  // which would take the item out of its sight.
  if (!in_workspace(item)) throw Failure("Cannot move an item outside its workspace");
  if (patch.owner) item.owner = patch.owner->is_null() ? std::nullopt : patch.owner;
  if (patch.snoozed_until) item.snoozed_until = unless_blank(*patch.snoozed_until);
  if (patch.mail_state) item.mail_state = unless_blank(*patch.mail_state);
  if (patch.questions) {
    // The given list replaces the old one whole: an open question that it lacks is gone.
    item.questions = *patch.questions;
    for (ItemQuestion& question : item.questions) {
      require("prompt", question.prompt);
      database.append(item, {"asked", actor, question.prompt, {{"questionId", question.id}}},
                      item_time());
      // A question that already knows its event keeps it. `waiting_ask_event_id` ends up at the
      // event of the last question in the list.
      if (!question.event_id) question.event_id = item.last_event_id;
      item.waiting_ask_event_id = item.last_event_id;
    }
  }
  const std::string now = item_time();
  // Comes after the questions, so that a status other than needs_you also clears the event id that
  // was just set for them.
  if (patch.status) set_status(item, *patch.status, now);

  if (patch.comment) {
    // The comment answers a question that was open before, and none that came with this change.
    const auto old = std::ranges::find_if(item.questions, [&](const ItemQuestion& question) {
      return std::ranges::find(asked_before, question.id, &ItemQuestion::id) != asked_before.end();
    });
    // The item must have needed the owner before and still do so after the patch. If the patch
    // swaps question 1 for question 2, no old one is left and the comment stays a plain comment.
    const bool answers = actor == "owner" && before == ItemStatus::needs_you &&
                         item.status == ItemStatus::needs_you &&
                         (item.questions.empty() || old != item.questions.end());
    ItemComment comment{.text = *patch.comment};
    if (answers && old != item.questions.end()) comment.question_id = old->id;
    add_comment(database, item, comment, answers, actor, now);
  }
  // Throws if the expected version is out of date. The "asked" and comment events appended above
  // are then undone with the transaction.
  database.save(item, patch.expected_version, now);
  // Compares with the status at the start, so it also catches the step to in_progress that an
  // answer makes in add_comment.
  if (item.status != before) {
    database.append(
        item, {"status_changed", actor, to_word(item.status), status_change(before, item.status)},
        now);
  } else if (!patch.comment) {
    // Without a new status or a comment, this is what makes the update show in the history.
    database.append(
        item, {"comment", "system", "Item details updated", comment_metadata({}, false)}, now);
  }
  ItemDetail result = detail(database, std::move(item));
  change.commit();
  return result;
}

ItemDetail ItemLedger::close(const ItemKey& key, const CloseItem& request,
                             const std::string& actor) const {
  if (!is_closed(request.status)) {
    throw Failure("Closing an item requires done or cancelled status");
  }
  ItemsDatabase database = open();
  Transaction change(database);
  BraskItem item = needed(database, key);
  const ItemStatus before = item.status;
  const std::string note = request.note.value_or("");
  const std::string now = item_time();
  set_status(item, request.status, now);
  item.questions.clear();
  item.waiting_note.reset();
  item.snoozed_until.reset();
  item.close_note = unless_blank(note);
  database.save(item, request.expected_version, now);
  // Written even if the item had this status already, so closing it twice leaves two events.
  database.append(item, {"status_changed", actor, note, status_change(before, item.status)}, now);
  ItemDetail result = detail(database, std::move(item));
  change.commit();
  return result;
}

ItemDetail ItemLedger::link(const ItemKey& key, const AddItemLink& link,
                            const std::string& actor) const {
  require("target", link.target);
  ItemsDatabase database = open();
  Transaction change(database);
  BraskItem item = needed(database, key);
  const std::string now = item_time();
  database.add_link(item.id, link, now);
  // No expected version is passed, so adding a link can't fail for a stale version, though it does
  // count as a change of the item.
  database.save(item, std::nullopt, now);
  database.append(item, {"linked", actor, link.target, {{"kind", to_word(link.kind)}}}, now);
  ItemDetail result = detail(database, std::move(item));
  change.commit();
  return result;
}

ItemEvent ItemLedger::comment(const ItemKey& key, const ItemComment& comment,
                              const std::string& actor) const {
  ItemsDatabase database = open();
  Transaction change(database);
  BraskItem item = needed(database, key);
  if (comment.request_id) {
    // A repeated request gets the event of the first one, and the transaction ends without a
    // commit. Looking inside the transaction keeps the check and the write together.
    if (const auto made = database.comment(item.id, *comment.request_id)) return *made;
  }
  const bool by_owner = actor == "owner";
  if (comment.question_id && !by_owner) {
    throw Failure("Only an owner can answer an open item question");
  }
  // The owner answers by naming a question, whatever the status, or by any comment on an item that
  // needs him.
  const bool answers = by_owner && (comment.question_id || item.status == ItemStatus::needs_you);
  ItemComment answer = comment;
  // Without a named question the first open one is taken, and its id goes into the metadata.
  if (answers && !answer.question_id && !item.questions.empty()) {
    answer.question_id = item.questions.front().id;
  }
  const std::string now = item_time();
  add_comment(database, item, answer, answers, actor, now);
  database.save(item, std::nullopt, now);
  const auto made = database.event(item.last_event_id.value());
  change.commit();
  return made.value();
}

std::optional<ItemEvent> ItemLedger::find_comment(const ItemKey& key,
                                                  const std::string& request_id) const {
  ItemsDatabase database = open();
  // Empty if there is no such comment, but an item that can't be seen still throws ItemNotFound.
  return database.comment(needed(database, key).id, request_id);
}

void ItemLedger::follow(const ProjectMove& move) const {
  ItemsDatabase database = open();
  Transaction change(database);
  // Works on the table directly, without the visibility checks of the other methods.
  move.follow_in(database, "items", "workspace_path");
  change.commit();
}

void ItemLedger::record_worker(const ItemKey& key, const std::string& worker,
                               const std::string& status, const std::string& body,
                               const JsonObject& metadata) const {
  ItemsDatabase database = open();
  Transaction change(database);
  BraskItem item = needed(database, key);
  const std::string now = item_time();
  // The number of changed rows tells whether this worker is linked already. Only if it's 0 is a
  // link added, so repeated reports of one worker keep a single link.
  const auto known = database.run(
      "UPDATE item_links SET status = ? WHERE item_id = ? AND kind = 'worker' AND target = ?",
      status, item.id, worker);
  if (known == 0) {
    database.add_link(item.id, {LinkKind::worker, worker, std::nullopt, status}, now);
  }
  database.save(item, std::nullopt, now);
  database.append(item, {"worker_update", "worker", body, metadata}, now);
  change.commit();
}

}  // namespace brask
