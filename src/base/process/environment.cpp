/*
 * Makes and adjusts the variables that a program is started with. own_environment() copies ours
 * into a map and passes that through keep_whole_places(); speak_utf8() is left to the caller. Our
 * process's own variables stay as they are.
 */
#include "base/process/environment.h"

#include <unistd.h>

#include <string_view>
#include <utility>

#include "base/process/find_program.h"

namespace brask {

Environment own_environment() {
  Environment environment;
  for (char** entry = environ; entry && *entry; ++entry) {
    const std::string_view text = *entry;
    const std::size_t end = text.find('=');
    if (end != text.npos) environment.emplace(text.substr(0, end), text.substr(end + 1));
  }
  keep_whole_places(environment);
  return environment;
}

void keep_whole_places(Environment& environment) {
  for (const char* name : {"PATH", "LD_LIBRARY_PATH"}) {
    // Taken out first, so that a variable without an absolute entry ends up absent, not empty.
    const auto found = environment.extract(name);
    std::string places = found.empty() ? "" : only_whole_places(found.mapped());
    if (!places.empty()) environment[name] = std::move(places);
  }
}

void speak_utf8(Environment& environment) {
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const auto found = environment.find(name);
    if (found != environment.end() && !found->second.empty()) return;
  }
  environment["LC_CTYPE"] = "C.UTF-8";
}

}  // namespace brask
