#include "base/process/keeper.h"

#include <unistd.h>

#include <cstdio>

#include "base/process/child.h"

namespace brask {

namespace {

// Reads which sessions begin and end. When nobody can write to it any more, it kills what is left.
// What starts further processes while the keeper looks is found the next time, until there is none;
// a process that the system can't end right now must not keep it busy for ever.
constexpr const char* kScript = R"(
exec 2>/dev/null
ids=" "
while read -r change id; do
  case $change in
    begins) ids="$ids$id " ;;
    ends) ids="${ids%% $id *} ${ids#* $id }" ;;
  esac
done
[ "$ids" != " " ] || exit 0
# Most have stayed in the first group. It ends at once, also when there is no room for a new process.
for id in $ids; do kill -KILL "-$id"; done
# "12 (name) S parent group session" becomes "12/session". The shell itself would read byte by byte,
# which takes too long where there are many processes, and sed stop at one that ends meanwhile.
living='s|^\([0-9]*\) (.*) [^Z] [0-9]* [0-9]* \([0-9]*\) .*|\1/\2|p'
looks=0
found=yes
while [ "$found" ] && [ $looks -lt 100 ]; do
  found=
  for each in $(cat /proc/[0-9]*/stat | sed -n "$living"); do
    case $ids in *" ${each#*/} "*) kill -KILL "${each%/*}" && found=yes ;; esac
  done
  looks=$((looks + 1))
  [ $looks -lt 5 ] || sleep 0.1
done
)";

// Lasts as long as our process, and is needed to its very end.
const Child& keeper() {
  static const Child& it = *new Child(
      {.program = "/bin/sh", .arguments = {"-c", kScript}, .directory = "/", .pipe_input = true});
  return it;
}

}  // namespace

void start_keeper() { keeper(); }

// So short a line is written at once and whole. If somebody has killed the keeper, we end what we
// start all the same, unless we are killed as well.
void tell_keeper(const char* change, pid_t session) {
  char line[32];
  const int size = std::snprintf(line, sizeof(line), "%s %d\n", change, session);
  [[maybe_unused]] const auto told =
      ::write(keeper().input.get(), line, static_cast<std::size_t>(size));
}

}  // namespace brask
