// MemoryUpkeep: looks through conversations that have come to rest for facts that will matter
// later, and tidies memories up every few hours.
#pragma once

#include <functional>
#include <map>

#include "base/async/task.h"
#include "base/files/file_lock.h"
#include "base/rpc/event_bus.h"
#include "memory/digest/transcript.h"
#include "memory/memory_engine.h"
#include "models/catalog/model_catalog.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

class MemoryUpkeep {
 public:
  // Asks a model; it gets instructions and a conversation, and hears which model that was with, as
  // own_model_of() has it. Throws Failure.
  using Ask =
      std::function<std::string(const std::string& instructions, const std::string& transcript,
                                const std::optional<std::string>& model)>;
  // Who may hear what was said with that model.
  using FindHearers = std::function<Hearers(const std::optional<std::string>& model)>;
  // Whether the user lets anybody remember what is said in that session. So may its metadata say.
  using MayRemember = std::function<bool(const std::string& session_id)>;

  // Touches nothing yet. All have to outlive it.
  MemoryUpkeep(
      const StorageRoots& roots, MemoryEngine& engine, SessionStore& sessions, SessionTurns& turns,
      Ask ask, FindHearers hearers = [](const auto&) { return Hearers::as_chosen(); },
      MayRemember may_remember = [](const auto&) { return true; });

  // From then on it works beside everything else, until stop().
  void start(const EventBus& events);
  void stop() { work_ = {}; }

  // Whoever has gone back in that session, to a turn or by an undo of that, calls this with what he
  // has told the application: what was remembered in the turns goes or comes with them. Never
  // fails: the next round does it as well.
  void follow_turns_of(const std::string& session_id, std::string_view target,
                       const Json& done) const;

  // One look at everything. Another daemon that does the same is left to it.
  void run_once(const EventBus& events);

 private:
  // How far a conversation was read.
  struct Cursor {
    std::optional<std::uint64_t> last_digested_turn;
    std::optional<std::uint64_t> pending_through_turn;
    std::uint64_t last_digested_at = 0;
    std::optional<std::uint64_t> last_failed_at;
    std::uint64_t failures = 0;  // since the last success
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("lastDigestedTurnIndex", it.last_digested_turn, null_when_absent);
      f("pendingThroughTurnIndex", it.pending_through_turn);
      f("lastDigestedAtMs", it.last_digested_at);
      f("lastFailedAtMs", it.last_failed_at, null_when_absent);
      f("failures", it.failures, omit_if(it.failures == 0));
      f.others(it.others);
    }
  };
  struct State {
    std::map<std::string, Cursor> sessions;
    std::optional<std::uint64_t> last_consolidation_at;
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("sessions", it.sessions);
      f("lastConsolidationAtMs", it.last_consolidation_at, null_when_absent);
      f.others(it.others);
    }
  };
  struct Place;
  struct Candidate;

  std::vector<Place> places() const;
  // The turns of one conversation. Throws Failure when they can't be read.
  using Turns = std::function<const std::vector<DialogTurnData>&()>;

  // The last one that had begun by then. Nothing when there is none, or it can't be read.
  static std::optional<std::uint64_t> last_turn_of(const SessionMetadata& session,
                                                   const Turns& turns, std::uint64_t moment);
  static std::optional<std::uint64_t> last_read(const std::vector<DialogTurnData>& turns,
                                                const Cursor& cursor);
  // Whether nothing is left to read.
  static bool is_read(const SessionMetadata& session, const Cursor& cursor);
  // After the user has had everything forgotten.
  void skip_forgotten(const std::vector<Place>& places);
  // Goes on with what couldn't be changed when a chat was deleted.
  void forget_deleted() const;
  // Sets aside what was remembered in turns that the user has taken back, in one session or all.
  void follow_turns(const std::vector<Place>& places,
                    const std::optional<std::string>& only = {}) const;
  std::vector<Candidate> candidates(const std::vector<Place>& places, std::uint64_t now);
  // The number of new memories. Nothing when the conversation has gone on meanwhile, or something
  // was withdrawn since the upkeep began.
  std::optional<std::size_t> digest(const Candidate& candidate, const DigestBatch& batch,
                                    std::uint64_t began, const FileLock& lease);
  std::size_t digest_all(const std::vector<Place>& places, std::uint64_t now,
                         const FileLock& lease);
  std::size_t consolidate_all(const std::vector<Place>& places, std::uint64_t now);
  std::size_t clean_up();

  MemoryEngine& engine_;
  SessionStore& sessions_;
  SessionTurns& turns_;
  const Ask ask_;
  const FindHearers hearers_;
  const MayRemember may_remember_;
  const std::filesystem::path memories_;
  const std::filesystem::path lease_;  // whoever has it locked does the upkeep
  SavedDocument<State> state_;
  // Conversations in which there was nothing left to read, and when they had been active last.
  std::map<std::string, std::uint64_t> read_out_;
  Deadline next_cleaning_ = Clock::now();
  Task<> work_;
};

// Asks the fastest model that the user has chosen. Nothing is remembered of conversations that stay
// on this machine, unless all do.
MemoryUpkeep::Ask digest_model(const DaemonModelCatalog& models);

}  // namespace brask
