// ItemsDatabase: the file with all items, their links and the history of each.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/sqlite/database.h"
#include "work/items/item_records.h"

namespace brask {

// By what an item is known: its id or its number.
struct ItemKey : std::variant<std::string, std::int64_t> {
  using variant::variant;

  std::string shown() const;  // for messages
};

// One connection, for one operation. Whoever changes something does so in a Transaction, begun
// before the item is read.
class ItemsDatabase : public Database {
 public:
  // Makes the file, or brings one of an earlier version up to date. What is added to the history
  // may stay on this machine.
  explicit ItemsDatabase(const std::filesystem::path& path, bool stays_here = false);

  // In the order of their numbers, with their links.
  std::vector<BraskItem> items(bool include_closed);
  // Without its links.
  std::optional<BraskItem> find(const ItemKey& key);
  std::vector<ItemLink> links(const std::string& item_id);

  // The whole history of an item, the oldest event first.
  std::vector<ItemEvent> events(const std::string& item_id);
  // As many events as wanted after `cursor` or, when `descending`, before it, the latest first.
  std::vector<ItemEvent> events(const std::string& item_id, std::int64_t cursor, bool descending,
                                std::int64_t most);
  std::optional<ItemEvent> event(const std::string& id);
  std::optional<ItemEvent> comment(const std::string& item_id, const std::string& request_id);

  // Gives the item the next number.
  void insert(BraskItem item);
  // Writes down what has changed in an item, at a new version. Throws ItemVersionConflict when it
  // isn't at the expected version, which is the one that was read if nobody says otherwise.
  void save(BraskItem& item, std::optional<std::int64_t> expected_version, const std::string& time);
  void add_link(const std::string& item_id, const AddItemLink& link, const std::string& time);

  struct NewEvent {
    std::string_view kind;
    std::string_view actor;  // "owner", "agent", "system" …
    std::string_view body;
    JsonObject metadata = {};
  };
  // Adds to the history of an item, which then knows of it.
  void append(BraskItem& item, NewEvent event, const std::string& time);

 private:
  const bool stays_here_;
};

struct ItemVersionConflict : Failure {
  ItemVersionConflict(const BraskItem& item, std::int64_t expected);

  std::int64_t actual;
};

// The present moment, as the ledger writes it.
std::string item_time();

}  // namespace brask
