/*
 * Answers the user's decisions on a session's edits: accepting or rejecting an operation, a file
 * or the whole session. Accepting opens the records and decides at once. Rejecting first accepts
 * what has been committed meanwhile, so that only the rest is taken back. In both cases the
 * records are closed before an event goes out and the answer is built.
 */
#include "base/text/joined.h"
#include "changes/review/committed_edits.h"
#include "changes/review/review_commands.h"
#include "changes/review/review_decisions.h"

namespace brask {

namespace {

// What he may have written as well.
void tell_his(const Rejected& rejected, Json& answer) {
  // The key is left out when there is nothing to tell, so its presence alone means something.
  const auto& all = rejected.perhaps_his;
  if (!all.empty()) answer.set("perhapsYours", JsonArray(all.begin(), all.end()));
}

// What was rejected comes back by "rewind_session_to_turn".
Json done(const char* message, const Rejected& rejected = {}) {
  // Accepting passes no Rejected, so its answer has neither remarks nor an undo id. Remarks follow
  // the message, each on a line of its own.
  std::vector<std::string> told = {message};
  told.insert(told.end(), rejected.remarks.begin(), rejected.remarks.end());
  Json answer{{"success", true}, {"message", joined(told, "\n")}};
  if (!rejected.undo_id.empty()) answer.set("undoSnapshotId", rejected.undo_id);
  tell_his(rejected, answer);
  return answer;
}
JsonArray files_of(const Rejected& rejected) {
  return JsonArray(rejected.files.begin(), rejected.files.end());
}

std::string operation_of(const Call& call) {
  return call.deciding_text("operationId", "operation_id");
}

}  // namespace

void add_decision_commands(Router& router, ReviewStore& reviews) {
  // The handlers keep copies of these lambdas, but `reviews` itself is held by reference and has
  // to outlive the router.
  const auto open = [&reviews](const Call& call) { return open_for_user(reviews, call); };
  // The records are free again when the application hears of the decision.
  const auto decide = [=](const Call& call, auto decision) {
    OpenReview review = open(call);
    // The result is returned by value, since `review` ends here. A decision mustn't hand out
    // anything that points into it.
    return decision(review);
  };
  // What is committed by now stays.
  const auto refuse = [=](const Call& call, auto decision) {
    CommittedEdits committed(call.events());
    // The records may be opened several times while git is asked, but the decision runs once, on
    // the last opening. If git fails to answer, nothing counts as committed and the rejection goes
    // ahead.
    return committed.accept(
        [&] { return open(call); },
        [&](OpenReview& review) {
          const auto edits = committed.accepted().find(session_of(call));
          const auto operation = call.optional_deciding_text("operationId", "operation_id");
          // Only a call that names an operation is turned away. Otherwise the committed edits have
          // just left the review, and the decision works on what remains.
          if (edits != committed.accepted().end() &&
              edits->second.contains(operation.value_or(""))) {
            throw Failure("This change is committed by now. Git can revert the commit");
          }
          return decision(review);
        });
  };

  router.add("accept_session", kDecides, [=](Call& call) {
    const std::string session = session_of(call);
    decide(call, [&](OpenReview& review) { accept_session(review, session); });
    call.events().emit("session_accepted", {{"session_id", session}});
    return done("Session changes accepted");
  });
  router.add("accept_file", kDecides, [=](Call& call) {
    const std::string session = session_of(call), file = file_of(call);
    decide(call, [&](OpenReview& review) { accept_file(review, session, file); });
    call.events().emit("file_accepted", {{"session_id", session}, {"file_path", file}});
    return done("File changes accepted");
  });
  router.add("accept_operation", kDecides, [=](Call& call) {
    const std::string session = session_of(call), id = operation_of(call);
    // The call names only the operation, so the file for the event has to come from the record.
    const std::string file =
        decide(call, [&](OpenReview& review) { return accept_operation(review, session, id); });
    call.events().emit("operation_accepted",
                       {{"session_id", session}, {"operation_id", id}, {"file_path", file}});
    return done("Operation accepted");
  });

  router.add("reject_file", kDecides, [=](Call& call) -> Json {
    const std::string session = session_of(call), file = file_of(call);
    const auto rejected =
        refuse(call, [&](OpenReview& review) { return reject_file(review, session, file); });
    // Nothing was up for review, perhaps because all of it was just found committed. That is an
    // answer and not a failure, and no event goes out.
    if (rejected.files.empty()) {
      return {{"success", false}, {"message", "No changes of this file are under review"}};
    }
    call.events().emit(
        "file_rejected",
        {{"session_id", session}, {"file_path", file}, {"restored_files", files_of(rejected)}});
    return done("File changes rejected", rejected);
  });
  router.add("reject_operation", kDecides, [=](Call& call) {
    const std::string session = session_of(call), id = operation_of(call);
    const auto rejected =
        refuse(call, [&](OpenReview& review) { return reject_operation(review, session, id); });
    call.events().emit("operation_rejected", {{"session_id", session},
                                              {"operation_id", id},
                                              {"file_path", rejected.files.front()},
                                              {"restored_files", files_of(rejected)}});
    return done("Operation rejected", rejected);
  });
  router.add("rollback_session", kDecides, [=](Call& call) {
    const std::string session = session_of(call);
    const bool forget =
        first_boolean(call.params(), {"deleteSession", "delete_session"}).value_or(false);
    const auto rejected =
        refuse(call, [&](OpenReview& review) { return reject_session(review, session, forget); });
    const bool is_whole = rejected.left.empty();
    // A partial rollback is announced too. With two files taken back and one left, the event says
    // files_count 2 and session_deleted false, even if deletion was asked for, and then the call
    // fails with the reasons. If nothing was taken back and something is left, there is only the
    // failure.
    if (is_whole || !rejected.files.empty()) {
      Json event{{"session_id", session},
                 {"files_count", rejected.files.size()},
                 {"session_deleted", forget && is_whole}};
      // The undo id and what may be the user's own go into the event, because the answer is just a
      // list of files or an error.
      if (!rejected.files.empty()) event.set("undoSnapshotId", rejected.undo_id);
      tell_his(rejected, event);
      call.events().emit("session_rolled_back", std::move(event));
    }
    // Remarks alone make the call fail as well, even when nothing is left and the event has told
    // of a whole rollback.
    std::vector<std::string> stays = rejected.left;
    stays.insert(stays.end(), rejected.remarks.begin(), rejected.remarks.end());
    if (!stays.empty()) {
      const char* const others =
          rejected.has_whole ? "\nWhat else was up for review was taken back" : "";
      throw Failure(joined(stays, "\n") + others);
    }
    return files_of(rejected);
  });
}

}  // namespace brask
