// write_reference: for references that git itself would write with an entry in their log.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace brask {

// Locks the file of a reference as git does, and its log with it. Then it gets the commit that
// `find_commit` gives, if any. False while somebody else has it locked.
bool write_reference(const std::filesystem::path& file,
                     const std::function<std::optional<std::string>()>& find_commit);

}  // namespace brask
