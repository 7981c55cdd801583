// What makes it safe to run commands that only read without asking: nothing that they can
// show is secret, and git runs no program that the files of a repository name.
//
// All of this is about lines that classify_command_safety() calls read-only.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/process/environment.h"

namespace brask {

// Whether such a line could show one of the SecretPlaces when it runs in that directory. True
// also where nobody can tell, as with variables that the shell may know and we don't.
bool may_show_secrets(std::string_view line, const std::filesystem::path& directory);

// The line as it has to run, with an environment as this one leaves it for the line in that
// directory. Other lines stay as they are.
std::string without_foreign_programs(std::string line);
void forbid_foreign_programs(Environment& environment, std::string_view line,
                             const std::filesystem::path& directory);

}  // namespace brask
