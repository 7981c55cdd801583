/*
 * Has a turn stored when it begins and again when it ends. begin() joins what the kernel reports
 * with what the bridge knows of the user's message, and end() passes the receipt on. Both hold off
 * cancellation while they write, and a turn that can't be stored is logged and runs on.
 */
#include "chat/live/turns_port.h"

#include "agent/turn/session_meta.h"
#include "base/async/cancel.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

// As the application would store it.
DialogTurnData shown_turn(const kernel::TurnStarted& turn, const std::string& session_id,
                          TurnMetadata metadata) {
  // Read once, so that the turn, its start and its message bear the same time.
  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  DialogTurnData shown{.turn_id = turn.turn_id,
                       .session_id = session_id,
                       .timestamp = now,
                       .start_time = now,
                       .status = TurnStatus::inprogress};
  if (turn.is_compaction) shown.kind = DialogTurnKind::manual_compaction;
  const std::string original = metadata.original_user_input.value_or("");
  UserMessageData& message = shown.user_message;
  message.id = turn.turn_id + "_input";
  // The user's own words are preferred to the input made from them. If the original is missing or
  // just spaces, the input is shown.
  message.content = is_blank(original) ? metadata.user_input : original;
  message.timestamp = now;
  message.metadata = std::move(metadata.user_message_metadata);
  return shown;
}

}  // namespace

std::optional<std::uint64_t> DaemonTurnsPort::begin(const kernel::TurnStarted& turn,
                                                    const SessionTree& history) {
  if (is_internal_session_id(session_id_)) return std::nullopt;  // that is no chat
  // A turn may be cancelled just as it begins; without the shield its record could be given up
  // halfway.
  const CancelShield shield;
  try {
    return turns_.begin(shown_turn(turn, session_id_, bridge_->metadata_of(turn)), history, scope_,
                        events_);
  } catch (const std::exception& error) {
    log_warning("chat", "Turn " + turn.turn_id + " isn't stored: " + error.what());
    // The same answer as for an internal session: the turn has no stored place.
    return std::nullopt;
  }
}

void DaemonTurnsPort::end(const TurnReceipt& turn, const SessionTree& history) {
  // A cancelled turn ends here too, and its end has to be written all the same.
  const CancelShield shield;
  attempt("chat", "The end of " + turn.turn_id + " isn't stored",
          [&] { turns_.end(turn, history, scope_, events_); });
}

}  // namespace brask
