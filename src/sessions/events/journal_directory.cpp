/*
 * Finds journals through weak pointers in a map and keeps recent ones alive through a short queue
 * of strong pointers, both behind one lock.
 */
#include "sessions/events/journal_directory.h"

namespace brask {

std::shared_ptr<SessionEventJournal> KernelJournalDirectory::get_or_create(
    std::string_view session_id) {
  const auto state = state_.lock();
  const auto found = state->journals.find(session_id);
  auto journal = found == state->journals.end() ? nullptr : found->second.lock();
  if (journal) {
    // Taken out so that push_back below moves it to the end without filling two places.
    std::erase(state->held, journal);
  } else {
    // This also removes an expired entry of the same session; otherwise emplace would leave it
    // there and find() would miss the new journal.
    std::erase_if(state->journals, [](const auto& entry) { return entry.second.expired(); });
    journal = std::make_shared<SessionEventJournal>();
    state->journals.emplace(session_id, journal);
  }
  state->held.push_back(journal);
  if (state->held.size() > kMostHeld) state->held.pop_front();
  return journal;
}

std::shared_ptr<SessionEventJournal> KernelJournalDirectory::find(
    std::string_view session_id) const {
  const auto state = state_.lock();
  const auto found = state->journals.find(session_id);
  return found == state->journals.end() ? nullptr : found->second.lock();
}

void KernelJournalDirectory::release(std::string_view session_id) {
  const auto journal = find(session_id);
  // find() has given up the lock by now, so it is taken twice in turn, never nested.
  if (journal) std::erase(state_.lock()->held, journal);
}

}  // namespace brask
