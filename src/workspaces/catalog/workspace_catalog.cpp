/*
 * Mends a catalogue and answers questions about it. The records live in one map and the lists hold
 * only ids, so every list read has to look its ids up, and an id without a record is passed over
 * rather than reported. repair() sets the rules that the other methods build on: a record's id
 * equals its map key, no id is opened twice, and a current id is also an opened one. The changing
 * methods work on the object in memory alone; saving is the caller's task.
 */
#include "workspaces/catalog/workspace_catalog.h"

#include <algorithm>
#include <array>
#include <set>
#include <tuple>

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

template struct brask::RecordCode<brask::WorkspaceCatalog>;

namespace brask {

namespace {

constexpr std::array kTypes = {"Other",       "CppProject",  "WebProject",    "RustProject",
                               "NodeProject", "JavaProject", "PythonProject", "MobileProject"};
constexpr std::array kKinds = {"assistant", "normal", "remote"};
constexpr std::array kStatuses = {"Active", "Loading", "Inactive", "Archived", "Error"};

bool is_one_of(const auto& words, std::string_view word) {
  return std::ranges::find(words, word) != words.end();
}

void repair_record(WorkspaceInfoDto& record, bool opened, const std::string& now) {
  // This has to come before the check against kTypes: "remoteProject" isn't among them, so it
  // becomes "Other" below and the hint about the kind would be lost.
  if (record.workspace_type == "remoteProject" && !record.is_assistant()) {
    record.workspace_kind = "remote";
  }
  if (!is_one_of(kTypes, record.workspace_type)) record.workspace_type = "Other";
  if (!is_one_of(kKinds, record.workspace_kind)) record.workspace_kind = "normal";
  // An absent status is compared as "", which is no known word, so it is filled in like an unknown
  // one.
  if (!is_one_of(kStatuses, record.status.value_or(""))) {
    record.status = opened ? "Active" : "Inactive";
  }
  if (!record.metadata || !record.metadata->object()) record.metadata = JsonObject();
  if (is_blank(record.opened_at)) record.opened_at = now;
  if (is_blank(record.last_accessed)) record.last_accessed = now;
}

}  // namespace

void WorkspaceCatalog::repair() {
  // Taken once, so that all blank times filled in by one repair are equal.
  const std::string now = current_iso8601_utc();
  if (format_version == 0) format_version = 1;
  if (is_blank(product_id)) product_id = "brask";
  std::erase_if(workspaces, [](const auto& entry) { return is_blank(entry.first); });
  // Runs after the records with blank ids are gone, so that places which lead to those go too.
  std::erase_if(left_places, [&](const auto& entry) { return !find(entry.second); });
  // Another project may have come there.
  for (const auto& [id, record] : workspaces) {
    if (!record.has_remote_identity()) left_places.erase(record.root_path);
  }

  std::set<std::string> opened;
  // insert() refuses an id seen before, so the first of two stays: "a", "b", "a" becomes "a", "b".
  // Ids without a record fail the first test and never enter the set, which afterwards holds just
  // what the list holds.
  std::erase_if(opened_workspace_ids,
                [&](const std::string& id) { return !find(id) || !opened.insert(id).second; });
  // A current id without a record gives way to the first opened one. One that has a record but
  // isn't in the list is appended, and insert() notes it as opened as well, so that its missing
  // status becomes "Active" below.
  if (current_workspace_id && !current()) {
    current_workspace_id.reset();
    if (!opened_workspace_ids.empty()) current_workspace_id = opened_workspace_ids.front();
  } else if (current_workspace_id && opened.insert(*current_workspace_id).second) {
    opened_workspace_ids.push_back(*current_workspace_id);
  }

  for (auto& [id, record] : workspaces) {
    // The key wins over the id written inside: {"old": {"id": "?"}} ends with the id "old".
    record.id = id;
    repair_record(record, opened.contains(id), now);
  }

  // An assistant may stand in the list of the others, and the other way round.
  std::vector<std::string> assistants, others;
  // Each id goes where its record belongs, in the order of the walk. With assistants a and b, the
  // lists [a, p] and [q, b] become [a, b] and [p, q].
  for (const auto* list : {&recent_assistant_workspaces, &recent_workspaces}) {
    for (const std::string& id : *list) {
      const WorkspaceInfoDto* record = find(id);
      if (!record) continue;
      auto& right_list = record->is_assistant() ? assistants : others;
      if (!is_one_of(right_list, id)) right_list.push_back(id);
    }
  }
  recent_assistant_workspaces = std::move(assistants);
  recent_workspaces = std::move(others);
  if (is_blank(saved_at)) saved_at = now;
}

// The pointer leads into the map. It holds while other records are added or removed, but not once
// this id is erased.
const WorkspaceInfoDto* WorkspaceCatalog::find(const std::string& id) const {
  const auto found = workspaces.find(id);
  return found == workspaces.end() ? nullptr : &found->second;
}

WorkspaceInfoDto* WorkspaceCatalog::find(const std::string& id) {
  const auto found = workspaces.find(id);
  return found == workspaces.end() ? nullptr : &found->second;
}

const WorkspaceInfoDto* WorkspaceCatalog::current() const {
  return current_workspace_id ? find(*current_workspace_id) : nullptr;
}

std::vector<const WorkspaceInfoDto*> WorkspaceCatalog::opened() const {
  std::vector<const WorkspaceInfoDto*> records;
  for (const std::string& id : opened_workspace_ids) {
    if (const auto* record = find(id)) records.push_back(record);
  }
  return records;
}

std::vector<const WorkspaceInfoDto*> WorkspaceCatalog::recent() const {
  std::vector<const WorkspaceInfoDto*> records;
  for (const std::string& id : recent_workspaces) {
    const auto* record = find(id);
    // The kind is checked again because record_recent() puts an id that has no record yet into
    // this list, whatever it turns out to be later.
    if (record && !record->is_assistant()) records.push_back(record);
  }
  return records;
}

std::vector<const WorkspaceInfoDto*> WorkspaceCatalog::assistants() const {
  std::vector<const WorkspaceInfoDto*> records;
  for (const auto& [id, record] : workspaces) {
    if (record.is_assistant()) records.push_back(&record);
  }
  // An assistant that isn't in the list gets end(), which compares greater than every real
  // position and so sorts it last.
  const auto place = [&](const WorkspaceInfoDto* record) {
    return std::ranges::find(recent_assistant_workspaces, record->id);
  };
  std::ranges::stable_sort(records, [&](const auto* a, const auto* b) {
    if (place(a) != place(b)) return place(a) < place(b);
    // The sides are swapped for last_accessed only: the latest use comes first, then the earlier
    // opening, then the smaller id.
    return std::tie(b->last_accessed, a->opened_at, a->id) <
           std::tie(a->last_accessed, b->opened_at, b->id);
  });
  return records;
}

const WorkspaceInfoDto* WorkspaceCatalog::primary_assistant() const {
  const auto all = assistants();
  if (all.empty()) return nullptr;
  const auto named = std::ranges::find_if(all, [&](const auto* record) {
    return matches_primary_assistant_key(primary_assistant_key.value_or(Json()), *record);
  });
  return named == all.end() ? all.front() : *named;
}

bool WorkspaceCatalog::is_opened(const std::string& id) const {
  return is_one_of(opened_workspace_ids, id);
}

void WorkspaceCatalog::add_opened(const std::string& id) {
  if (!is_opened(id)) opened_workspace_ids.push_back(id);
}

// Erasing from both lists first keeps an id in one of them at most, and once: "c" turns [a, b, c]
// into [c, a, b].
void WorkspaceCatalog::record_recent(const std::string& id) {
  std::erase(recent_workspaces, id);
  std::erase(recent_assistant_workspaces, id);
  const auto* record = find(id);
  auto& list = record && record->is_assistant() ? recent_assistant_workspaces : recent_workspaces;
  list.insert(list.begin(), id);
}

// Doesn't add the id to the opened ones; the caller pairs it with add_opened().
void WorkspaceCatalog::make_current(const std::string& id) {
  current_workspace_id = id;
  record_recent(id);
}

void WorkspaceCatalog::remove_opened(const std::string& id) {
  // Erased before front() is read, or the workspace being removed could follow itself as the
  // current one.
  std::erase(opened_workspace_ids, id);
  if (current_workspace_id != id) return;
  current_workspace_id.reset();
  if (!opened_workspace_ids.empty()) current_workspace_id = opened_workspace_ids.front();
}

// The key and the kind are checked while the record still exists, and remove_opened() comes last
// to choose a successor among those left. The id must not be a reference into this catalogue,
// since it is still read after the record is erased.
void WorkspaceCatalog::forget(const std::string& id) {
  if (const auto* record = find(id)) {
    if (primary_assistant_key && matches_primary_assistant_key(*primary_assistant_key, *record)) {
      primary_assistant_key.reset();
    }
    if (record->is_assistant()) deleted_assistants.push_back(id);
    workspaces.erase(id);
  }
  std::erase(recent_workspaces, id);
  std::erase(recent_assistant_workspaces, id);
  remove_opened(id);
}

// "built_in" means the assistant without an assistant_id, "named" the one whose assistant_id
// equals that of the key. Other kinds match nothing.
bool matches_primary_assistant_key(const Json& key, const WorkspaceInfoDto& workspace) {
  if (!workspace.is_assistant()) return false;
  if (key["kind"].text() == "built_in") return !workspace.assistant_id;
  const auto id = first_member(key, {"assistant_id", "assistantId"}).text();
  return key["kind"].text() == "named" && id && workspace.assistant_id == *id;
}

std::string current_iso8601_utc() {
  // A clock before 1970 tells nothing.
  return unix_seconds() == 0 ? "1970-01-01T00:00:00Z" : utc_now("%Y-%m-%dT%H:%M:%SZ");
}

// "/srv//app/./" becomes "/srv/app". A "." stays only at the very start, as in "./a", and ".." is
// kept like a name, so "b/../b" isn't shortened.
std::string workspace_path_key(std::string_view path) {
  std::string key;
  if (path.starts_with('/')) key = "/";
  for (std::size_t begin = 0; begin < path.size();) {
    const std::size_t end = std::min(path.find('/', begin), path.size());
    const std::string_view name = path.substr(begin, end - begin);
    if (!name.empty() && (name != "." || begin == 0)) {
      if (!key.empty() && key != "/") key += '/';
      key += name;
    }
    begin = end + 1;
  }
  return key;
}

}  // namespace brask
