// TurnQueue: prompts for busy sessions, which run as soon as these are free, also after a crash.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/files/file_lock.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "chat/live/conversation.h"
#include "chat/queues/turn_queue_records.h"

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
  ~TurnQueue();

  // What a process was starting when it died waits again, unless the session has got it.
  void recover();
  // Keeps the prompts from now on that wait for a process that is gone, or whose turns it had
  // started and not begun. Gives their sessions, which have to be drained, and those where prompts
  // wait for a turn in another process. To be called often.
  std::set<std::string> take_over();

  // Starts the prompt at once, has it steer the running turn, or lets it wait. Gives what became
  // of it. Throws Failure when it can't be started; then it doesn't wait either.
  BraskTurnQueuePrompt enqueue(BraskTurnQueuePrompt prompt);
  // For a prompt that is out of date as soon as somebody says so. It waits in any case. `claim` is
  // asked at the last moment, while nobody else can change the queue: when it says no, there is no
  // such prompt, and this gives nothing.
  std::optional<BraskTurnQueuePrompt> enqueue_if(BraskTurnQueuePrompt prompt,
                                                 const std::function<bool()>& claim);

  std::vector<BraskTurnQueuePrompt> list(std::string_view session_id) const;
  // Waits for one that is being started.
  bool has_waiting(const std::string& session_id);

  // These change only prompts that wait. False when it doesn't.
  bool cancel(std::string_view id);
  // Nothing to tell of that job any more.
  struct Retracted {
    std::vector<std::string> cancelled;
    std::size_t prompts = 0;
  };
  Retracted cancel_job(std::string_view session_id, std::string_view job);
  // Brings the prompt forward: into the running turn, or in its place with `interrupt`. Nothing
  // when it doesn't wait.
  std::optional<BraskTurnQueuePrompt> set_mode(std::string_view id, const std::string& mode,
                                               bool interrupt);

  // The connections of machines that prompts wait for, with the sessions of these.
  std::set<std::pair<std::string, std::string>> out_of_reach() const;

  // Starts what waits for the session, as long as that is free and its machine answers.
  void drain(const std::string& session_id);
  // The session is about to be deleted, and all that waits for it. Starts none of that any more.
  void forget(const std::string& session_id);

 private:
  template <class Change>
  auto save(Change change);
  template <class Change>
  auto change(const std::string& session_id, Change change, std::string_view also_shown = "");
  void settle_left(const std::function<bool(const BraskTurnQueuePrompt&)>& is_left);
  std::string outcome_of(const BraskTurnQueuePrompt& prompt);
  const std::string& keeper();
  std::set<std::string> living_keepers() const;
  std::set<std::string> gone_keepers() const;
  bool waits(std::string_view session_id) const;
  BraskTurnQueuePrompt start_waiting(BraskTurnQueuePrompt prompt, const std::string& id);
  FileLock mark_start() const;
  void let_go(BraskTurnQueueFile& queue, const std::string& session_id) const;
  void dispatch(BraskTurnQueuePrompt& prompt);
  std::optional<BraskTurnQueuePrompt> take_next(const std::string& session_id);
  BraskTurnQueuePrompt as_it_is(const BraskTurnQueuePrompt& prompt) const;
  std::optional<BraskTurnQueuePrompt> find_waiting(std::string_view id) const;
  BraskTurnQueuePrompt settle(BraskTurnQueuePrompt prompt, std::string_view status,
                              std::optional<std::string> reason = {});

  KeyedMutex<std::string> starting_;  // held while a prompt of the session is being started
  struct Outcome {
    std::string status;
    std::optional<std::string> reason;
    std::optional<std::string> kept_by;
  };
  // What became of prompts, by their ids, until it is saved.
  Guarded<std::map<std::string, Outcome>> outcomes_;
  FairMutex order_;  // of the events, which is that of the changes
  SavedDocument<BraskTurnQueueFile> file_;
  const std::filesystem::path starts_;  // locked by whoever is starting a prompt
  // Has a file for each process that keeps prompts, locked as long as the process lives.
  const std::filesystem::path keepers_;
  const std::string keeper_ = new_hex_id();
  Guarded<std::optional<FileLock>> alive_;
  Guarded<std::set<std::string>> gone_;  // when take_over() last looked
  // Sessions with a turn in another process, which goes on with what waits for its end. Unless it
  // dies.
  Guarded<std::set<std::string>> busy_;
  const FindConversation find_;
  const EventBus events_;
};

}  // namespace brask
