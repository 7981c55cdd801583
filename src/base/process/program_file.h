// What the file of a program holds, as far as its beginning tells.
#pragma once

#include <filesystem>

namespace brask {

// Something that a shell could read. Nothing else is ever given to one: it would take the bytes of
// a program for commands.
bool is_text_file(const std::filesystem::path& file);

// Whether the program can run here: it is for our system and processor, or a script.
bool is_program_for_us(const std::filesystem::path& file);

}  // namespace brask
