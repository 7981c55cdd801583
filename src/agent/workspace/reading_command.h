// What makes it safe to run commands that only read without asking: nothing that they can
// show is secret, and git runs no program that the files of a repository name.
//
// All of this is about lines that classify_command_safety() calls read-only, and that run as
// without_foreign_programs() leaves them.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace brask {

// Whether such a line could show one of the SecretPlaces, or what is the user's own, when it runs
// in that directory of the workspace, or have git run a program that only the user can allow. True
// also where nobody can tell, as with variables that the shell may know and we don't. `kept` tells
// of further files that are to be treated like secrets.
bool may_do_more_than_read(std::string_view line, const std::filesystem::path& workspace,
                           const std::filesystem::path& directory,
                           const std::function<bool(const std::filesystem::path&)>& kept = {});

// The same on another machine, of which we know only what is written: there such lines may read in
// `directory`, and no further; when the user keeps any files back, they may only tell of them.
// `succeeds` runs a script there and says whether its status was 0.
bool may_do_more_than_read_there(std::string_view line, std::string directory, bool keeps_files,
                                 const std::function<bool(const std::string&)>& succeeds);

}  // namespace brask
