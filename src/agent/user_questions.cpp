/*
 * Keeps the open questions in a table under the ids that names_ gives them, and blocks ask() until
 * its question has an outcome. start_interaction(), answer() and cancel() find the same Entry from
 * other threads and move its progress on, which wakes ask(). Whoever erases an entry from the
 * table decides how it ends, so an answer and a timeout can't both win. The lock of state_ guards
 * the table and the questions in it; changed() follows their changes, so that watchers of
 * revision_ can look again.
 */
#include "agent/user_questions.h"

#include <algorithm>
#include <atomic>
#include <set>

#include "agent/working_time.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<PendingUserQuestion>;

namespace {

// In the questions, when they come with a time limit.
constexpr std::string_view kDeadline = "responseDeadlineMs";

}  // namespace

// Held by shared pointers, because ask() and end() go on using an entry after it has left the
// table. Once it is in there, `question` is read and changed only under the lock of state_.
struct UserQuestions::Entry {
  PendingUserQuestion question;
  const QuestionName name;
  const std::vector<UserQuestionController> controllers;
  const std::uint64_t number;  // rises from one question to the next

  struct Progress {
    bool started = false;
    std::optional<Outcome> outcome;
  };
  Watched<Progress> progress;

  // A set, so that a session named twice, or the asking one named again, counts once.
  std::set<std::string> sessions() const {
    std::set<std::string> all = {question.session_id};
    for (const auto& controller : controllers) all.insert(controller.session_id);
    return all;
  }

  void end(Outcome outcome) {
    progress.update([&](Progress& now) { now.outcome = std::move(outcome); });
  }

  // As the session is to show it.
  PendingUserQuestion shown_in(const std::string& session_id) const {
    PendingUserQuestion shown = question;
    if (session_id != question.session_id) {
      // The result is used unchecked, so the session has to be one of sessions(), as pending()
      // makes sure. If it was named twice, the first controller gives the turn.
      const auto controller =
          std::ranges::find(controllers, session_id, &UserQuestionController::session_id);
      shown.session_id = session_id;
      shown.dialog_turn_id = controller->dialog_turn_id;
      shown.model_round_id.reset();
    }
    // The clock of whoever shows it may differ from ours.
    if (shown.questions.find(kDeadline)) {
      shown.questions.set("responseHostNowMs", unix_milliseconds());
    }
    return shown;
  }
};

UserQuestions::Outcome UserQuestions::ask(PendingUserQuestion question,
                                          std::vector<UserQuestionController> controllers,
                                          Deadline deadline, const Announce& announce) {
  const WaitingForUser waiting;
  static std::atomic<std::uint64_t> last_number = 0;
  const std::uint64_t number = last_number++;
  question.registered_at_ms = static_cast<std::uint64_t>(unix_milliseconds());
  question.interaction_started = false;
  // Has to come before tool_id is replaced by the given name, or the id of the call would be lost.
  question.call_id = question.tool_id;
  const QuestionName name = names_.give(question.session_id, question.call_id);
  question.tool_id = name.id;
  // The entry gets its own copy of the question. The local one can therefore go to `announce`
  // without the lock, even while somebody begins to answer.
  const auto entry = std::make_shared<Entry>(question, name, std::move(controllers), number);
  state_.lock()->entries.emplace(name.id, entry);
  changed();

  // Takes the question away. False when that has happened already, or the user has begun to
  // answer and `only_unseen` is set.
  const auto remove = [&](bool only_unseen) {
    {
      const auto state = state_.lock();
      // Checked under the same lock as the erasure, so that no start_interaction() can slip in
      // between.
      if (only_unseen && entry->question.interaction_started) return false;
      if (state->entries.erase(entry->name.id) == 0) return false;
    }
    changed();
    return true;
  };
  // Takes the question away on every way out, also when `announce` or a wait throws. If it has
  // gone already, this does nothing.
  struct Leaving {
    const decltype(remove)& then;
    ~Leaving() { then(false); }
  } leaving{remove};
  // No lock is held here, so the callback may itself call start_interaction() or answer().
  if (announce) announce(question);

  using Progress = Entry::Progress;
  auto begun = entry->progress.until(
      [](const Progress& now) { return now.started || now.outcome.has_value(); });
  // Index 1 is the deadline. When remove() then refuses, the user has begun or end() has just
  // taken the entry and is about to set its outcome, so the wait below goes on without a limit.
  if (wait_any(begun, at(deadline)).index() == 1 && remove(true)) return TimedOut();
  return *wait_for(entry->progress.until([](const Progress& now) {
            return now.outcome.has_value();
          })).outcome;
}

std::shared_ptr<UserQuestions::Entry> UserQuestions::State::find(
    const AnsweredQuestion& question) const {
  std::vector<OpenQuestion> open;
  for (const auto& [id, entry] : entries) open.push_back({entry->name, entry->sessions()});
  const auto id = find_question(open, question);
  return id ? entries.at(*id) : nullptr;
}

bool UserQuestions::start_interaction(const AnsweredQuestion& question) {
  {
    const auto state = state_.lock();
    const auto entry = state->find(question);
    if (!entry) return false;
    // Beginning twice is fine, and the second time wakes nobody.
    if (entry->question.interaction_started) return true;
    entry->question.interaction_started = true;
    if (entry->question.questions.object()) entry->question.questions.set(kDeadline, nullptr);
    entry->progress.update([](auto& now) { now.started = true; });
  }
  changed();
  return true;
}

bool UserQuestions::answer(const AnsweredQuestion& question, Json answers) {
  return end(question, std::move(answers));
}

bool UserQuestions::cancel(const AnsweredQuestion& question) { return end(question, Withdrawn()); }

bool UserQuestions::may_be_asked(const AnsweredQuestion& question) const try {
  return state_.lock()->find(question) != nullptr;
} catch (const Failure&) {
  return true;  // whoever answers is told so
}

bool UserQuestions::end(const AnsweredQuestion& question, Outcome outcome) {
  std::shared_ptr<Entry> entry;
  {
    const auto state = state_.lock();
    entry = state->find(question);
    if (!entry) return false;
    // Erased before the outcome is set: from here on a timeout in ask() finds nothing to remove
    // and waits for this outcome.
    state->entries.erase(entry->name.id);
  }
  changed();
  entry->end(std::move(outcome));
  return true;
}

std::vector<PendingUserQuestion> UserQuestions::pending(const std::string& session_id) const {
  // The table is sorted by id, so the numbers bring back the order of asking.
  std::map<std::uint64_t, PendingUserQuestion> by_age;
  const auto state = state_.lock();
  for (const auto& [id, entry] : state->entries) {
    if (entry->sessions().contains(session_id)) {
      by_age.emplace(entry->number, entry->shown_in(session_id));
    }
  }
  std::vector<PendingUserQuestion> questions;
  for (auto& [number, question] : by_age) questions.push_back(std::move(question));
  return questions;
}

std::map<std::string, std::size_t> UserQuestions::counts() const {
  std::map<std::string, std::size_t> counts;
  const auto state = state_.lock();
  for (const auto& [id, entry] : state->entries) {
    for (const auto& session : entry->sessions()) ++counts[session];
  }
  return counts;
}

void UserQuestions::changed() {
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

}  // namespace brask
