#include "base/process/process_group.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "base/async/descriptor.h"

namespace brask {

bool has_living_member(pid_t group) {
  std::error_code error;
  for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
    const Descriptor file(::open((process.path() / "stat").c_str(), O_RDONLY | O_CLOEXEC));
    std::array<char, 256> text{};
    if (!file || ::read(file.get(), text.data(), text.size() - 1) <= 0) continue;
    // "12 (name) S 1 12 …": the name may hold anything; state, parent and group follow.
    const char* const name_end = std::strrchr(text.data(), ')');
    char state = 0;
    pid_t member_of = 0;
    if (name_end && std::sscanf(name_end, ") %c %*d %d", &state, &member_of) == 2 &&
        member_of == group && state != 'Z') {
      return true;
    }
  }
  return false;
}

}  // namespace brask
