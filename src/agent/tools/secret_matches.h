// Searches show nothing from files that are called like secrets: who looks for the label "Password"
// doesn't mean the passwords of a customer.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "agent/permission/surroundings.h"

namespace brask {

// Whether a search passes over the file that was asked to look into `asked`.
bool is_secret_match(const std::filesystem::path& asked, const std::filesystem::path& file);

// What the model reads when there are such files.
std::string said_of_secret_matches(std::string_view first);

// Takes them out of what a command line has told that searches, such as "grep -rn Password .".
void hide_secret_matches(std::string_view line, const std::filesystem::path& directory,
                         const Surroundings& around, std::string& output);

}  // namespace brask
