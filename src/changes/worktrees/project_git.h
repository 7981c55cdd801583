// Git in a project whose working trees we manage.
#pragma once

#include <string>
#include <vector>

#include "base/failure.h"
#include "base/git/run_git.h"

namespace brask {

// The text is JSON: the code is for the application, the message for people.
Failure worktree_failure(const char* code, const std::string& message);

// However git ends.
Output project_git(const std::string& directory, std::vector<std::string> arguments,
                   bool changes = false);

// The top of the working tree that a path is in.
std::string project_root(const std::string& path);

bool branch_exists(const std::string& root, const std::string& branch);

// The name, or else with the first number from 2 on with which it isn't taken.
std::string free_name(const std::string& name, const auto& is_taken) {
  std::string free = name;
  for (int number = 2; is_taken(free); ++number) free = name + "-" + std::to_string(number);
  return free;
}

}  // namespace brask
