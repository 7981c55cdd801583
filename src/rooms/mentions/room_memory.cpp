/*
 * Lends a session the memories of a room and, if its owner allows it, those of a project.
 * RoomMemory reads and searches them, and RoomMemoryExtension brings them to the agent in two
 * ways: it mounts a search tool, and before each turn it adds what fits the input. Project
 * memories are filtered in RoomMemory::read, which the summary, the recall and the tool all go
 * through, so none of them sees more than the others.
 */
#include "rooms/mentions/room_memory.h"

#include <algorithm>
#include <chrono>

#include "base/files/is_within.h"
#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "memory/files/scope_files.h"
#include "memory/index/part_search.h"
#include "memory/memory_summary.h"
#include "memory/memory_tools.h"
#include "memory/records/words.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// One such tag is enough. Case and surrounding blanks don't matter, so " Private " counts, but the
// tag must be the whole word.
bool is_private(const LocatedEntry& it) {
  return std::ranges::any_of(it.entry.tags, [](const std::string& tag) {
    const std::string word = to_lower(trim(tag));
    return word == "private" || word == "local-only" || word == "local_only";
  });
}

// The memories of a project without those that their owner keeps to himself. Anybody may have put
// links in there that lead to others of his.
std::shared_ptr<const ScopeFiles> without_private(const ScopeFiles& scope,
                                                  const std::filesystem::path& project) {
  // Copies the scope but not its files, which are shared by pointer with the one passed in.
  auto open = std::make_shared<ScopeFiles>(scope);
  std::error_code error;
  const auto real = std::filesystem::canonical(project, error);
  // canonical follows every link on the way, so it doesn't matter whether the file itself, its
  // directory or .brask is the link. What ends up inside the project stays, even if a link led
  // there.
  std::erase_if(open->files, [&](const auto& it) {
    const auto file = std::filesystem::canonical(scope.root / it.first, error);
    return !is_within(file, real);
  });
  for (auto& [name, file] : open->files) {
    if (std::ranges::none_of(file->entries, is_private)) continue;
    // The scope passed in still points to the old file, so the entries are removed from a copy
    // that takes its place.
    auto rest = std::make_shared<MemoryFile>(*file);
    std::erase_if(rest->entries, is_private);
    file = std::move(rest);
  }
  return open;
}

class RoomMemory {
 public:
  RoomMemory(std::filesystem::path room, std::optional<std::filesystem::path> project)
      : room_(std::move(room)), project_(std::move(project)) {}

  // The room always comes first. The project is missing altogether when it isn't shared, and
  // search relies on that to tell that a scope is blocked.
  MemorySnapshot read() const {
    MemorySnapshot all{reader_->read(MemoryScope::room, room_)};
    if (project_) {
      all.push_back(without_private(
          *reader_->read(MemoryScope::project, *project_ / ".brask" / "memory"), *project_));
    }
    return all;
  }

  MemorySearchResponse search(const MemorySearchRequest& query) const {
    constexpr std::uint64_t kUsual = 8, kMost = 50;
    MemorySearchResponse response{.query = std::string(trim(query.query))};
    if (response.query.empty()) throw Failure("memory_search requires a non-empty query");
    MemorySnapshot searched = read();
    if (query.scope) {
      // Asking for a scope that isn't lent gives an answer without hits and with a reason, not an
      // exception, so the agent can read why.
      std::erase_if(searched, [&](const auto& scope) { return scope->scope != *query.scope; });
      if (searched.empty()) {
        response.degraded = "Requested memory scope is blocked by room isolation policy";
        return response;
      }
    }
    // 8 when nothing is said; 0 becomes 1 and 200 becomes 50.
    const auto limit = std::clamp<std::uint64_t>(query.limit.value_or(kUsual), 1, kMost);
    // Lets through up to 200 candidates, so that the ranking below has more to choose from than
    // the 50 it may return at most.
    MemoryFilter filter{.topics = topic_files(response.query, searched),
                        .durability = query.durability,
                        .include_superseded = query.include_superseded.value_or(false),
                        .limit = 4 * kMost};
    for (const auto& scope : searched) filter.scopes.emplace_back(scope->scope, scope->key);
    const PartHits hits = find_parts(query_tokens(response.query), searched, filter);
    // Counts what was found before the cut to `limit`, so it can be larger than the number of
    // hits.
    response.candidate_count = hits.any.general.size();
    response.hits = rank_memories(hits.any, {}, {}, limit, std::chrono::system_clock::now());
    // Set on success too: here it's a note on how the search was made, not a failure.
    response.degraded = "Read-only retrieval uses the keyword index in memory";
    return response;
  }

 private:
  const std::filesystem::path room_;
  const std::optional<std::filesystem::path> project_;
  // Held by pointer, so that const methods can read through it and copies of a RoomMemory share
  // it.
  const std::shared_ptr<ScopeReader> reader_ = std::make_shared<ScopeReader>();
};

// The tool that agents know, without its writing sisters.
class RoomMemorySearch final : public KernelTool {
 public:
  // `known_` lends its name, description and schema and is never executed, so it is made without a
  // memory behind it. The search must be the first of memory_tools: ReadOnlyGuard lets
  // memory_search through by its name.
  explicit RoomMemorySearch(std::shared_ptr<const RoomMemory> memory)
      : memory_(std::move(memory)), known_(memory_tools(nullptr).front()) {}

  std::string name() const override { return known_->name(); }
  std::string description() const override { return known_->description(); }
  Json input_schema() const override { return known_->input_schema(); }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    try {
      Json answer = to_json(memory_->search(read_memory_search(arguments)));
      // The members are initialized in this order, so the text is written before `answer` is moved
      // away.
      return {.text = write_json(answer), .structured = std::move(answer)};
    } catch (const Failure& failure) {
      throw ToolError(ToolError::Kind::failed, failure.what());
    }
  }

 private:
  const std::shared_ptr<const RoomMemory> memory_;
  const ToolSet::Tool known_;
};

class RoomMemoryExtension final : public KernelExtension {
 public:
  explicit RoomMemoryExtension(RoomMemory memory)
      : memory_(std::make_shared<const RoomMemory>(std::move(memory))) {}

  std::string_view id() const override { return "brask-memory2"; }

  void on_mount(ExtensionMountCtx& session) override {
    session.tools = {std::make_shared<RoomMemorySearch>(memory_)};
  }

  // The first turn gets a heading, a summary and up to four matches; later ones get up to two
  // matches, or nothing if none fits.
  void before_turn(BeforeTurnCtx& turn) override {
    constexpr std::size_t kSummary = 2400, kLongest = 160, kAtFirst = 4, kLater = 2;
    const bool is_first = turn.turn_number <= 1;
    MemorySummary summary;
    try {
      if (is_first) summary = summarize_memories(memory_->read(), kSummary);
    } catch (const Failure& failure) {
      // Without its memories the session doesn't start: the turn is aborted with the reason. A
      // failed recall in find is passed over instead.
      turn.abort_reason =
          std::string("fail-closed: room-isolated memory context unavailable: ") + failure.what();
      return;
    }
    std::string recalled;
    for (const MemorySearchHit& hit : find(turn.input, is_first ? kAtFirst : kLater)) {
      // What the summary already tells isn't repeated. In later turns the summary is empty and
      // nothing is left out here.
      if (std::ranges::find(summary.ids, hit.entry.id) != summary.ids.end()) continue;
      const std::string scope = hit.entry.scope == MemoryScope::room ? "Room" : "Project";
      // Made one line of, since a line break in a memory could pass for another item of this list.
      recalled += "\n- [" + scope + "] " + hit.entry.title + ": " +
                  cut_characters(one_line(hit.entry.text), kLongest);
    }
    if (summary.empty() && recalled.empty()) return;
    std::string text;
    if (is_first) {
      text =
          "## Brask Persistent Memory (read-only)\nUse memory_search to consult durable facts.\n";
      if (!summary.empty()) text += "\n" + std::string(trim_end(summary.text)) + "\n\n";
    }
    if (!recalled.empty()) text += "### Relevant Recalled Memories" + recalled + "\n";
    turn.extra_context.push_back(std::move(text));
  }

 private:
  std::vector<MemorySearchHit> find(const std::string& input, std::size_t most) const {
    constexpr std::size_t kRead = 512;
    if (is_blank(input)) return {};
    try {
      // Just the last 512 characters are searched for. If those are blank although the input
      // isn't, search throws and there are no hits.
      return memory_->search({.query = std::string(last_characters(input, kRead)), .limit = most})
          .hits;
    } catch (const Failure&) {
      return {};  // the agent can still look itself
    }
  }

  const std::shared_ptr<const RoomMemory> memory_;
};

}  // namespace

std::shared_ptr<KernelExtension> room_memory_extension(
    std::filesystem::path room_memory, std::optional<std::filesystem::path> project) {
  return std::make_shared<RoomMemoryExtension>(
      RoomMemory(std::move(room_memory), std::move(project)));
}

}  // namespace brask
