// What a user keeps back holds also where he has allowed all commands: which of these files a line
// would show.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string_view>

namespace brask {

// Tells which files are kept back and, if there is a quicker way than to ask about each file below
// a directory, whether any of them may be there.
struct KeptFiles {
  std::function<bool(const std::filesystem::path& file)> hold;
  std::function<bool(const std::filesystem::path& directory)> may_lie_below = nullptr;
};

// Such a file, or a blank path when the line may show one and nobody can tell. It's about programs
// that are there for showing what is in files, wherever they stand in the line. Whatever else
// reads, such as a script, is the risk of whoever allows all commands.
std::optional<std::filesystem::path> kept_file_read_by(std::string_view line,
                                                       const std::filesystem::path& directory,
                                                       const KeptFiles& kept);

}  // namespace brask
