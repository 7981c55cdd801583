// branch_words: what a branch is for, as a part of its name: "add-oauth-login" for "Add OAuth
// login!".
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace brask {

// Small letters and digits of all scripts, with a dash between words. These end at any other
// character; with `ends` only at those, and all others count for nothing.
std::string branch_words(std::string_view text, std::size_t most_characters,
                         std::u32string_view ends = {});

}  // namespace brask
