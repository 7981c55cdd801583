#include "base/process/terminal.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <termios.h>

#include <cerrno>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "base/async/wait.h"

namespace brask {

namespace {

void check(int result, const char* call) {
  if (result != 0) throw std::system_error(errno, std::generic_category(), call);
}

// The signal that the terminal makes of a key; 0 when it makes none.
int signal_of(const Descriptor& ours, char key) {
  termios settings;
  if (::tcgetattr(ours.get(), &settings) != 0 || (settings.c_lflag & ISIG) == 0) return 0;
  for (const auto& [place, signal] :
       {std::pair(VINTR, SIGINT), {VQUIT, SIGQUIT}, {VSUSP, SIGTSTP}}) {
    if (settings.c_cc[place] == static_cast<cc_t>(key)) return signal;
  }
  return 0;
}

}  // namespace

Descriptor open_terminal(TerminalSize size) {
  // Nobody else has this end, so it needn't block: a terminal may take less than it promised.
  Descriptor ours(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
  check(!ours, "posix_openpt");
  check(::grantpt(ours.get()), "grantpt");
  check(::unlockpt(ours.get()), "unlockpt");

  // The system's own line editing rubs out whole characters then.
  termios settings;
  check(::tcgetattr(ours.get(), &settings), "tcgetattr");
  settings.c_iflag |= IUTF8;
  check(::tcsetattr(ours.get(), TCSANOW, &settings), "tcsetattr");
  resize_terminal(ours, size);
  return ours;
}

Descriptor other_side(const Descriptor& ours) {
  return Descriptor(::ioctl(ours.get(), TIOCGPTPEER, O_RDWR | O_NOCTTY | O_CLOEXEC));
}

void resize_terminal(const Descriptor& ours, TerminalSize size) {
  const winsize wanted{.ws_row = size.rows, .ws_col = size.columns, .ws_xpixel = 0, .ws_ypixel = 0};
  check(::ioctl(ours.get(), TIOCSWINSZ, &wanted), "resize the terminal");
}

bool echoes(const Descriptor& ours) {
  termios settings;
  return ::tcgetattr(ours.get(), &settings) == 0 && (settings.c_lflag & ECHO) != 0;
}

bool has_unread(const Descriptor& ours) {
  if (!ready::to_write(ours.get()).try_take()) return true;
  const Descriptor theirs = other_side(ours);
  int unread = 0;
  return theirs && ::ioctl(theirs.get(), FIONREAD, &unread) == 0 && unread > 0;
}

bool holds_up(const Descriptor& ours, char key) {
  return signal_of(ours, key) != 0 && has_unread(ours);
}

void interrupt(const Descriptor& ours, char key) {
  // What is still on its way, and what has arrived.
  ::tcflush(ours.get(), TCOFLUSH);
  if (const Descriptor theirs = other_side(ours)) ::tcflush(theirs.get(), TCIFLUSH);
  check(::ioctl(ours.get(), TIOCSIG, signal_of(ours, key)), "interrupt the program");
}

std::size_t read_terminal(const Descriptor& ours, std::span<char> into) {
  try {
    return read_some(ours.get(), into);
  } catch (const std::system_error& error) {
    // The way a terminal says that it has ended.
    if (error.code() == std::errc::io_error) return 0;
    throw;
  }
}

}  // namespace brask
