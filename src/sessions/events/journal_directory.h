// KernelJournalDirectory: the event journal of each session.
#pragma once

#include <cstddef>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/async/guarded.h"
#include "sessions/events/session_event_journal.h"

namespace brask {

// A journal lives as long as anybody holds it. The directory itself holds those that were
// asked for last, so that windows can catch up with sessions that nothing runs in. There
// are never two journals of one session at a time. May be used from any thread.
class KernelJournalDirectory {
 public:
  static constexpr std::size_t kMostHeld = 16;

  // Makes the journal when there is none.
  std::shared_ptr<SessionEventJournal> get_or_create(std::string_view session_id);
  // Null when there is none.
  std::shared_ptr<SessionEventJournal> find(std::string_view session_id) const;
  // Holds the journal no longer. If nobody else does, older cursors are worthless.
  void release(std::string_view session_id);

 private:
  struct State {
    std::map<std::string, std::weak_ptr<SessionEventJournal>, std::less<>> journals;
    std::deque<std::shared_ptr<SessionEventJournal>> held;  // the last one was asked for last
  };

  Guarded<State> state_;
};

}  // namespace brask
