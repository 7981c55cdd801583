// In every test program and benchmark: as in our own programs, who writes to somebody that is gone
// gets an error, and isn't killed.
#include <signal.h>

namespace {

[[maybe_unused]] const auto before = ::signal(SIGPIPE, SIG_IGN);

}  // namespace
