#include "agent/user_questions.h"

#include <algorithm>
#include <atomic>
#include <set>

#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<PendingUserQuestion>;

namespace {

// In the questions, when they come with a time limit.
constexpr std::string_view kDeadline = "responseDeadlineMs";

Failure not_found(const std::string& tool_id) {
  return Failure("Waiting channel not found: " + tool_id);
}

}  // namespace

struct UserQuestions::Entry {
  PendingUserQuestion question;
  const std::vector<UserQuestionController> controllers;
  const std::uint64_t number;  // rises from one question to the next

  struct Progress {
    bool started = false;
    std::optional<Outcome> outcome;
  };
  Watched<Progress> progress;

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
  static std::atomic<std::uint64_t> last_number = 0;
  const std::uint64_t number = last_number++;
  question.registered_at_ms = static_cast<std::uint64_t>(unix_milliseconds());
  question.interaction_started = false;
  std::shared_ptr<Entry> entry, replaced;
  PendingUserQuestion asked;
  {
    const auto entries = entries_.lock();
    const auto taken = entries->find(question.tool_id);
    if (taken != entries->end() && taken->second->question.session_id != question.session_id) {
      question.tool_id += "#" + std::to_string(number);
    }
    asked = question;
    entry = std::make_shared<Entry>(std::move(question), std::move(controllers), number);
    replaced = std::exchange((*entries)[asked.tool_id], entry);
  }
  const std::string& tool_id = asked.tool_id;
  if (replaced) replaced->end(Withdrawn());
  changed();

  // Takes the question away. False when that has happened already, or the user has begun to
  // answer and `only_unseen` is set.
  const auto remove = [&](bool only_unseen) {
    {
      const auto entries = entries_.lock();
      const auto mine = entries->find(tool_id);
      if (mine == entries->end() || mine->second != entry) return false;
      if (only_unseen && entry->question.interaction_started) return false;
      entries->erase(mine);
    }
    changed();
    return true;
  };
  struct Leaving {
    const decltype(remove)& then;
    ~Leaving() { then(false); }
  } leaving{remove};
  if (announce) announce(asked);

  using Progress = Entry::Progress;
  auto begun = entry->progress.until(
      [](const Progress& now) { return now.started || now.outcome.has_value(); });
  if (wait_any(begun, at(deadline)).index() == 1 && remove(true)) return TimedOut();
  return *wait_for(entry->progress.until([](const Progress& now) {
            return now.outcome.has_value();
          })).outcome;
}

void UserQuestions::start_interaction(const std::string& session_id, const std::string& tool_id) {
  {
    const auto entries = entries_.lock();
    const auto found = entries->find(tool_id);
    if (found == entries->end() || !found->second->sessions().contains(session_id)) {
      throw not_found(tool_id);
    }
    Entry& entry = *found->second;
    if (entry.question.interaction_started) return;
    entry.question.interaction_started = true;
    if (entry.question.questions.object()) entry.question.questions.set(kDeadline, nullptr);
    entry.progress.update([](auto& now) { now.started = true; });
  }
  changed();
}

void UserQuestions::cancel(const std::string& session_id, const std::string& tool_id) {
  const auto entry = take(tool_id, &session_id);
  if (!entry) throw not_found(tool_id);
  entry->end(Withdrawn());
}

void UserQuestions::answer(const std::string& tool_id, Json answers) {
  const auto entry = take(tool_id);
  if (!entry) throw not_found(tool_id);
  entry->end(std::move(answers));
}

bool UserQuestions::cancel(const std::string& tool_id) {
  const auto entry = take(tool_id);
  if (entry) entry->end(Withdrawn());
  return entry != nullptr;
}

std::vector<PendingUserQuestion> UserQuestions::pending(const std::string& session_id) const {
  std::map<std::uint64_t, PendingUserQuestion> by_age;
  const auto entries = entries_.lock();
  for (const auto& [tool_id, entry] : *entries) {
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
  const auto entries = entries_.lock();
  for (const auto& [tool_id, entry] : *entries) {
    for (const auto& session : entry->sessions()) ++counts[session];
  }
  return counts;
}

// Removes a question, if it is there and, when one is given, the session shows it.
std::shared_ptr<UserQuestions::Entry> UserQuestions::take(const std::string& tool_id,
                                                          const std::string* session_id) {
  std::shared_ptr<Entry> entry;
  {
    const auto entries = entries_.lock();
    const auto found = entries->find(tool_id);
    if (found == entries->end()) return nullptr;
    if (session_id && !found->second->sessions().contains(*session_id)) return nullptr;
    entry = std::move(found->second);
    entries->erase(found);
  }
  changed();
  return entry;
}

void UserQuestions::changed() {
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

}  // namespace brask
