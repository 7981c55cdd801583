// The names and passwords that people write into addresses.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

// "word" of each "https://me:word@host" in a text. The name of a user alone is no secret, but a
// token may stand in its place: a name as long as one counts.
std::vector<std::string_view> passwords_in(std::string_view text);

// The address of a proxy without the login in it. There "http://" may be missing, and a "/" of the
// password may stand as it is.
std::string without_login(const std::string& proxy);

}  // namespace brask
