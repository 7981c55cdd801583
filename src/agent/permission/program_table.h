// The table of programs that the reader of command lines knows, with all their options.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// A program is a row: its names, what its words are, and all its options.
//
// Words, of which the last letter holds for all that follow:
//   f  a file that it shows             c  a file or directory that it copies
//   t  a text, or a file that it names  v  the same, and the first one goes
//   p  a pattern                        w  a file that it writes
//   s  a script for sed                 D  a file that it removes
//   j  a program for jq                 x  anything may come of it
//   d  a time                           >  the last word of all: where it writes
//   %  what printf makes of the others  =  as for dd, "if=FILE" and "of=FILE"
//   b  a file that it shows and writes  C  the command that it starts
//   L  a line for a shell               @  a text, which can name a file as "@FILE"
//   g  a file of which it shows what it doesn't understand, where the line tells which one
//   A  the same for the address of a site
//   Q  a file that it shows, in which addresses of sites stand
//   ?  nobody knows, as of a program that isn't here: only its options count
//   M  the same for make, which may run it in a shell
//   !  in front: it never passes for one that only reads
//   +  behind that: it writes files that only an archive or a folder names
//
// An option takes what stands behind it or in the next word ("name:letters", one letter for each),
// or only what is joined to it ("name=letter"). Besides those above it can be
//   P  a pattern, so that no word is one      i e o  which files it looks into, which not, and
//   F  a file with patterns                          which directories not
//   I  names in any case, so that it may look into all
//   U  the directory where it unpacks      J  what stands for each word that it gives to others
//   V  an archive, which it writes unless it unpacks that
//   S  a script for sed in place of the word  y Y  types of files in the same way
//   X  the same for one that may do anything
// or change what the program does ("name!letter"):
//   r  goes through directories            N  tells names only, and takes no pattern
//   R  and through links there             E  writes the files that it would show
//   L  follows links                       x  writes or runs something
//   h  looks at hidden files               u  and at ignored ones
//   D  removes the files that it would name  n  means other files than those as well
//   k  removes none, though it mostly does
//   T  removes what is where it writes
//   B  writes files that only an archive or a folder names
//   O  makes the target what it copies, not something in there
//   Z  writes no such files after all, or none that are there
// "#" is a number for an option, and "*" any other option. Where that is missing, an option that
// isn't listed may do anything.
struct ProgramRow {
  std::string_view names, words, options;
};

inline constexpr std::string_view kShells = "sh bash dash zsh ksh fish";
inline constexpr std::string_view kCompressors =
    "gzip gunzip pigz unpigz bzip2 bunzip2 pbzip2 xz unxz lzma unlzma";

// Nothing for a program that isn't in the table.
const ProgramRow* find_row(std::string_view name);

// One entry of a row's options.
struct ProgramOption {
  std::string_view name;
  char sign = 0;  // ":", "=" or "!"
  std::string_view letters = {};

  // Whether it has the program write or run something.
  bool does_more() const { return letters.find_first_of("wxEX") != letters.npos; }
};

// Nothing for one that may do anything. Long names may be cut short.
std::optional<ProgramOption> find_option(std::string_view options, std::string_view name);

// Whether one of its options, or of its words, has it write or run something.
bool can_do_more(const ProgramRow& program);

}  // namespace brask
