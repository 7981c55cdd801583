// hear_once: messages that must not take effect twice, however often the relay brings them.
#pragma once

#include <filesystem>
#include <string>

namespace brask {

// Notes the nonce of a message in the file, which has the latest 20,000. Throws Failure when it is
// there already, and std::system_error when it can't be noted. For any number of tasks and daemons.
void hear_once(const std::filesystem::path& file, const std::string& nonce);

}  // namespace brask
