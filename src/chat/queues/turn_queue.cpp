/*
 * Keeps prompts in a file that several processes share, and starts them when their session is
 * free. enqueue() starts a prompt, steers it into the running turn or lets it wait; drain() takes
 * the next one, marks it "dispatching", starts it and has settle() record the outcome. Within the
 * process starting_ lets one task at a time start something in a session. Between processes
 * starts_ is locked shared by those who start and alone by those who judge what others left.
 * kept_by names the responsible process; take_over() finds prompts whose keeper is gone.
 */
#include "chat/queues/turn_queue.h"

#include <algorithm>
#include <chrono>

#include "base/async/wait.h"
#include "base/json/texts_in.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/time/rfc3339.h"
#include "chat/live/delivery_target.h"
#include "sessions/place/work_place.h"

namespace brask {

namespace {

// For each session, and asked just for prompts with an item: with 64 items there, enqueue()
// refuses the next.
constexpr std::size_t kMostSorted = 64;

// Leaves out when it was written, which start() adds for prompts that have waited.
UserInput input_of(const BraskTurnQueuePrompt& prompt) {
  return {.text = prompt.content, .id = prompt.id, .image_contexts = prompt.image_contexts};
}

// To which the prompt belongs: what its set_errand() was given.
Errand errand_of(const BraskTurnQueuePrompt& prompt) {
  // The errand is read unchecked, so the prompt must have one.
  return {*prompt.errand, prompt.terms.value_or(TurnTerms()), prompt.scope(), prompt.is_awaited};
}

// Whether anything waits in the session, or is being started in whatever process.
bool has_active(const BraskTurnQueueFile& queue, std::string_view session_id) {
  return std::ranges::any_of(queue.prompts, [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.is_active();
  });
}

}  // namespace

// Saves nothing about the prompt: enqueue(), set_mode() and drain() do that, according to what is
// thrown here. ConversationBusy means that it may wait and be tried again.
void TurnQueue::start(Conversation& conversation, const BraskTurnQueuePrompt& prompt) {
  if (prompt.requires_remote_workspace && !leads_elsewhere(prompt.scope())) refuse_remote();
  if (conversation.is_busy_elsewhere()) {
    throw ConversationBusy("This chat is at work in another window");
  }
  // An origin replaces the metadata altogether: the turn then gets the origin and nothing else of
  // them.
  ConversationPrompt turn{.turn_id = prompt.id,
                          .input = input_of(prompt),
                          .shown_text = prompt.display_text(),
                          .scope = prompt.scope(),
                          .terms = prompt.terms.value_or(TurnTerms()),
                          .metadata = prompt.origin
                                          ? std::optional(Json({{"origin", *prompt.origin}}))
                                          : prompt.metadata};
  turn.terms.takes_stored_model = true;
  const auto written = from_rfc3339(prompt.created_at);
  // dispatch() has set that status, so this holds for what came out of the queue and not for what
  // enqueue() starts straight away.
  const bool has_waited = prompt.status == "dispatching" && !prompt.errand && !prompt.origin;
  if (written && has_waited) {
    // Whole milliseconds, rounded down: one and a half seconds after the start of 1970 gives 1500.
    // A time that can't be read leaves written_at as it was.
    const auto since_1970 = floor<std::chrono::milliseconds>(*written).time_since_epoch();
    turn.input.written_at = static_cast<std::uint64_t>(since_1970.count());
  }
  if (!prompt.errand) return conversation.start(std::move(turn));

  turn.terms.is_passing = true;
  const auto result = turn.result = std::make_shared<WatchedTurn>();
  const Errand errand = errand_of(prompt);
  // Told before the start, with the same object that the turn gets, so that no result is missed
  // however soon it comes.
  follow_(errand, prompt.id, result);
  // Without a result to watch, the prompt counts as waiting again.
  const auto wait_again = [&] { follow_(errand, prompt.id, nullptr); };
  try {
    conversation.start(std::move(turn));
  } catch (const MachineUnreachable&) {
    wait_again();
    throw;
  } catch (const ConversationBusy&) {
    wait_again();
    throw;
  } catch (const std::exception& failure) {
    // Becomes the result of the turn. Otherwise whoever follows the errand would wait for a turn
    // that never began.
    result->set(TurnResult{TurnResult::End::failed, failure.what()});
    throw;
  } catch (...) {  // the daemon is ending
    wait_again();
    throw;
  }
}

// Every change also saves the outcomes that couldn't be saved before: a prompt that stayed
// "dispatching" would keep back all behind it.
template <class Change>
auto TurnQueue::save(Change change) {
  std::map<std::string, Outcome> outcomes;
  try {
    return file_.change([&](BraskTurnQueueFile& queue) {
      // Swapped out within the change, so that an outcome noted from now on stays in outcomes_ for
      // the next save.
      outcomes_.lock()->swap(outcomes);
      for (const auto& [id, outcome] : outcomes) {
        // Another process that has just started may have given it up for lost. What the user has
        // cancelled meanwhile stays so.
        BraskTurnQueuePrompt* found = queue.find(id);
        if (!found || found->status == "cancelled") continue;
        found->settle(outcome.status);
        found->reason = outcome.reason;
        found->kept_by = outcome.kept_by;
        found->item = outcome.item;
        if (found->item) queue.note_change(found->session_id);
      }
      return change(queue);
    });
  } catch (...) {
    // Also reached when the change itself throws, as in add_if(). merge() puts back just those ids
    // that outcomes_ doesn't have by now.
    outcomes_.lock()->merge(outcomes);  // newer ones hold
    throw;
  }
}

// Saves the change and tells the application of it, with what became of the prompt that it is
// about.
template <class Change>
auto TurnQueue::change(const std::string& session_id, Change change, std::string_view about) {
  // Held until the event is out, so that the application hears of changes in the order in which
  // they were saved.
  const auto in_order = order_.lock();
  std::vector<BraskTurnQueuePrompt> shown;
  bool is_sorted = false;
  auto result = save([&](BraskTurnQueueFile& queue) {
    auto result = change(queue);
    if (const auto* prompt = queue.find(about)) {
      // Copied before prune_terminal(), which may remove a prompt that has just been settled.
      shown.push_back(prompt->public_view());
      is_sorted = prompt->item.has_value();
    }
    if (is_sorted) queue.note_change(session_id);
    if (queue.epoch.empty()) queue.epoch = epoch_;
    queue.prune_terminal();
    auto all = queue.shown(session_id);
    // The prompt that the change is about comes last, behind all that the session shows.
    shown.insert(shown.begin(), all.begin(), all.end());
    return result;
  });
  // A change about a prompt with an item is told as the whole sorted queue with a receipt, any
  // other as a plain list.
  if (is_sorted) {
    events_.emit("agentic://dialog-queue-updated", sorted(session_id, about));
  } else {
    events_.emit("brask://turn-queue-updated", to_json(shown));
  }
  return result;
}

// Items, revision and receipt come from one reading of the file, so they fit together; the active
// turn is asked of the conversation. The receipt is empty if its prompt is unknown, has no item or
// belongs to another session.
Json TurnQueue::sorted(const std::string& session_id, std::string_view receipt) const {
  const auto queue = file_.get();
  const auto items = queue->items(session_id);
  const BraskTurnQueuePrompt* prompt = queue->find(receipt);
  const bool has_receipt = prompt && prompt->item && prompt->session_id == session_id;
  return {{"sessionId", session_id},
          {"queueEpoch", queue->epoch.empty() ? epoch_ : queue->epoch},
          {"revision", queue->revision(session_id)},
          {"activeTurnId", find_(session_id)->active_turn()},
          {"items", to_json(items)},
          {"supportsReorder", true},
          {"capacity", kMostSorted},
          {"used", items.size()},
          {"receipt", has_receipt ? to_json(prompt->shown_item()) : Json()}};
}

std::size_t TurnQueue::count_sorted() const {
  // Counts sessions, not prompts: three items in one chat and one in another give 2. The set
  // refers to texts in `queue`, which has to live as long.
  std::set<std::string_view> sessions;
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    if (it.item && it.is_active()) sessions.insert(it.session_id);
  }
  return sessions.size();
}

// A prompt stays "dispatching" if its process ended between dispatch() and settle(). Who still
// lives holds mark_start() during that time, so the lock can't be had then, and a later call tries
// again.
void TurnQueue::recover() {
  const auto is_starting = [](const auto& it) { return it.status == "dispatching"; };
  if (std::ranges::none_of(file_.get()->prompts, is_starting)) return;
  // As long as anybody starts prompts, it isn't clear whose these are.
  if (const auto alone = FileLock::try_acquire(starts_)) settle_left(is_starting);
}

// Finds out how far the processes had got with those prompts that were to start them. Only for who
// has locked the starts.
void TurnQueue::settle_left(const std::function<bool(const BraskTurnQueuePrompt&)>& is_left) {
  std::map<std::string, std::string> outcomes;
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    // Asked before the save() below and not within it, as outcome_of() may save something itself.
    if (is_left(it)) outcomes[it.id] = outcome_of(it);
  }
  save([&](BraskTurnQueueFile& now) {
    for (BraskTurnQueuePrompt& it : now.prompts) {
      const auto outcome = outcomes.find(it.id);
      // Looks again at the prompt as it is now. In recover(), one that has meanwhile become
      // "pending" or "cancelled" isn't touched any more.
      if (outcome != outcomes.end() && is_left(it)) it.settle(outcome->second);
    }
    now.prune_terminal();
    return 0;
  });
}

// Asks the session how far it got. If it gives the input back or hasn't taken it, the prompt is
// "pending" and runs again; if it has taken it, "dispatched" keeps it from running twice.
std::string TurnQueue::outcome_of(const BraskTurnQueuePrompt& prompt) {
  // It is in the queue again before the session forgets it: no crash loses it.
  const auto keep = [&](UserInput input) {
    return save([&](BraskTurnQueueFile& queue) {
      BraskTurnQueuePrompt* found = queue.find(prompt.id);
      // False says that nothing was kept, so the input isn't the queue's.
      if (!found || found->status == "cancelled") return false;
      found->status = "pending";
      // By this mode take_next() lets it go even while the session works on something else.
      found->mode = BraskTurnQueuePrompt::kAccepted;
      found->content = std::move(input.text);
      found->image_contexts = std::move(input.images);
      return true;
    });
  };
  try {
    const auto conversation = find_(prompt.session_id);
    if (conversation->take_back(prompt.id, keep)) return "pending";
    if (prompt.status == "dispatched") return prompt.status;
    return conversation->has_taken(prompt.id) ? "dispatched" : "pending";
  } catch (const Failure&) {  // nor can the session go on
    // One that was being started can't be judged without its session and ends as "failed"; the
    // others stay as they are.
    return prompt.status == "dispatching" ? "failed" : prompt.status;
  }
}

// Of those that prompts name. They never come back.
std::set<std::string> TurnQueue::gone_keepers() const {
  std::set<std::string> keepers;
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    if (it.kept_by && it.kept_by != keepers_.name()) keepers.insert(*it.kept_by);
  }
  if (keepers.empty()) return keepers;
  // The living are listed after the file was read. The other way round, a process that starts in
  // between and keeps a prompt would count as gone.
  for (const std::string& living : keepers_.all()) keepers.erase(living);
  return keepers;
}

// Gives the sessions in which something may now be started: those that drain() wanted looked at
// again and those whose prompts have just changed hands.
std::set<std::string> TurnQueue::take_over() {
  // Comes first, because the steps below leave out what is "dispatching".
  recover();
  std::set<std::string> sessions = *look_again_.lock();
  const auto gone = gone_keepers();
  const auto is_left = [&](const BraskTurnQueuePrompt& it) {
    return it.status != "dispatching" && it.kept_by && gone.contains(*it.kept_by);
  };
  const auto alone = gone.empty() ? std::nullopt : FileLock::try_acquire(starts_);
  // Somebody is starting prompts just now. What is left stays as it is until the next call.
  if (!alone) return sessions;
  settle_left(is_left);
  // Whoever is just dying may still hold what a session has accepted. So what he had started is
  // looked at twice.
  const auto gone_before = std::exchange(*gone_.lock(), gone);
  save([&](BraskTurnQueueFile& queue) {
    for (BraskTurnQueuePrompt& it : queue.prompts) {
      if (!is_left(it)) continue;
      // An awaited prompt isn't handed on: it ends with the process that kept it.
      if (it.is_awaited && it.status == "pending") {
        it.settle("cancelled");
      } else if (it.status == "pending") {
        it.kept_by = keeper();
        sessions.insert(it.session_id);
      } else if (gone_before.contains(*it.kept_by)) {
        it.kept_by.reset();
      }
    }
    // A note is of use as long as its keeper may have to be replaced, so it goes with the keeper.
    std::erase_if(queue.prompts, [](const auto& it) { return it.is_note() && !it.kept_by; });
    return 0;
  });
  return sessions;
}

// Called before a prompt from the user is queued, so that what was left from earlier starts ahead
// of it.
void TurnQueue::go_on_with_left(const std::string& session_id) {
  const auto is_old = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.status == "pending" && !it.kept_by;
  };
  if (std::ranges::any_of(file_.get()->prompts, is_old)) {
    save([&](BraskTurnQueueFile& queue) {
      for (BraskTurnQueuePrompt& it : queue.prompts) {
        // Without a keeper waits() passes over them, and drain() would start none of them.
        if (is_old(it)) it.kept_by = keeper();
      }
      return 0;
    });
  }
  const auto is_left = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.mode == BraskTurnQueuePrompt::kAccepted &&
           (it.is_active() || it.kept_by != keepers_.name());
  };
  if (std::ranges::none_of(file_.get()->prompts, is_left)) return;
  if (!gone_keepers().empty()) {
    auto sessions = take_over();
    // The runner gets them with its next take_over().
    look_again_.lock()->merge(sessions);  // nobody waits for other chats
  }
  // The lock is given up at once. Getting it just means that whoever had locked the starts for
  // himself is done.
  mark_start();  // somebody else may be taking them over
  drain(session_id);
  // Or is beginning with them: what is said now would come in between.
  const auto is_being_started = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.mode == BraskTurnQueuePrompt::kAccepted &&
           it.is_active() && !it.reason;
  };
  constexpr std::chrono::seconds kLongestStart(3);  // there may be no room on the disk
  // Looks every 10 milliseconds, so about 300 times at most, and then lets the new prompt go ahead
  // all the same. One with a reason has been tried and put back, so it isn't waited for.
  for (const Deadline end = after(kLongestStart);
       std::ranges::any_of(file_.get()->prompts, is_being_started) && Clock::now() < end;) {
    sleep_for(std::chrono::milliseconds(10));
  }
}

// Starts the prompt if the session is free and nothing waits there, steers it if a turn runs and
// the mode is "steer", and lets it wait otherwise. It is stored in each case, with its outcome. If
// the start fails for another reason than a busy session, the failure goes to the caller and
// nothing is stored.
BraskTurnQueuePrompt TurnQueue::enqueue(BraskTurnQueuePrompt prompt) {
  const std::string session = prompt.session_id;
  if (!prompt.is_delivery()) go_on_with_left(session);  // those aren't from the user
  const auto conversation = find_(session);
  std::string id = prompt.id;
  {
    // Covers the decision as well as the storing, so that no other task starts something in this
    // session in between.
    const auto alone = starting_.lock(session);
    const auto queue = file_.get();
    // The same item sent again: it is given back and nothing changes.
    if (prompt.item && queue->find(id)) return prompt;
    if (prompt.item && queue->items(session).size() >= kMostSorted) {
      throw Failure("Dialog queue is at capacity");
    }
    const bool running = conversation->active_turn().has_value();
    bool starts = false;
    if (prompt.is_delivery()) {
      // It goes by way of the queue, which notes what becomes of it.
    } else if (running && prompt.mode == "steer") {
      // If the turn doesn't take it, the prompt stays active and is stored as one that waits.
      if (conversation->steer(input_of(prompt), prompt.scope())) prompt.settle("dispatched");
    } else if (!running && !has_active(*queue, session)) {
      try {
        start(*conversation, prompt);
        prompt.settle("dispatched");
        starts = true;
      } catch (const ConversationBusy&) {  // so it waits
      }
    }
    try {
      id = change(
          session,
          [&](BraskTurnQueueFile& now) {
            // The session was free when this turn started, so the turns before it are over.
            if (starts) let_go(now, session);
            prompt.kept_by = keeper();
            // Gives the id under which the prompt is in the queue, which start_waiting() needs.
            return now.insert(prompt);
          },
          prompt.item ? prompt.id : "");
    } catch (const std::exception& failure) {
      // Who heard of that would send it again.
      if (prompt.is_active()) throw;
      log_warning("chat",
                  "A prompt that runs is missing in the queue: " + std::string(failure.what()));
    }
  }
  // The turn may have ended before the prompt was stored.
  if (!prompt.is_active() || conversation->active_turn()) return prompt.public_view();
  // The lock on the session is free again by now, as drain() takes it too.
  return start_waiting(std::move(prompt), id);
}

void TurnQueue::reorder(const std::string& session_id, const std::string& turn_id,
                        const std::optional<std::string>& before,
                        std::optional<std::uint64_t> revision) {
  change(
      session_id,
      [&](BraskTurnQueueFile& queue) {
        // Compared within the change, so nothing can come between the check and the move. Of two
        // requests that expect the same revision the second fails, since the first has changed it.
        const std::uint64_t current = queue.revision(session_id);
        if (revision && *revision != current) {
          throw Failure("Dialog queue revision conflict: expected " + std::to_string(*revision) +
                        ", current " + std::to_string(current));
        }
        // Finds just items of this session that are still active, so nothing can be moved around a
        // prompt of another chat.
        const auto find = [&](const std::string& id) {
          return std::ranges::find_if(queue.prompts, [&](const BraskTurnQueuePrompt& it) {
            return it.id == id && it.session_id == session_id && it.item && it.is_active();
          });
        };
        const auto found = find(turn_id);
        if (found == queue.prompts.end()) {
          throw Failure("Queued turn not found: '" + turn_id + "'");
        }
        BraskTurnQueuePrompt moved = std::move(*found);
        queue.prompts.erase(found);
        // Looked up after the removal, which may have shifted positions. From A, B, C, moving C
        // before A gives C, A, B. If `before` is absent or can't be found, the prompt goes to the
        // end.
        queue.prompts.insert(before ? find(*before) : queue.prompts.end(), std::move(moved));
        return 0;
      },
      turn_id);
}

// The claim is asked within the change, so that claiming and storing go together. A refusal is
// thrown to leave the queue as it was, and ends as false here.
bool TurnQueue::add_if(BraskTurnQueuePrompt prompt, const std::function<bool()>& claim) {
  struct Refused {};
  try {
    change(prompt.session_id, [&](BraskTurnQueueFile& queue) {
      if (!claim()) throw Refused();
      prompt.kept_by = keeper();
      return queue.insert(prompt);
    });
    return true;
  } catch (const Refused&) {
    return false;
  }
}

void TurnQueue::note_accepted(const std::string& session_id, const std::string& id,
                              const SessionScope& scope, const TurnTerms& terms) {
  // The session has it all the same.
  attempt<Failure>("chat", "What was said is noted nowhere else", [&] {
    save([&](BraskTurnQueueFile& queue) {
      // Goes in as already "dispatched", for the session has it. If this process dies, another
      // finds the note and outcome_of() can bring the input back into the queue.
      queue.prompts.push_back({.id = id,
                               .session_id = session_id,
                               .mode = std::string(BraskTurnQueuePrompt::kAccepted),
                               .created_at = rfc3339_now(),
                               .status = "dispatched",
                               .workspace_id = scope.workspace_id,
                               .workspace_path = scope.workspace_path,
                               .remote_connection_id = scope.remote_connection_id,
                               .remote_ssh_host = scope.remote_ssh_host,
                               .kept_by = keeper(),
                               .terms = terms});
      return 0;
    });
  });
  drop_notes(session_id);  // the turn may have ended already
}

// Those of a session that has nothing to do any more.
void TurnQueue::drop_notes(const std::string& session_id) {
  std::set<std::string> notes;  // of what the session had accepted before the look at it
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    if (it.session_id == session_id && it.is_note() && it.kept_by == keepers_.name())
      notes.insert(it.id);
  }
  // Asked after the notes were gathered: if a turn has begun meanwhile, they all stay.
  if (notes.empty() || find_(session_id)->active_turn()) return;
  save([&](BraskTurnQueueFile& now) {
    return std::erase_if(now.prompts,
                         [&](const auto& it) { return it.is_note() && notes.contains(it.id); });
  });
}

std::optional<Errand> TurnQueue::find_errand(std::string_view id) const {
  const auto queue = file_.get();
  const auto found =
      std::ranges::find_if(queue->prompts, [&](const auto& it) { return it.errand == id; });
  // The first prompt found will do. Its errand is set, as it equals the id, so errand_of() may
  // read it.
  return found == queue->prompts.end() ? std::nullopt : std::optional(errand_of(*found));
}

bool TurnQueue::has_prompts_of(std::string_view errand) const {
  return std::ranges::any_of(file_.get()->prompts,
                             [&](const auto& it) { return it.errand == errand && it.is_active(); });
}

void TurnQueue::cancel_prompts_of(std::string_view errand) {
  // The loop goes over the state as it was read, so cancel() can change the queue meanwhile.
  const auto waiting = file_.get();
  for (const BraskTurnQueuePrompt& it : waiting->prompts) {
    if (it.errand == errand && it.status == "pending") cancel(it.id);
  }
}

// Starts what waits, if the session has nothing to do. The prompt waits under that id.
BraskTurnQueuePrompt TurnQueue::start_waiting(BraskTurnQueuePrompt prompt, const std::string& id) {
  drain(prompt.session_id);
  // It may wait under another id than it came with, and as_it_is() looks it up by that.
  prompt.id = id;
  return as_it_is(prompt);
}

BraskTurnQueuePrompt TurnQueue::as_it_is(const BraskTurnQueuePrompt& prompt) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* now = queue->find(prompt.id);
  // Once the prompt has been pruned from the file, what the caller knows of it has to do.
  return (now ? *now : prompt).public_view();
}

// Wider than holds(): a prompt that has been started counts too, until let_go() takes its keeper
// away.
bool TurnQueue::will_start(std::string_view id) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* prompt = queue->find(id);
  return prompt && (prompt->is_active() || prompt->kept_by);
}

bool TurnQueue::holds(std::string_view id) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* prompt = queue->find(id);
  return prompt && prompt->is_active();
}

std::vector<BraskTurnQueuePrompt> TurnQueue::list(std::string_view session_id) const {
  auto prompts = file_.get()->shown(session_id);
  // Prompts with equal times keep their order in the queue.
  std::ranges::stable_sort(prompts, {}, &BraskTurnQueuePrompt::created_at);
  return prompts;
}

// Those with an origin are left out, as they aren't what the user has said.
std::vector<BraskTurnQueuePrompt> TurnQueue::waiting(std::string_view session_id) const {
  std::vector<BraskTurnQueuePrompt> waiting;
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    if (it.session_id == session_id && it.is_active() && !it.origin) {
      waiting.push_back(it.public_view());
    }
  }
  return waiting;
}

bool TurnQueue::has_waiting(const std::string& session_id) {
  // Waits for a start that is going on, so that the answer isn't given halfway through it. drain()
  // holds this lock already and so asks waits() itself.
  const auto alone = starting_.lock(session_id);
  return waits(session_id);
}

// Pending prompts without a keeper don't count until go_on_with_left() gives them one.
bool TurnQueue::waits(std::string_view session_id) const {
  return std::ranges::any_of(file_.get()->prompts, [&](const auto& it) {
    return it.session_id == session_id && it.status == "pending" && it.kept_by;
  });
}

std::set<std::pair<std::string, std::string>> TurnQueue::out_of_reach() const {
  std::set<std::pair<std::string, std::string>> all;
  const auto queue = file_.get();
  for (const BraskTurnQueuePrompt& it : queue->prompts) {
    // A reason on a pending prompt means that a start was tried and didn't succeed. Several such
    // prompts in one session give one entry.
    if (it.status == "pending" && it.reason && it.remote_connection_id) {
      all.emplace(*it.remote_connection_id, it.session_id);
    }
  }
  return all;
}

std::optional<BraskTurnQueuePrompt> TurnQueue::find_waiting(std::string_view id) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* found = queue->find(id);
  return found && found->status == "pending" ? std::optional(*found) : std::nullopt;
}

bool TurnQueue::cancel(std::string_view id) {
  const auto waiting = find_waiting(id);
  return waiting && change(
                        waiting->session_id,
                        [&](BraskTurnQueueFile& queue) {
                          BraskTurnQueuePrompt* prompt = queue.find(id);
                          // Checked again, since the prompt may have been started after the first
                          // look, which was needed to learn its session. Then the answer is false.
                          if (!prompt || prompt->status != "pending") return false;
                          prompt->settle("cancelled");
                          return true;
                        },
                        id);
}

TurnQueue::Retracted TurnQueue::cancel_job(std::string_view session_id, std::string_view job) {
  const auto tells = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.status == "pending" && it.origin == kJobOrigin &&
           std::ranges::find(it.bg_job_ids, job) != it.bg_job_ids.end();
  };
  // Without this look, a job that no prompt tells of would still cause a write and an event.
  if (std::ranges::none_of(file_.get()->prompts, tells)) return {};
  return change(std::string(session_id), [&](BraskTurnQueueFile& queue) {
    Retracted retracted;
    for (BraskTurnQueuePrompt& it : queue.prompts) {
      if (!tells(it)) continue;
      ++retracted.prompts;
      std::erase(it.bg_job_ids, job);
      // It still has to tell of other jobs, so it goes on waiting.
      if (!it.bg_job_ids.empty()) continue;
      it.settle("cancelled");
      retracted.cancelled.push_back(it.id);
    }
    return retracted;
  });
}

// With `interrupt`, the prompt goes to the front; it starts now if no turn runs, and otherwise
// that turn is cancelled and the prompt waits for its end. Without it, "steer" brings the prompt
// into the running turn or starts it if there is none, and "queue" just changes the mode. Gives
// nothing if the prompt no longer waits.
std::optional<BraskTurnQueuePrompt> TurnQueue::set_mode(
    std::string_view id, const std::string& mode, bool interrupt,
    const std::optional<std::string>& expected) {
  const auto waiting = find_waiting(id);
  if (!waiting) return std::nullopt;
  if (waiting->is_delivery()) throw Failure("Chief delivery cannot interrupt an active dialog");
  const auto conversation = find_(waiting->session_id);
  // Optional, so that it can be let go before the end of the method.
  std::optional alone = starting_.lock(waiting->session_id);
  const auto active = conversation->active_turn();
  const bool goes_now = interrupt ? !active : mode == "steer";
  // Taken before "dispatching" is saved. Otherwise the recover() of another process could take the
  // prompt for one left behind.
  const auto mark = mark_start();
  auto prompt = change(
      waiting->session_id,
      [&](BraskTurnQueueFile& queue) -> std::optional<BraskTurnQueuePrompt> {
        BraskTurnQueuePrompt* found = queue.find(id);
        if (!found || found->status != "pending") return std::nullopt;
        found->mode = interrupt ? "queue" : mode;
        found->kept_by = keeper();
        if (goes_now) dispatch(*found);  // so that nobody else starts it
        // Copied before the move, after which `found` may point to another prompt.
        BraskTurnQueuePrompt prompt = *found;
        if (interrupt) queue.move_to_front(id);
        return prompt;
      },
      waiting->item ? id : "");
  if (!prompt) return std::nullopt;
  // If the caller names the turn that he expects, another one that has begun since isn't
  // cancelled.
  if (interrupt && active && expected.value_or(*active) == *active) conversation->cancel(*active);
  if (!goes_now) return prompt->public_view();
  bool taken = true;
  try {
    if (active) {
      const auto steering = conversation->steer(input_of(*prompt), prompt->scope());
      // Nothing comes back when the turn doesn't take it; then the prompt waits again.
      taken = steering.has_value();
      if (taken && prompt->item) {
        prompt->item->status = DialogQueueStatus::steered;
        prompt->item->steering_id = steering;
        prompt->item->target_turn_id = expected ? expected : active;
      }
    } else {
      start(*conversation, *prompt);
    }
  } catch (const ConversationBusy&) {
    taken = false;
  } catch (...) {
    // Otherwise it would stay "dispatching" and keep back all behind it.
    settle(*prompt, "pending");
    throw;
  }
  prompt = settle(*std::move(prompt), taken ? "dispatched" : "pending");
  // drain() locks the same session.
  alone.reset();
  drain(prompt->session_id);  // its turn may have ended already
  return as_it_is(*prompt);
}

// Gives the prompt as it is now. Never fails, since it has happened.
BraskTurnQueuePrompt TurnQueue::settle(BraskTurnQueuePrompt prompt, std::string_view status,
                                       std::optional<std::string> reason) {
  // The outcome has to be noted even while the task is being cancelled.
  const CancelShield shield;
  prompt.settle(status);
  prompt.reason = std::move(reason);
  // Noted in memory first. The change below is empty because save() itself writes what is in
  // outcomes_; if it fails, the next save does so.
  outcomes_.lock()->insert_or_assign(
      prompt.id, Outcome{prompt.status, prompt.reason, prompt.kept_by, prompt.item});
  attempt("chat", "What became of a queued prompt isn't saved yet", [&] {
    change(
        prompt.session_id, [](const BraskTurnQueueFile&) { return 0; },
        prompt.item ? prompt.id : "");
  });
  return prompt;
}

// As long as it exists, other processes leave alone what is being started.
FileLock TurnQueue::mark_start() const { return FileLock::acquire(starts_, FileLockMode::shared); }

// The session has nothing to do: all turns that we have started there are over.
void TurnQueue::let_go(BraskTurnQueueFile& queue, const std::string& session_id) const {
  for (BraskTurnQueuePrompt& it : queue.prompts) {
    // Notes are left to drop_notes(), which removes them altogether.
    const bool is_over = it.session_id == session_id && it.status == "dispatched" && !it.is_note();
    if (!is_over || it.kept_by != keepers_.name()) continue;
    it.kept_by.reset();
    it.metadata.reset();  // which may have pictures
  }
}

// Has to be saved before start() is called: if the process dies during the start, recover() finds
// the prompt by this status.
void TurnQueue::dispatch(BraskTurnQueuePrompt& prompt) {
  prompt.status = "dispatching";
  prompt.kept_by = keeper();
}

// Nothing when none waits, or one is being started. What a session has accepted once it accepts
// again while it does something else: whatever is said now comes behind that.
std::optional<BraskTurnQueuePrompt> TurnQueue::take_next(const std::string& session_id,
                                                         bool is_free) {
  const auto may_go = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.status == "pending" &&
           (is_free || it.mode == BraskTurnQueuePrompt::kAccepted);
  };
  // Saves a write when there is nothing to start.
  if (std::ranges::none_of(file_.get()->prompts, may_go)) return std::nullopt;
  return save([&](BraskTurnQueueFile& queue) -> std::optional<BraskTurnQueuePrompt> {
    BraskTurnQueuePrompt* next = queue.next(session_id, keepers_.name());
    // If the next one may not go, none behind it goes either, which keeps the order.
    if (!next || !may_go(*next)) return std::nullopt;
    if (is_free) let_go(queue, session_id);
    dispatch(*next);
    return *next;
  });
}

// Starts what waits, one after the other, until the session is at work or nothing is left. It does
// nothing if nothing waits, so it may be called whenever a turn might have ended.
void TurnQueue::drain(const std::string& session_id) try {
  const auto alone = starting_.lock(session_id);
  // Comes before mark_start(), as it needs the starts for itself alone.
  recover();
  // Erased at the beginning, so that whatever goes wrong below can note the session anew.
  look_again_.lock()->erase(session_id);
  drop_notes(session_id);
  if (!waits(session_id)) return;
  const auto conversation = find_(session_id);
  const auto mark = mark_start();
  for (;;) {
    if (conversation->is_busy_elsewhere()) {  // which goes on with what waits, unless it dies
      look_again_.lock()->insert(session_id);
      return;
    }
    const auto next = take_next(session_id, !conversation->active_turn());
    if (!next) return;
    std::string_view outcome = "dispatched";
    std::string_view reason = "";
    std::optional<std::string> fault;
    try {
      start(*conversation, *next);
    } catch (const MachineUnreachable& unreachable) {
      // Stays in the queue with its reason, by which out_of_reach() finds it. The session isn't
      // noted in look_again_, so the regular looks don't try it over and over.
      settle(*next, "pending", unreachable.reason);
      return;
    } catch (const ConversationBusy&) {
      // Nobody may tell when the session is free again, so take_over() names it at its next look.
      look_again_.lock()->insert(session_id);
      outcome = "pending";
      reason = "admission_busy";
    } catch (const std::exception& error) {
      fault = error.what();
      // The reason is still that of the last try. A fault that comes back at each look is thus
      // logged once.
      if (next->reason != fault) log_warning("chat", "A queued prompt can't run: " + *fault);
      if (next->item) {  // the user still sees it, and may mend what is in its way
        look_again_.lock()->insert(session_id);
        settle(*next, "pending", fault);
        return;
      }
      // Without an item it ends here, so that it doesn't keep back what waits behind it.
      outcome = "failed";
      reason =
          error.what() == kNoDeliveryTarget ? "missing_or_invalid_target" : "dispatch_rejected";
    } catch (...) {  // the daemon is ending
      settle(*next, "pending");
      throw;
    }
    // Logs just prompts with a pair of ids, which read_delivery_ids() gives to deliveries.
    if (const auto ids = texts_in(next->delivery_ids.value_or(Json())); ids.size() == 2) {
      log_delivery(
          {ids[0], ids[1], next->session_id, std::string(outcome), std::string(reason), next->id});
    }
    // Without a fault this also clears the reason of an earlier try.
    settle(*next, outcome, fault);
    // A turn that has just started normally ends the loop. It goes on after an accepted prompt, as
    // more of these may follow into the same session, and when no turn is active, as after a
    // failed start.
    const bool may_go_on =
        next->mode == BraskTurnQueuePrompt::kAccepted || !conversation->active_turn();
    if (outcome == "pending" || !may_go_on) return;
  }
} catch (const std::exception&) {  // the disk may be full
  look_again_.lock()->insert(session_id);
  throw;
}

std::shared_ptr<void> TurnQueue::hold(const std::string& session_id) {
  // As long as the caller keeps this, nothing is started in the session; the last copy to go
  // unlocks it.
  return std::make_shared<KeyedMutex<std::string>::Held>(starting_.lock(session_id));
}

void TurnQueue::forget(const std::string& session_id) {
  const auto belongs = [&](const auto& it) { return it.session_id == session_id; };
  // Nothing is written or told if the session has no prompts.
  if (std::ranges::none_of(file_.get()->prompts, belongs)) return;
  change(session_id, [&](BraskTurnQueueFile& queue) {
    queue.revisions.erase(session_id);
    return std::erase_if(queue.prompts, belongs);
  });
}

}  // namespace brask
