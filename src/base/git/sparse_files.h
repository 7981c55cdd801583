// sparse_files: what git is to leave out of a sparse checkout.
#pragma once

#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace brask {

// The files of that commit which the rules of the working tree leave out of it, wherever they are
// right now. None when the checkout isn't sparse. Throws GitError.
std::set<std::string, std::less<>> sparse_files(const std::filesystem::path& top,
                                                const std::string& commit);

// Git no longer knows that it was to leave a file out once somebody has written it, and takes it
// for deleted when it is gone. Tells it so again of those that are meant. Throws GitError.
void leave_out_again(const std::filesystem::path& top, const std::string& commit,
                     const std::function<bool(std::string_view path)>& is_meant);

}  // namespace brask
