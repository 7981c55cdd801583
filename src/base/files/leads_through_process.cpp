#include "base/files/leads_through_process.h"

#include <string>
#include <system_error>

namespace brask {

using std::filesystem::path;

bool leads_through_process(const path& whole, int links) {
  path walked;
  std::error_code error;
  for (const path& name : whole) {
    const bool is_named_like_one = name.native().find("self") != std::string::npos ||
                                   (name.native()[0] >= '0' && name.native()[0] <= '9');
    // "/proc" may also be written as "/proc/.", or a link.
    if (is_named_like_one && std::filesystem::canonical(walked, error) == "/proc") return true;
    walked /= name;
    const path target = std::filesystem::read_symlink(walked, error);
    if (error) continue;
    if (links == 40 || leads_through_process(walked.parent_path() / target, links + 1)) return true;
    // Each link behind this one would lead through it once more, and so twice as long.
    const path real = std::filesystem::canonical(walked, error);
    if (!error) walked = real;
  }
  return false;
}

}  // namespace brask
