// What a command destroys by its own words, so that it can be kept first, and the user hears of the
// rest.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "agent/permission.h"
#include "models/working_directory.h"

namespace brask {

// What neither a commit nor a checkpoint has of a git working tree: files, and folders with all
// that is in them.
using LeftOut = std::set<std::filesystem::path>;
// Looks at one, by its top. Throws where no checkpoint can be made.
using FindLeftOut = std::function<LeftOut(const std::filesystem::path& top)>;

struct Loss {
  // The content may change in its place, and under all other names of the file with it.
  bool is_written = false;
  // Only named to a program of which nobody knows what it does to files, or git can't tell whether
  // it's kept.
  bool is_unsure = false;
  // Programs make it anew, or it's only there for a while.
  bool is_passing = false;
  // It's still there, in another place.
  bool is_moved = false;
};

// Files and folders of this machine that a command would remove or write over, and that neither git
// nor a checkpoint has. A folder that git ignores counts as one when all in it goes.
using Losses = std::map<std::filesystem::path, Loss>;
// What it moves is still there, but who wants it back in its place needs it as well.
Losses lost_by(const ExecShellIntent& command, const WorkingDirectory& root,
               const FindLeftOut& left_out, bool also_moved = false);

// Whether nothing is kept where a command runs, and nobody can tell which files it changes.
bool may_lose_any(const ExecShellIntent& command, const WorkingDirectory& root,
                  const FindLeftOut& left_out);

// Names files for the user who is at work in the directory: "a, b, c and 5 others". What programs
// make again comes last.
std::string named_briefly(const Losses& files, const std::filesystem::path& directory);

}  // namespace brask
