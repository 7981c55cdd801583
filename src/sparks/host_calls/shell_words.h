// A command line as words, by the quoting rules of POSIX shells.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// Nothing when a quote doesn't end. All that a shell would expand is taken as it stands.
std::optional<std::vector<std::string>> split_shell_words(std::string_view line);

}  // namespace brask
