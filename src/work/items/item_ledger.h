// ItemLedger: the one list of what is to be done, which the user shares with his agents. Each item
// has its open questions, links to where the work happens, and a history of all that was said and
// done.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "models/hearers.h"
#include "settings/project_move.h"
#include "work/items/items_database.h"

namespace brask {

struct ItemNotFound : Failure {
  explicit ItemNotFound(const ItemKey& key) : Failure("Item not found: " + key.shown()) {}
};

// For any number of tasks and processes. Each change happens whole or not at all; it throws
// Failure: ItemNotFound, ItemVersionConflict, or what else is in the way.
//
// `actor` is who speaks: "owner", "agent", "system", "worker" or a name of the caller's own. Only
// the owner answers questions, so that word comes from commands of the application alone.
class ItemLedger {
 public:
  // With a workspace it sees the items of that directory alone, and of other working trees of it.
  explicit ItemLedger(std::filesystem::path database,
                      std::optional<std::filesystem::path> workspace = std::nullopt);

  // The same list for an agent of whose chat these hear: what one with a model on this machine
  // writes, or changes the texts of, others don't see. With a workspace it's the list of that
  // alone.
  ItemLedger for_agent(Hearers hearers,
                       std::optional<std::filesystem::path> workspace = std::nullopt) const {
    ItemLedger all(database_, std::move(workspace));
    all.kept_ = kept_;
    all.agent_ = hearers;
    return all;
  }

  // Where the files of comments are kept.
  std::filesystem::path attachments() const;

  // In the order of their numbers.
  std::vector<BraskItem> list(bool include_closed) const;
  std::optional<BraskItem> find(const ItemKey& key) const;
  ItemDetail get(const ItemKey& key) const;
  // At most 100 events, 50 if nobody says how many: those after the cursor, or before it when that
  // is `descending`; without one from the first or the last on.
  ItemEventsPage events(const ItemKey& key, std::optional<std::int64_t> cursor,
                        std::optional<std::uint32_t> limit, bool descending) const;

  ItemDetail create(const CreateItem& request, const std::string& actor) const;
  ItemDetail update(const ItemKey& key, const UpdateItem& patch, const std::string& actor) const;
  ItemDetail close(const ItemKey& key, const CloseItem& request, const std::string& actor) const;
  ItemDetail link(const ItemKey& key, const AddItemLink& link, const std::string& actor) const;

  // Gives the event that holds the comment. A comment of the owner answers the question that it
  // names, or the first one of an item that needs him.
  ItemEvent comment(const ItemKey& key, const ItemComment& comment, const std::string& actor) const;
  // The comment that was made with that request id, if there is one.
  std::optional<ItemEvent> find_comment(const ItemKey& key, const std::string& request_id) const;

  // Brings the items of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move) const;

  // Notes in an item how a worker of its is doing. `metadata` goes into the history.
  void record_worker(const ItemKey& key, const std::string& worker, const std::string& status,
                     const std::string& body, const JsonObject& metadata) const;

 private:
  ItemsDatabase open() const;
  bool in_workspace(const std::string& path) const;
  bool in_workspace(const BraskItem& item) const;
  bool writes_for_here() const { return agent_ && agent_->are_here_only(); }
  bool may_read(const auto& record) const {
    return !record.stays_here || !agent_ || agent_->are_here_only();
  }
  ItemDetail detail(ItemsDatabase& database, BraskItem item) const;
  BraskItem needed(ItemsDatabase& database, const ItemKey& key) const;

  const std::filesystem::path database_;
  const std::optional<std::filesystem::path> workspace_;
  std::optional<Hearers> agent_;  // nothing for the user, who sees all
  using Kept = FairGuarded<std::optional<ItemsDatabase>>;
  std::shared_ptr<Kept> kept_ = std::make_shared<Kept>();
};

}  // namespace brask
