// leads_through_process: whether a path is another one for each program that follows it.
#pragma once

#include <filesystem>

namespace brask {

// Whether it leads through the entry of a process in /proc, also by links: "/proc/self" and its
// directory are others for a program that we start than for us.
bool leads_through_process(const std::filesystem::path& whole, int links = 0);

}  // namespace brask
