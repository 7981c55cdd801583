// For working trees whose files an earlier version has taken away when their worker had ended: git
// alone has these, by a sparse checkout of nothing.
#pragma once

#include <filesystem>

namespace brask {

// Gives a working tree of ours its files back, by its top; whatever else stands there stays. Does
// nothing in any other tree, nor in one that has its files. Stopped at any moment, or out of space,
// it has changed nothing that git would tell, and the next call begins anew. Throws Failure and
// std::system_error.
void bring_files_back(const std::filesystem::path& top);

}  // namespace brask
