// sparse_files: what git is to leave out of a sparse checkout.
#pragma once

#include <filesystem>
#include <set>
#include <string>

namespace brask {

// The files of that commit which the rules of the working tree leave out of it, wherever they are
// right now. None when the checkout isn't sparse. Throws GitError.
std::set<std::string, std::less<>> sparse_files(const std::filesystem::path& top,
                                                const std::string& commit);

}  // namespace brask
