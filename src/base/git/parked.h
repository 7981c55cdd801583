// What is parked by "git stash". The commands of an agent reach it from the project's own working
// tree: whoever lets one run looks before and after, and can park again what has gone.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// Entries as git's log of the stash has them, the oldest first:
// "{commit below} {commit} {who} {time} {zone}\t{message}".
using Parked = std::vector<std::string>;

// Of the working tree around a directory. Runs no git. Never fails.
Parked parked_in(const std::filesystem::path& directory);
// What that log of a stash has. Never fails.
Parked parked_by(const std::filesystem::path& log);
std::string parked_commit(std::string_view entry);
// The same as if somebody had just parked them.
Parked parked_now(const Parked& entries);
// The latest time at which that may have changed, as change_time() has it.
std::uint64_t parked_at(const std::filesystem::path& directory);

// The log of the stash that the working trees of a repository share, by that directory, has all
// entries. Git finds the newest in another way, which this mends where somebody has been stopped in
// between, or has cleared the stash from a tree that is set apart.
void find_newest_parked(const std::filesystem::path& shared);

// Those of `all` whose commits the others don't have.
Parked without_parked(Parked all, const Parked& others);

// Has git keep what is parked there now as long as there is that reference, also when they are
// parked no more. They get into nobody's history. Throws Failure or std::system_error.
void spare_parked(const std::filesystem::path& directory, const std::string& reference);
// Earlier versions have left references for that of which "git gc" complains. Never fails.
void mend_spared(const std::filesystem::path& directory);

// Parks again what isn't parked, each entry where it was, and gives that. Nothing else changes.
// Throws Failure or std::system_error when nothing has changed.
Parked park_again(const std::filesystem::path& directory, const Parked& entries);

// Locks the file of a reference as git does, and its log with it. Then it gets the commit that
// `find_commit` gives, if any. False while somebody else has it locked.
bool write_reference(const std::filesystem::path& file,
                     const std::function<std::optional<std::string>()>& find_commit);

// The log of a reference with the time of all entries far away: elsewhere than in the usual place
// git forgets what was parked a month ago.
std::string lasting(const std::string& entries);

}  // namespace brask
