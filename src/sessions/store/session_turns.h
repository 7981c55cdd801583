// SessionTurns: the turns of every chat, whoever runs them. A turn is its id, and has one place
// from its beginning until the user takes it back.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "sessions/records/dialog_turn.h"
#include "sessions/store/session_scope.h"
#include "sessions/store/session_view.h"

namespace brask {

class SessionStore;
class SessionTree;
class TurnKeeper;
class TurnPlaces;
struct SessionCatalog;
struct TurnReceipt;

// Scopes are those of the SessionStore. Changes are on disk when the call returns, and the
// session's metadata are up to date with them. Every call may throw Failure.
class SessionTurns {
 public:
  // Of the sessions of that store, which has to outlive it.
  explicit SessionTurns(SessionStore& sessions);
  ~SessionTurns();

  // All turns, or the last ones, without what is too much to show of the results of tools.
  // Turns that a dead process left unfinished are settled first.
  std::vector<DialogTurnData> load(const std::string& session_id, const SessionScope& scope,
                                   std::optional<std::uint64_t> limit = {});
  // All turns with everything that is stored of them.
  std::vector<DialogTurnData> load_whole(const std::string& session_id, const SessionScope& scope);
  // The same for some of the turns, with what it takes to ask for others. Nothing when
  // there is no such session.
  std::optional<SessionViewWindow> load_window(const std::string& session_id,
                                               const SessionScope& scope,
                                               const TurnSelection& selection);

  // For lists, which go by what sessions say of themselves: those that a dead process has left at
  // work say so no more. Whether there were any. A damaged session keeps none from being shown.
  bool end_left_turns(const SessionCatalog& listed);

  // Stores a turn as the application has shown it. Makes the session if there is none, but brings
  // back none that was deleted since the turn began. A turn that has ended stays so, however late
  // an older state of it comes.
  void save(DialogTurnData turn, SessionScope scope, const EventBus& events);

  // Our own engine begins a turn, and has ended one. It is stored as the user sees it, with what
  // the engine tells, until the application saves what it has shown. `history` is the engine's:
  // what nobody has stored of it comes first. Gives the place of the turn, which stays its own
  // until somebody takes the turn back. Both wait for a moment when somebody else has the session
  // open for writing.
  std::uint64_t begin(DialogTurnData shown, const SessionTree& history, SessionScope scope,
                      const EventBus& events);
  void end(const TurnReceipt& receipt, const SessionTree& history, const SessionScope& scope,
           const EventBus& events);

  // For who is about to begin `next_turn` there, or to go back. An earlier version has let the user
  // go back step by step: turns that he had taken back were only hidden, until he went on. They lie
  // beside the others from now on, in a directory of their own.
  void settle_revert(const std::string& session_id, const SessionScope& scope,
                     std::string_view next_turn = {});

  // Whether the user has taken that turn back, maybe in another window.
  bool was_taken_back(const std::string& session_id, const SessionScope& scope,
                      const std::string& turn_id);

  // For agents of other programs, whose turns nobody stores but those who run them.
  struct Place {
    std::uint64_t index = 0;               // where the turn of that id stands, or is to stand
    std::optional<DialogTurnData> stored;  // only what the outline of a turn has
  };
  // First stores what nobody has stored, and settles what a dead process has left unfinished.
  Place place_of(const std::string& session_id, const SessionScope& scope,
                 const std::string& turn_id);
  // As save(), but for a session that exists, and not over what the user is taking back. Waits
  // for a moment when somebody else has the session open for writing.
  void save_external(DialogTurnData turn, const SessionScope& scope);

  // Says whether this process is at work on a turn: one function for each kind of agents that runs
  // any. To be given before anyone else asks for turns.
  using IsAlive = std::function<bool(const std::string& session_id, const std::string& turn_id)>;
  void add_liveness(IsAlive is_alive);

 private:
  SessionStore& sessions_;
  const std::unique_ptr<TurnPlaces> places_;
  const std::unique_ptr<TurnKeeper> keeper_;
};

}  // namespace brask
