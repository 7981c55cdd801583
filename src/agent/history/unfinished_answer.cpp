/*
 * Keeps a copy of an answer on the disk while it is still coming in. add() writes it piece by
 * piece behind a first line with the id of the turn, and forget(), which the destructor calls too,
 * removes it. So a file remains only when the process ended without that. left_answer() then makes
 * an entry of it, and forget_left_answer() removes the file.
 */
#include "agent/history/unfinished_answer.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/files/read_file.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// Its first line names the turn.
std::filesystem::path file_of(const EngineSession& session) {
  return session.notes() / "unfinished_answer.txt";
}

}  // namespace

UnfinishedAnswer::UnfinishedAnswer(const EngineSession& session, std::string turn_id)
    : file_(file_of(session)), turn_id_(std::move(turn_id)) {}

void UnfinishedAnswer::add(std::string_view text) {
  std::string more(text);
  if (!open_) {
    // Replaces what an earlier process has left, so left_answer() has to be asked before the first
    // add().
    open_ = Descriptor(::open(file_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    more = turn_id_ + "\n" + more;
  }
  if (open_ && ::write(open_.get(), more.data(), more.size()) < 0) forget();
}

void UnfinishedAnswer::forget() {
  // Without an add() the file isn't from this object, and stays.
  if (!open_) return;
  open_ = {};
  ::unlink(file_.c_str());
}

std::optional<SessionEntry> left_answer(const EngineSession& session, const SessionTree& history) {
  const std::string all = readable_file(file_of(session)).value_or("");
  const std::size_t line = all.find('\n');
  // Without a line end not even the id of the turn is known to be whole.
  if (line == all.npos || is_blank(std::string_view(all).substr(line))) return std::nullopt;
  const auto branch = history.active_branch();
  // The user may have gone back since.
  if (branch.empty() || branch.back()->turn_id != all.substr(0, line)) return std::nullopt;
  const std::string said = to_utf8(all.substr(line + 1));  // it may end within a character
  constexpr ProviderKind kKind = ProviderKind::openai_chat;
  const DisplayHint hint{"assistant", std::string(first_characters(said, 120))};
  // Only handed out: neither the history nor the file is changed here.
  return SessionEntry{.id = new_entry_id(),
                      .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                      .turn_id = all.substr(0, line),
                      .kind = WireItem{kKind, assistant_message(kKind, said), hint}};
}

void forget_left_answer(const EngineSession& session) { ::unlink(file_of(session).c_str()); }

}  // namespace brask
