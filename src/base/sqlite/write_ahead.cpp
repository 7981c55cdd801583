#include "base/sqlite/write_ahead.h"

#include "base/async/wait.h"
#include "base/text/ascii.h"

namespace brask {

// SQLite doesn't wait by itself while another connection does the same.
void write_ahead(Database& database, const std::string& name) {
  constexpr int kMostAttempts = 20;
  constexpr int kBusy = 5, kLocked = 6;
  for (int attempt = 1;; ++attempt) {
    try {
      Query mode(database, "PRAGMA journal_mode=WAL");
      mode.next();
      if (equal_ignoring_case(mode.text(0), "wal")) return;
      throw Failure(name + " database does not support WAL: " + mode.text(0));
    } catch (const SqliteError& error) {
      const int primary = error.code & 0xff;
      if ((primary != kBusy && primary != kLocked) || attempt == kMostAttempts) throw;
    }
    sleep_for(std::chrono::milliseconds(25));
  }
}

}  // namespace brask
