// Linked working trees in which nobody works any more. Their files would be found by all programs
// that go through the project around them, such as its tests, so git alone has them meanwhile.
#pragma once

#include <filesystem>
#include <string_view>

namespace brask {

// What brings the files back for people and programs that know nothing of this, by a command in the
// tree.
inline constexpr const char* kBringsFilesBack = "git sparse-checkout disable";

// Takes the files out of a working tree that is set apart, given by its top, as far as git has
// them: what isn't committed stays where it is, ignored or not, and so does a file that somebody
// saves at that moment. Their folders stay as well, for an editor that still shows one of the files
// and saves it later. Whatever asks git there gets the same answers as before. False when the
// tree isn't apart, has rules of its own for what is checked out, or filters by which git may lack
// something. Throws Failure.
bool put_files_away(const std::filesystem::path& top);

// Whether that was done to the tree around an absolute path.
bool are_files_away(const std::filesystem::path& inside);

// For whoever is about to work in a tree, or to show what is there. Does nothing in one that has
// its files. Throws Failure.
void bring_files_back(const std::filesystem::path& inside);

// The same for all trees of the repository around an absolute path whose folder a command line
// names. Whoever runs it is about to read there. Never fails.
void bring_named_back(const std::filesystem::path& inside, std::string_view command_line);

}  // namespace brask
