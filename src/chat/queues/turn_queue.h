// TurnQueue: prompts for busy sessions, which run as soon as these are free, also after a crash.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/files/file_lock.h"
#include "base/files/living_processes.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "chat/live/conversation.h"
#include "chat/queues/turn_queue_records.h"
#include "settings/project_move.h"

namespace brask {

// For any thread. Several processes may share the file: a prompt is started by one of them, and
// once, even if that dies meanwhile.
class TurnQueue {
 public:
  // Touches nothing yet.
  TurnQueue(const std::filesystem::path& file, FindConversation find, EventBus events)
      : file_(file, {kOwnerOnly}),
        starts_(file.native() + ".starts"),
        keepers_(file.native() + ".keepers"),
        find_(std::move(find)),
        events_(std::move(events)) {}

  // What a process was starting when it died waits again, unless the session has got it.
  void recover();
  // Keeps the prompts from now on that wait for a process that is gone, or whose turns it had
  // started and not begun. Gives their sessions, which have to be drained, and those where prompts
  // wait for a turn in another process, or for room on the disk. To be called often.
  std::set<std::string> take_over();

  // Starts the prompt at once, has it steer the running turn, or lets it wait. Gives what became
  // of it. Throws Failure when it can't be started; then it doesn't wait either. A message that the
  // user may sort changes nothing when it's known.
  BraskTurnQueuePrompt enqueue(BraskTurnQueuePrompt prompt);
  // Lets the prompt wait: drain() starts it.
  void add(BraskTurnQueuePrompt prompt) {
    add_if(std::move(prompt), [] { return true; });
  }
  // The same for a prompt that is out of date as soon as somebody says so. `claim` is asked at the
  // last moment, while nobody else can change the queue: when it says no, there is no such prompt,
  // and this is false.
  bool add_if(BraskTurnQueuePrompt prompt, const std::function<bool()>& claim);

  // To be called before the user says anything to a session beside the queue: what it had accepted
  // in a process that is gone goes on first, and what earlier versions have left there may go on.
  void go_on_with_left(const std::string& session_id);

  // Brings prompts up to date that wait in a project whose folder was renamed.
  void follow(const ProjectMove& move) { move.follow_in(file_.path()); }

  // The name of this process, for what others are to take over when it is gone; and whether one is.
  const std::string& keeper() { return keepers_.mine(); }
  bool is_gone(const std::string& keeper) const { return !keepers_.all().contains(keeper); }

  // The session has accepted a turn, or words, under that id. If it is busy, a note of that stays
  // in the queue as long as it is, so that somebody begins the turn should this process die.
  void note_accepted(const std::string& session_id, const std::string& id,
                     const SessionScope& scope = {}, const TurnTerms& terms = {});

  // Whoever follows errands hears of each turn of theirs before it begins, and where it will leave
  // its result; and when it didn't begin and waits again, without one. Before any turn begins.
  using FollowTurn = std::function<void(const Errand& errand, const std::string& turn_id,
                                        std::shared_ptr<WatchedTurn> result)>;
  void follow_errands(FollowTurn follow) { follow_ = std::move(follow); }
  // What is known of an errand by one of its prompts.
  std::optional<Errand> find_errand(std::string_view id) const;
  // Whether a prompt of it waits, or is being started.
  bool has_prompts_of(std::string_view errand) const;
  void cancel_prompts_of(std::string_view errand);

  std::vector<BraskTurnQueuePrompt> list(std::string_view session_id) const;
  // Only what the user has said and still waits, his sorted messages included.
  std::vector<BraskTurnQueuePrompt> waiting(std::string_view session_id) const;
  // Whether the queue knows a prompt of that id, whatever has become of it.
  bool has(std::string_view id) const { return file_.get()->find(id); }
  // Whether a prompt waits in the session. While one is being started, it isn't known yet whether
  // that has to wait: then this takes as long.
  bool has_waiting(const std::string& session_id);

  // Whether somebody is still to begin the turn of that id.
  bool will_start(std::string_view id) const;
  // Whether that turn still waits here. A window may have stored it by now.
  bool holds(std::string_view id) const;

  // Puts one before another, or at the end, if the user has seen that revision of the queue.
  void reorder(const std::string& session_id, const std::string& turn_id,
               const std::optional<std::string>& before, std::optional<std::uint64_t> revision);
  // Those of a session, as the application reads them, with what became of one of them.
  Json sorted(const std::string& session_id, std::string_view receipt = "") const;
  // How many sessions have any that wait.
  std::size_t count_sorted() const;

  // These change only prompts that wait. False when it doesn't.
  bool cancel(std::string_view id);
  // There is nothing to tell of that background job any more.
  struct Retracted {
    std::vector<std::string> cancelled;
    std::size_t prompts = 0;
  };
  Retracted cancel_job(std::string_view session_id, std::string_view job);
  // Brings the prompt forward: into the running turn, or in its place with `interrupt`. Nothing
  // when it doesn't wait. Another turn than the `expected` one isn't stopped.
  std::optional<BraskTurnQueuePrompt> set_mode(std::string_view id, const std::string& mode,
                                               bool interrupt,
                                               const std::optional<std::string>& expected = {});

  // The connections of machines that prompts wait for, with the sessions of these.
  std::set<std::pair<std::string, std::string>> out_of_reach() const;

  // Starts what waits for the session, as long as that is free and its machine answers.
  void drain(const std::string& session_id);
  // Starts nothing in the session as long as the result exists.
  std::shared_ptr<void> hold(const std::string& session_id);
  // The session is gone, and with it all that has waited there.
  void forget(const std::string& session_id);

 private:
  template <class Change>
  auto save(Change change);
  template <class Change>
  auto change(const std::string& session_id, Change change, std::string_view about = "");
  void start(Conversation& conversation, const BraskTurnQueuePrompt& prompt);
  void settle_left(const std::function<bool(const BraskTurnQueuePrompt&)>& is_left);
  std::string outcome_of(const BraskTurnQueuePrompt& prompt);
  std::set<std::string> gone_keepers() const;
  bool waits(std::string_view session_id) const;
  BraskTurnQueuePrompt start_waiting(BraskTurnQueuePrompt prompt, const std::string& id);
  FileLock mark_start() const;
  void drop_notes(const std::string& session_id);
  void let_go(BraskTurnQueueFile& queue, const std::string& session_id) const;
  void dispatch(BraskTurnQueuePrompt& prompt);
  std::optional<BraskTurnQueuePrompt> take_next(const std::string& session_id, bool is_free);
  BraskTurnQueuePrompt as_it_is(const BraskTurnQueuePrompt& prompt) const;
  std::optional<BraskTurnQueuePrompt> find_waiting(std::string_view id) const;
  BraskTurnQueuePrompt settle(BraskTurnQueuePrompt prompt, std::string_view status,
                              std::optional<std::string> reason = {});

  KeyedMutex<std::string> starting_;  // held while a prompt of the session is being started
  struct Outcome {
    std::string status;
    std::optional<std::string> reason;
    std::optional<std::string> kept_by;
    std::optional<DialogQueueItem> item;
  };
  // What became of prompts, by their ids, until it is saved.
  Guarded<std::map<std::string, Outcome>> outcomes_;
  FairMutex order_;  // of the events, which is that of the changes
  SavedDocument<BraskTurnQueueFile> file_;
  const std::filesystem::path starts_;  // locked by whoever is starting a prompt
  LivingProcesses keepers_;
  const std::string epoch_ = "epoch-" + new_hex_id();  // of the queue, unless it has one already
  Guarded<std::set<std::string>> gone_;                // when take_over() last looked
  // Sessions with a turn in another process, which goes on with what waits for its end, unless it
  // dies; and those where drain() has failed.
  Guarded<std::set<std::string>> look_again_;
  const FindConversation find_;
  const EventBus events_;
  FollowTurn follow_ = [](const Errand&, const std::string&, const auto&) {};
};

}  // namespace brask
