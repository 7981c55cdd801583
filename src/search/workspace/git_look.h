// How the index asks git: it only looks, and takes git from the PATH it was started with.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/failure.h"
#include "base/process/run.h"

namespace brask::search {

// Well or not, git's answer about the working tree whose top folder is `root`. A folder that
// is gone or no repository is git's to complain about. Throws as run_git() does.
Output git_look(const std::filesystem::path& root, std::vector<std::string> arguments,
                std::vector<std::string> paths = {});

// The command for a git that stays, and answers one question after the other. Its streams are the
// caller's to pipe.
Command git_look_command(const std::filesystem::path& root, std::vector<std::string> arguments);

// For answers that the index can't be built on.
Failure git_fault(const std::string& message);

}  // namespace brask::search
