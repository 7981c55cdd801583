/*
 * Gives each question to the user a name, and finds the open question that an answer means. give
 * notes the pair of call and session in a database, opened on first use, and lets the outcome
 * decide whether the call's own id is still free or a new one is needed. find_question later
 * compares an answer with the id and the call that give has chosen.
 */
#include "agent/question_names.h"

#include <exception>
#include <utility>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/sqlite/whole_database.h"
#include "base/sqlite/write_ahead.h"
#include "base/text/fill_in.h"

namespace brask {

QuestionNames::QuestionNames(std::filesystem::path file) : file_(std::move(file)) {}
QuestionNames::~QuestionNames() = default;

QuestionName QuestionNames::give(const std::string& session, const std::string& call) {
  // Made before anything can fail, since it is also the name that is left when the database can't
  // be used.
  const std::string own = call + "#" + new_hex_id();
  try {
    const auto kept = calls_.lock();
    if (!*kept) {
      if (!file_.empty()) std::filesystem::create_directories(file_.parent_path());
      const auto open = [&] {
        auto calls =
            file_.empty() ? std::make_unique<Database>() : std::make_unique<Database>(file_);
        // With a log the user waits for the disk once for each question, and not four times.
        if (!file_.empty()) {
          attempt("agent", "Questions wait longer for the disk",
                  [&] { write_ahead(*calls, "question names"); });
        }
        calls->run(
            "CREATE TABLE IF NOT EXISTS calls(id TEXT, session TEXT, PRIMARY KEY(id, session)) "
            "WITHOUT ROWID");
        return calls;
      };
      *kept = file_.empty() ? open() : open_whole(file_, open);
    }
    Database& calls = **kept;
    // The row goes in before the count, which therefore includes it. Session A asks about "c1" and
    // gets id "c1". Session B then adds a second row, so its id is new, but its call stays "c1".
    // When A asks about "c1" again, no row is added and both names are new.
    const bool is_first_there =
        calls.run("INSERT OR IGNORE INTO calls(id, session) VALUES(?, ?)", call, session) > 0;
    const bool is_only_one =
        calls.number("SELECT count(*) FROM calls WHERE id = ?", call).value_or(0) == 1;
    return {.id = is_first_there && is_only_one ? call : own, .call = is_first_there ? call : own};
  } catch (const std::exception& error) {
    log_warning("agent",
                std::string("Questions can't keep the ids of their calls: ") + error.what());
  }
  return {own, own};
}

std::optional<std::string> find_question(const std::vector<OpenQuestion>& open,
                                         const AnsweredQuestion& answered) {
  std::vector<const OpenQuestion*> meant;
  for (const OpenQuestion& question : open) {
    if (!answered.session.empty() && !question.sessions.contains(answered.session)) continue;
    const bool has_id = question.name.id == answered.name;
    // An exact id settles it at once, even if other questions share the call.
    if (has_id && answered.is_id) return question.name.id;
    // An id without a session is never compared with calls, so an unknown one gives nothing
    // instead of a Failure.
    const bool counts_call = !answered.is_id || !answered.session.empty();
    if (has_id || (counts_call && question.name.call == answered.name)) meant.push_back(&question);
  }
  // Without a session the name of a call may be that of any other, which was answered before.
  const bool is_sure =
      meant.size() == 1 && (!answered.session.empty() || meant.front()->name.id == answered.name);
  if (!meant.empty() && !is_sure) {
    throw Failure(
        fill_in("Several questions are called '{}': name the 'requestId' of the one that "
                "is answered, or its 'sessionId'",
                answered.name));
  }
  return meant.empty() ? std::nullopt : std::optional(meant.front()->name.id);
}

}  // namespace brask
