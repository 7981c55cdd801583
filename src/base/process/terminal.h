// Terminals for programs that we start: what looks to them like a window with a keyboard.
#pragma once

#include <cstddef>
#include <span>

#include "base/async/descriptor.h"
#include "base/process/command.h"

namespace brask {

// The window's side.
Descriptor open_terminal(TerminalSize size);
// The program's side; empty when the system has none to give. The terminal ends when nobody has it
// any more.
Descriptor other_side(const Descriptor& ours);

// Tells the program in it. Throws std::system_error.
void resize_terminal(const Descriptor& ours, TerminalSize size);

// Whether what is typed shows at once. Programs that want each key as it comes, such as SSH
// clients, end that when they are ready for them.
bool echoes(const Descriptor& ours);

// Whether something was typed that no program has read.
bool has_unread(const Descriptor& ours);

// Whether the terminal turns a key such as Ctrl-C into a signal that unread input holds up.
bool holds_up(const Descriptor& ours, char key);

// Does what such a key does, at once: what was typed before it is gone, and the signal reaches the
// program. Throws std::system_error.
void interrupt(const Descriptor& ours, char key);

// Waits for output and gives how many bytes were read; 0 when no program has the terminal any
// more. Input is written with write_all().
std::size_t read_terminal(const Descriptor& ours, std::span<char> into);

}  // namespace brask
