#include "work/items/items_database.h"

#include <algorithm>
#include <chrono>
#include <map>

#include "base/crypto/random.h"
#include "base/sqlite/write_ahead.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

constexpr std::int64_t kVersion = 3;

// What made each version from the one before. A new file goes through all of them.
constexpr const char* kSteps[] = {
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
    ON item_events(item_id, request_id) WHERE request_id IS NOT NULL;
  PRAGMA user_version = 2;)",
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
  ALTER TABLE item_events ADD COLUMN mail TEXT;
  PRAGMA user_version = 3;)"};

const std::string kItems =
    "SELECT id, number, version, title, description, done_means, status, waiting_note, "
    "workspace_path, session_id, questions_json, created_at, updated_at, last_event_id, "
    "owner_json, made_by_json, origin_json, close_note, waiting_at, waiting_ask_event_id, "
    "others_last_event_id, snoozed_until, mail_state FROM items ";
const std::string kEvents =
    "SELECT id, item_id, seq, kind, author, body, metadata_json, created_at, actor_json, action, "
    "mail FROM item_events ";
const std::string kLinks =
    "SELECT id, item_id, kind, target, label, status, created_at FROM item_links ";

template <class Enum>
Enum read_word(const std::string& word) {
  if (const auto value = from_word<Enum>(word)) return *value;
  throw Failure(fill_in("Invalid {}: {}", type_name<Enum>(), word));
}

std::optional<Json> read_json(const std::optional<std::string>& text) {
  return text ? std::optional(parse_json(*text)) : std::nullopt;
}
std::optional<std::string> json_text(const std::optional<Json>& value) {
  return value ? std::optional(write_json(*value)) : std::nullopt;
}

std::vector<ItemQuestion> read_questions(const std::string& text) {
  const Json list = parse_json(text);
  if (!list.array()) throw Failure("An item's questions are no list");
  std::vector<ItemQuestion> questions;
  for (const Json& each : *list.array()) questions.push_back(from_json<ItemQuestion>(each));
  return questions;
}
std::string write_questions(const std::vector<ItemQuestion>& questions) {
  std::string list;
  for (const ItemQuestion& each : questions) {
    list += list.empty() ? "[" : ",";
    list += write_record(each);
  }
  return list.empty() ? "[]" : list + "]";
}

BraskItem read_item(Query& row) {
  int at = 0;
  return {.id = row.text(at++),
          .number = row.integer(at++),
          .version = row.integer(at++),
          .title = row.text(at++),
          .description = row.text(at++),
          .done_means = row.text(at++),
          .status = read_word<ItemStatus>(row.text(at++)),
          .waiting_note = row.optional_text(at++),
          .workspace_path = row.optional_text(at++),
          .session_id = row.optional_text(at++),
          .questions = read_questions(row.text(at++)),
          .links = {},
          .created_at = row.text(at++),
          .updated_at = row.text(at++),
          .last_event_id = row.optional_text(at++),
          .owner = read_json(row.optional_text(at++)),
          .made_by = read_json(row.optional_text(at++)),
          .origin = read_json(row.optional_text(at++)),
          .close_note = row.optional_text(at++),
          .waiting_at = row.optional_text(at++),
          .waiting_ask_event_id = row.optional_text(at++),
          .others_last_event_id = row.optional_text(at++),
          .snoozed_until = row.optional_text(at++),
          .mail_state = row.optional_text(at++)};
}

ItemEvent read_event(Query& row) {
  int at = 0;
  return {.id = row.text(at++),
          .item_id = row.text(at++),
          .seq = row.integer(at++),
          .kind = row.text(at++),
          .author = row.text(at++),
          .body = row.text(at++),
          .metadata = read_json(row.optional_text(at++)),
          .created_at = row.text(at++),
          .actor = read_json(row.optional_text(at++)),
          .action = row.optional_text(at++),
          .mail = row.optional_text(at++)};
}

ItemLink read_link(Query& row) {
  int at = 0;
  return {.id = row.text(at++),
          .item_id = row.text(at++),
          .kind = read_word<LinkKind>(row.text(at++)),
          .target = row.text(at++),
          .label = row.optional_text(at++),
          .status = row.optional_text(at++),
          .created_at = row.text(at++)};
}

template <class Read>
auto all_rows(Query& query, Read read) {
  std::vector<std::invoke_result_t<Read, Query&>> rows;
  while (query.next()) rows.push_back(read(query));
  return rows;
}

const std::filesystem::path& with_directory(const std::filesystem::path& path) {
  if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
  return path;
}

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

ItemsDatabase::ItemsDatabase(const std::filesystem::path& path) : Database(with_directory(path)) {
  run("PRAGMA foreign_keys = ON");
  const auto version = [&] { return number("PRAGMA user_version").value_or(0); };
  if (version() >= kVersion) return;
  if (version() == 0) write_ahead(*this, "Brask Items");
  Transaction change(*this);
  const std::int64_t from = version();  // somebody else may have done it meanwhile
  std::int64_t step = from == 0 ? 1 : std::max<std::int64_t>(from + 1, 2);
  for (; step <= kVersion; ++step) run_script(kSteps[step - 1]);
  change.commit();
}

std::vector<BraskItem> ItemsDatabase::items(bool include_closed) {
  constexpr const char* kWhich = "WHERE ? OR status NOT IN ('done', 'cancelled') ";
  Query rows(*this, kItems + kWhich + "ORDER BY number", include_closed);
  std::vector<BraskItem> items = all_rows(rows, read_item);
  std::map<std::string_view, BraskItem*> by_id;
  for (BraskItem& item : items) by_id.emplace(item.id, &item);
  for (Query row(*this, kLinks + "ORDER BY rowid"); row.next();) {
    const auto item = by_id.find(row.text(1));
    if (item != by_id.end()) item->second->links.push_back(read_link(row));
  }
  return items;
}

std::optional<BraskItem> ItemsDatabase::find(const ItemKey& key) {
  return std::visit(
      [&](const auto& value) {
        const bool by_id = std::same_as<std::remove_cvref_t<decltype(value)>, std::string>;
        Query row(*this, kItems + (by_id ? "WHERE id = ?" : "WHERE number = ?"), value);
        return row.next() ? std::optional(read_item(row)) : std::nullopt;
      },
      static_cast<const ItemKey::variant&>(key));
}

std::vector<ItemLink> ItemsDatabase::links(const std::string& item_id) {
  Query rows(*this, kLinks + "WHERE item_id = ? ORDER BY rowid", item_id);
  return all_rows(rows, read_link);
}

std::vector<ItemEvent> ItemsDatabase::events(const std::string& item_id) {
  Query rows(*this, kEvents + "WHERE item_id = ? ORDER BY seq", item_id);
  return all_rows(rows, read_event);
}

std::vector<ItemEvent> ItemsDatabase::events(const std::string& item_id, std::int64_t cursor,
                                             bool descending, std::int64_t most) {
  Query rows(*this,
             kEvents + (descending ? "WHERE item_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?"
                                   : "WHERE item_id = ? AND seq > ? ORDER BY seq ASC LIMIT ?"),
             item_id, cursor, most);
  return all_rows(rows, read_event);
}

std::optional<ItemEvent> ItemsDatabase::event(const std::string& id) {
  Query row(*this, kEvents + "WHERE id = ?", id);
  return row.next() ? std::optional(read_event(row)) : std::nullopt;
}

std::optional<ItemEvent> ItemsDatabase::comment(const std::string& item_id,
                                                const std::string& request_id) {
  Query row(*this, kEvents + "WHERE item_id = ? AND request_id = ?", item_id, request_id);
  return row.next() ? std::optional(read_event(row)) : std::nullopt;
}

void ItemsDatabase::insert(const BraskItem& item) {
  run("INSERT INTO items (id, number, title, description, done_means, status, workspace_path, "
      "session_id, created_at, updated_at, owner_json, made_by_json, origin_json, mail_state) "
      "VALUES (?, (SELECT COALESCE(MAX(number), 0) + 1 FROM items), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, "
      "?, ?)",
      item.id, item.title, item.description, item.done_means, to_word(item.status),
      item.workspace_path, item.session_id, item.created_at, item.updated_at, json_text(item.owner),
      json_text(item.made_by), json_text(item.origin), item.mail_state);
}

void ItemsDatabase::save(BraskItem& item, std::optional<std::int64_t> expected_version,
                         const std::string& time) {
  const std::int64_t expected = expected_version.value_or(item.version);
  const auto changed =
      run("UPDATE items SET version = version + 1, title = ?, description = ?, done_means = ?, "
          "status = ?, waiting_note = ?, workspace_path = ?, session_id = ?, questions_json = ?, "
          "updated_at = ?, owner_json = ?, made_by_json = ?, origin_json = ?, close_note = ?, "
          "waiting_at = ?, waiting_ask_event_id = ?, snoozed_until = ?, mail_state = ? "
          "WHERE id = ? AND version = ?",
          item.title, item.description, item.done_means, to_word(item.status), item.waiting_note,
          item.workspace_path, item.session_id, write_questions(item.questions), time,
          json_text(item.owner), json_text(item.made_by), json_text(item.origin), item.close_note,
          item.waiting_at, item.waiting_ask_event_id, item.snoozed_until, item.mail_state, item.id,
          expected);
  if (changed != 1) throw ItemVersionConflict(item, expected);
  ++item.version;
  item.updated_at = time;
}

void ItemsDatabase::add_link(const std::string& item_id, const AddItemLink& link,
                             const std::string& time) {
  run("INSERT INTO item_links (id, item_id, kind, target, label, status, created_at) "
      "VALUES (?, ?, ?, ?, ?, ?, ?)",
      new_uuid(), item_id, to_word(link.kind), link.target, link.label, link.status, time);
}

void ItemsDatabase::append(BraskItem& item, NewEvent event, const std::string& time) {
  if (!event.metadata.find("sessionId")) event.metadata.set("sessionId", item.session_id);
  event.metadata.set("number", item.number);
  const Json* request = event.metadata.find("requestId");
  const bool by_owner = event.actor == "owner";
  const std::string id = new_uuid();
  run("INSERT INTO item_events (id, item_id, seq, kind, author, body, metadata_json, created_at, "
      "request_id, actor_json, action, mail) "
      "VALUES (?1, ?2, (SELECT COALESCE(MAX(seq), 0) + 1 FROM item_events WHERE item_id = ?2), "
      "?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11)",
      id, item.id, event.kind, event.actor, event.body, write_json(event.metadata), time,
      event.kind == "comment" && request ? request->text() : std::nullopt,
      write_json({{"kind", event.actor}}), action_of(event),
      by_owner ? std::nullopt : std::optional("pending"));
  item.last_event_id = id;
  if (!by_owner) {
    item.others_last_event_id = id;
    if (!item.mail_state) item.mail_state = "pending";
  }
  run("UPDATE items SET last_event_id = ?, others_last_event_id = ?, mail_state = ? WHERE id = ?",
      id, item.others_last_event_id, item.mail_state, item.id);
}

}  // namespace brask
