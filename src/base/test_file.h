// For tests: where the files in tests/ are, such as stand-ins for other programs.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace brask {

// The path of test_file("stand_ins/agent/agent.py"). The build folder has a link to tests/, so that
// no path of this checkout is compiled in: others would have to compile it all again.
inline std::string test_file(std::string_view name) {
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  return std::filesystem::canonical(program.parent_path() / "../test_files") / name;
}

}  // namespace brask
