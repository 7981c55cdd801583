// Errands: whatever speaks to agents by itself goes this way: workers, missions, schedules, jobs
// from elsewhere. One place knows when such work is over, and how it ended.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/watched.h"
#include "base/containers/bounded_lru_map.h"
#include "chat/queues/turn_queue.h"

namespace brask {

// The background jobs that belong to errands, from whoever runs them.
struct ErrandJobs {
  // The ids of an errand's jobs that will wake their session, or are just about to.
  std::function<std::vector<std::string>(const std::string& errand)> expected = [](const auto&) {
    return std::vector<std::string>();
  };
  // Ends all jobs of an errand. Nobody is woken, nor later when nobody wants it any more.
  std::function<void(const std::string& errand, bool is_unwanted)> stop = [](const auto&, bool) {};
  // Has no job wake that session any more.
  std::function<void(const std::string& session)> let_go = [](const auto&) {};
};

// What whoever waits for an errand hears of it meanwhile, in the same task.
struct ErrandListener {
  // What was said would survive a crash, or waits until the session has time for it.
  std::function<void()> accepted = [] {};
  // A turn has ended, and nothing goes on before one of these background jobs ends, or somebody
  // says something.
  std::function<void(const TurnResult& last, const std::vector<std::string>& jobs)> waits =
      [](const auto&, const auto&) {};
  std::function<void()> goes_on = [] {};
  // All is done. What is said now begins another turn of the errand, in that scope.
  struct More {
    std::string text;
    SessionScope scope;
  };
  std::function<std::optional<More>(const TurnResult& last)> more = [](const auto&) {
    return std::nullopt;
  };
};

// For any number of tasks.
class Errands {
 public:
  // The queue has to outlive it, and has no other follower.
  Errands(FindConversation find, TurnQueue& queue);

  // Before any errand begins.
  void connect(ErrandJobs jobs) { jobs_ = std::move(jobs); }
  // Says what an agent asks its user in a session, if anything.
  using FindQuestion = std::function<std::optional<std::string>(const std::string& session_id)>;
  void connect_questions(FindQuestion find) { find_question_ = std::move(find); }
  std::optional<std::string> question_in(const std::string& session_id) const {
    return find_question_(session_id);
  }
  // Says for a directory what tells later where its project has gone since.
  using FindMove = std::function<std::optional<ProjectMove>()>;
  using WatchProject = std::function<FindMove(const std::string& directory)>;
  void connect_projects(WatchProject watch) { watch_project_ = std::move(watch); }
  FindMove watch_project(const std::string& directory) const { return watch_project_(directory); }
  // The user has stopped the session, which does nothing by itself until he speaks.
  void leave_to_user(const std::string& session_id) const { jobs_.let_go(session_id); }
  // Fewer background jobs are expected than before.
  void look_again();

  // Begins with that turn, and returns when nothing is left of all that it has begun, with the
  // words and the outcome of the last turn. Nothing else that goes on in the session counts. One
  // that doesn't exist yet is made; for a busy one, or one on a machine that doesn't answer, the
  // turn waits in the queue. When the caller is
  // cancelled, so is all that belongs to the errand, and it has ended (or had ten seconds to do so)
  // when this throws Cancelled. Throws Failure when the turn can't begin.
  TurnResult run(const std::string& session_id, ConversationPrompt prompt,
                 const ErrandListener& listener = {});

  // Nobody wants the errand any more, who is about to cancel it: no later process goes on there.
  void give_up(const std::string& id) const;

  // Says something to whoever works on it: in the running turn, or else in one of its own. False
  // when the errand is over.
  bool tell(const std::string& id, UserInput input);

  std::optional<std::string> active_turn(const std::string& session_id) const {
    return find_(session_id)->active_turn();
  }
  // As Conversation::hold().
  std::shared_ptr<void> hold(const std::string& session_id) const {
    return find_(session_id)->hold();
  }
  // The errand to which the active turn of the session belongs, if any.
  std::optional<Errand> active_in(const std::string& session_id) const;
  // The work, as TurnTerms have it, to which all belongs that the session's agent begins now.
  std::vector<std::string> work_in(const std::optional<std::string>& session_id) const;
  // Whether another turn of the session has to end before that one begins.
  bool is_in_line(const std::string& turn_id, const std::string& session_id) const {
    return find_(session_id)->is_waiting(turn_id);
  }
  std::optional<Errand> errand_of(const std::string& turn_id) const;
  std::optional<Errand> find(const std::string& id) const;

  TurnQueue& queue() const { return queue_; }

 private:
  struct Turn {
    std::string id;
    std::shared_ptr<WatchedTurn> result;
  };
  struct State {
    std::vector<Turn> turns;   // that have begun, or are about to
    std::size_t arriving = 0;  // words that are on their way
    std::uint64_t version = 0;
    bool is_over = false;
    bool is_unwanted = false;
  };
  struct Live {
    Errand errand;
    std::string session_id;
    Watched<State> state = {};

    void change(const std::function<void(State&)>& change);
  };
  using LiveErrand = std::shared_ptr<Live>;

  LiveErrand find_live(const std::string& id) const;
  void note_turn(const std::string& turn_id, const Errand& errand);
  bool begin(Conversation& conversation, const Live& live, const ConversationPrompt& prompt);
  TurnResult follow(Live& live, const ErrandListener& listener);
  void stop(Live& live);
  static BraskTurnQueuePrompt queued(const std::string& session_id, const Errand& errand,
                                     UserInput input);
  void stop_turns(Live& live, Deadline enough) const;

  const FindConversation find_;
  TurnQueue& queue_;
  ErrandJobs jobs_;
  FindQuestion find_question_ = [](const auto&) { return std::nullopt; };
  WatchProject watch_project_ = [](const auto&) { return [] { return std::nullopt; }; };
  Guarded<std::map<std::string, LiveErrand>> live_;  // errands for whose end somebody waits
  // The latest turns of all errands, by their ids.
  using Turns = BoundedLruMap<std::string, Errand>;
  mutable Guarded<Turns> turns_{Turns(2000)};
};

}  // namespace brask
