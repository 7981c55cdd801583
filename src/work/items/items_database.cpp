/*
 * Keeps items, their links and their events in one SQLite file, with rows read and written through
 * the columns() of each record. The version guards an item's own fields: save() writes only while
 * the row is at the expected version and then raises it, whereas add_link() and append() leave it
 * as it is. append() moves the ids of the last events, which save() leaves out. insert() and
 * append() read a maximum and then write the number after it, so they belong inside a transaction
 * of the caller.
 */
#include "work/items/items_database.h"

#include <chrono>
#include <map>

#include "base/crypto/random.h"
#include "base/sqlite/columns.h"
#include "base/sqlite/schema.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

// The steps of the schema, oldest first. A new column needs a new step at the end: CREATE TABLE IF
// NOT EXISTS leaves an existing table as it is, so a column added to the first step wouldn't reach
// older files. ADD COLUMN fails if it runs twice on one table.
constexpr const char* kVersions[] = {
    R"(
  CREATE TABLE IF NOT EXISTS items (
    id TEXT PRIMARY KEY,
    number INTEGER UNIQUE NOT NULL,
    version INTEGER NOT NULL DEFAULT 1,
    title TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    done_means TEXT NOT NULL,
    status TEXT NOT NULL,
    waiting_note TEXT,
    workspace_path TEXT,
    session_id TEXT,
    questions_json TEXT NOT NULL DEFAULT '[]',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS item_links (
    id TEXT PRIMARY KEY,
    item_id TEXT NOT NULL REFERENCES items(id),
    kind TEXT NOT NULL,
    target TEXT NOT NULL,
    label TEXT,
    status TEXT,
    created_at TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS item_links_item ON item_links(item_id);
  CREATE TABLE IF NOT EXISTS item_events (
    id TEXT PRIMARY KEY,
    item_id TEXT NOT NULL REFERENCES items(id),
    seq INTEGER NOT NULL,
    kind TEXT NOT NULL,
    author TEXT NOT NULL,
    body TEXT NOT NULL,
    metadata_json TEXT,
    created_at TEXT NOT NULL,
    UNIQUE(item_id, seq));)",
    R"(
  ALTER TABLE items ADD COLUMN last_event_id TEXT;
  ALTER TABLE item_events ADD COLUMN request_id TEXT;
  CREATE UNIQUE INDEX IF NOT EXISTS item_events_request
    ON item_events(item_id, request_id) WHERE request_id IS NOT NULL;)",
    R"(
  ALTER TABLE items ADD COLUMN owner_json TEXT;
  ALTER TABLE items ADD COLUMN made_by_json TEXT;
  ALTER TABLE items ADD COLUMN origin_json TEXT;
  ALTER TABLE items ADD COLUMN close_note TEXT;
  ALTER TABLE items ADD COLUMN waiting_at TEXT;
  ALTER TABLE items ADD COLUMN waiting_ask_event_id TEXT;
  ALTER TABLE items ADD COLUMN others_last_event_id TEXT;
  ALTER TABLE items ADD COLUMN snoozed_until TEXT;
  ALTER TABLE items ADD COLUMN mail_state TEXT;
  ALTER TABLE item_events ADD COLUMN actor_json TEXT;
  ALTER TABLE item_events ADD COLUMN action TEXT;
  ALTER TABLE item_events ADD COLUMN mail TEXT;)",
    R"(
  ALTER TABLE items ADD COLUMN stays_here INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE item_events ADD COLUMN stays_here INTEGER NOT NULL DEFAULT 0;)"};

// The column names come from the records, so a field added to one of them also needs a column in
// kVersions, or these queries fail.
const std::string kItems = "SELECT " + columns_of<BraskItem>() + " FROM items ";
const std::string kEvents = "SELECT " + columns_of<ItemEvent>() + " FROM item_events ";
// Has no SELECT, because items() puts item_id in front of these columns.
const std::string kLinks = columns_of<ItemLink>() + " FROM item_links ";

// Adds the column that ItemEvent doesn't have, so events that are read back don't show it there.
// It only refers to the event, which must outlive it.
struct NewItemEvent {
  const ItemEvent& event;
  std::optional<std::string> request_id;

  static void columns(auto& f, auto& it) {
    ItemEvent::columns(f, it.event);
    f("request_id", it.request_id);
  }
};

// SQLite creates a missing file but not its directory, so this runs before Database opens the
// path. A bare file name has no parent and nothing to create.
const std::filesystem::path& with_directory(const std::filesystem::path& path) {
  if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
  return path;
}

// A status_changed event with {"status": "done"} gives "moved to done". Without a text as status,
// or for other kinds, there is no action.
std::optional<std::string> action_of(const ItemsDatabase::NewEvent& event) {
  if (event.kind == "asked") return "asked a question";
  if (event.kind == "answered") return "answered question";
  const Json* status = event.metadata.find("status");
  if (event.kind != "status_changed" || !status || !status->text()) return std::nullopt;
  return "moved to " + std::string(*status->text());
}

}  // namespace

std::string ItemKey::shown() const {
  if (const auto* number = std::get_if<std::int64_t>(this)) return fill_in("Number({})", *number);
  return fill_in("Id({})", in_quotes(std::get<std::string>(*this)));
}

ItemVersionConflict::ItemVersionConflict(const BraskItem& item, std::int64_t expected)
    : Failure(fill_in("version_conflict: item #{} is at version {}, expected {}", item.number,
                      item.version, expected)),
      actual(item.version) {}

std::string item_time() { return to_rfc3339(std::chrono::system_clock::now(), "+00:00"); }

ItemsDatabase::ItemsDatabase(const std::filesystem::path& path, bool stays_here)
    : Database(with_directory(path)), stays_here_(stays_here) {
  // SQLite keeps this setting for each connection and ignores a change to it inside a transaction,
  // so it is set at every opening, before the schema work.
  run("PRAGMA foreign_keys = ON");
  bring_up_to_date(*this, {"Brask Items", kVersions});
}

std::vector<BraskItem> ItemsDatabase::items(bool include_closed) {
  // With true for the ? the condition holds for every row; with false the test of the status
  // decides.
  constexpr const char* kWhich = "WHERE ? OR status NOT IN ('done', 'cancelled') ";
  Query rows(*this, kItems + kWhich + "ORDER BY number", include_closed);
  std::vector<BraskItem> items = all_rows<BraskItem>(rows);
  // Keys and pointers look into `items`, which must not grow or be reordered while the map is in
  // use.
  std::map<std::string_view, BraskItem*> by_id;
  for (BraskItem& item : items) by_id.emplace(item.id, &item);
  // One query fetches the links of all items, instead of one query for each item. Column 0 is the
  // owner's id, so the link itself starts at column 1.
  for (Query row(*this, "SELECT item_id, " + kLinks + "ORDER BY rowid"); row.next();) {
    const auto item = by_id.find(row.text(0));
    // Links of closed items that were left out find no entry and are skipped.
    if (item != by_id.end()) item->second->links.push_back(read_row<ItemLink>(row, 1));
  }
  return items;
}

std::optional<BraskItem> ItemsDatabase::find(const ItemKey& key) {
  return std::visit(
      [&](const auto& value) {
        // The type held in the key decides, not its look: the text "7" is sought as an id, the
        // integer 7 as a number.
        const bool by_id = std::same_as<std::remove_cvref_t<decltype(value)>, std::string>;
        Query row(*this, kItems + (by_id ? "WHERE id = ?" : "WHERE number = ?"), value);
        return one_row<BraskItem>(row);
      },
      static_cast<const ItemKey::variant&>(key));
}

std::vector<ItemLink> ItemsDatabase::links(const std::string& item_id) {
  Query rows(*this, "SELECT " + kLinks + "WHERE item_id = ? ORDER BY rowid", item_id);
  return all_rows<ItemLink>(rows);
}

std::vector<ItemEvent> ItemsDatabase::events(const std::string& item_id) {
  Query rows(*this, kEvents + "WHERE item_id = ? ORDER BY seq", item_id);
  return all_rows<ItemEvent>(rows);
}

// The cursor itself is left out. With events 1 to 10, cursor 8 and at most 3, descending gives 7,
// 6, 5 and ascending gives 9, 10. Descending rows come newest first, while ItemEventsPage holds
// the oldest first.
std::vector<ItemEvent> ItemsDatabase::events(const std::string& item_id, std::int64_t cursor,
                                             bool descending, std::int64_t most) {
  Query rows(*this,
             kEvents + (descending ? "WHERE item_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?"
                                   : "WHERE item_id = ? AND seq > ? ORDER BY seq ASC LIMIT ?"),
             item_id, cursor, most);
  return all_rows<ItemEvent>(rows);
}

std::optional<ItemEvent> ItemsDatabase::event(const std::string& id) {
  Query row(*this, kEvents + "WHERE id = ?", id);
  return one_row<ItemEvent>(row);
}

// The unique index on item_id and request_id allows one row at most, so this finds the comment
// that an earlier try with the same id has stored.
std::optional<ItemEvent> ItemsDatabase::comment(const std::string& item_id,
                                                const std::string& request_id) {
  Query row(*this, kEvents + "WHERE item_id = ? AND request_id = ?", item_id, request_id);
  return one_row<ItemEvent>(row);
}

// Works on a copy, so the caller's item doesn't learn its number or version. Read it back with
// find() before append(), which copies the number into the event. The first item gets 1.
void ItemsDatabase::insert(BraskItem item) {
  item.number = number("SELECT COALESCE(MAX(number), 0) + 1 FROM items").value();
  item.version = 1;
  insert_row(*this, "items", item);
}

// If 3 is expected and the row is at 4, no row matches, the count is 0 and this throws. Without an
// expected version, the one in `item` is used.
void ItemsDatabase::save(BraskItem& item, std::optional<std::int64_t> expected_version,
                         const std::string& time) {
  const std::int64_t expected = expected_version.value_or(item.version);
  // Changes go into a copy, so `item` stays as it was when the update throws.
  BraskItem next = item;
  next.updated_at = time;
  // The id, number and creation time stay fixed, and SQL raises the version. The event ids are
  // left out so that an older copy of the item can't put back what append() has written.
  const auto changed =
      update_row(*this, "items", next,
                 {"id", "number", "version", "created_at", "last_event_id", "others_last_event_id"},
                 ", version = version + 1 WHERE id = ? AND version = ?", item.id, expected);
  if (changed != 1) throw ItemVersionConflict(item, expected);
  ++item.version;
  item.updated_at = time;
}

void ItemsDatabase::add_link(const std::string& item_id, const AddItemLink& link,
                             const std::string& time) {
  insert_row(*this, "item_links",
             ItemLink{.id = new_uuid(),
                      .item_id = item_id,
                      .kind = link.kind,
                      .target = link.target,
                      .label = link.label,
                      .status = link.status,
                      .created_at = time});
}

// Stores the event under the item's next seq, then brings the row and `item` in step with it. Both
// writes need one transaction, or a failure between them would leave an event that last_event_id
// doesn't name.
void ItemsDatabase::append(BraskItem& item, NewEvent event, const std::string& time) {
  // A session given with the event wins over the item's, while the number is always the item's
  // own.
  if (!event.metadata.find("sessionId")) event.metadata.set("sessionId", item.session_id);
  event.metadata.set("number", item.number);
  // Points into event.metadata, so it is taken after the last change there. For other kinds than
  // comments a requestId stays mere metadata.
  const Json* request = event.kind == "comment" ? event.metadata.find("requestId") : nullptr;
  const bool by_owner = event.actor == "owner";
  const std::string id = new_uuid();
  const ItemEvent stored{
      .id = id,
      .item_id = item.id,
      .seq = number("SELECT COALESCE(MAX(seq), 0) + 1 FROM item_events WHERE item_id = ?", item.id)
                 .value(),
      .kind = std::string(event.kind),
      .author = std::string(event.actor),
      .body = std::string(event.body),
      .metadata = Json(event.metadata),
      .created_at = time,
      .actor = Json({{"kind", event.actor}}),
      .action = action_of(event),
      .mail = by_owner ? std::nullopt : std::optional<std::string>("pending"),
      .stays_here = stays_here_};
  std::optional<std::string> request_id;
  // A second comment on the item with the same text here breaks the unique index and the insert
  // fails, so look with comment() first. An id that isn't text is not stored in the column.
  if (request && request->text()) request_id = *request->text();
  insert_row(*this, "item_events", NewItemEvent{stored, request_id});
  item.last_event_id = id;
  if (!by_owner) {
    item.others_last_event_id = id;
    // Only an item without any state becomes pending; one that is there stays, even an empty text.
    if (!item.mail_state) item.mail_state = "pending";
  }
  run("UPDATE items SET last_event_id = ?, others_last_event_id = ?, mail_state = ? WHERE id = ?",
      id, item.others_last_event_id, item.mail_state, item.id);
}

}  // namespace brask
