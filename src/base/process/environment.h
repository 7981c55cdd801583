// The variables that a program is started with.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace brask {

using Environment = std::map<std::string, std::string>;

// Ours, as it is now, after keep_whole_places().
Environment own_environment();

// Has programs and libraries found in whole places alone, as only_whole_places() has them: any
// other, an empty one too, means the directory in which a program starts, which may be a stranger's
// project.
void keep_whole_places(Environment& environment);
// The same for a shell on another machine. It starts no program for that.
inline constexpr std::string_view kKeepWholePlaces = R"sh(
for _name in PATH LD_LIBRARY_PATH; do
  eval "_rest=\${$_name-}: $_name="
  while [ "$_rest" ]; do
    case $_rest in /*) eval "$_name=\${$_name:+\${$_name}:}\${_rest%%:*}" ;; esac
    _rest=${_rest#*:}
  done
done
PATH=${PATH:-/usr/bin:/bin}
unset _name _rest
)sh";

// Has programs take texts for UTF-8 where nothing says in which language they are, as when no
// desktop has started us: an "é" would be two odd bytes to them. For a whole environment.
void speak_utf8(Environment& environment);

}  // namespace brask
