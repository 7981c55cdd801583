// Prints the commands that the judge finds in shell lines, for shell_lines.py. Behind each line on
// the input stands a zero byte.
#include <iostream>
#include <string>

#include "agent/permission/shell_line.h"

int main() {
  for (std::string line; std::getline(std::cin, line, '\0');) {
    const brask::ShellLine read = brask::read_line(line);
    std::cout << (read.is_lost ? "lost" : "");
    for (const brask::ShellCommand& command : read.commands) {
      std::cout << '\x1e';
      for (const brask::ShellWord& word : command.words) {
        std::cout << '\x1f' << (word.is_unknown ? '?' : '=') << word.text;
      }
    }
    std::cout << '\0';
  }
}
