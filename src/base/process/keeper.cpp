#include "base/process/keeper.h"

#include <unistd.h>

#include <atomic>

#include "base/process/child.h"

namespace brask {

namespace {

// Reads which sessions begin and end. When nobody can write to it any more, it kills what is left.
// One that was just starting has told nobody its id, and may not run its program yet. What starts
// further processes while the keeper looks is found the next time, until there is none; a process
// that the system can't end right now must not keep it busy for ever.
constexpr const char* kScript = R"(
exec 2>/dev/null
ids=" "
start=" "
while read -r change id; do
  case $change in
    starts) start="$start$id " ;;
    started) start="${start%% $id *} ${start#* $id }" ;;
    begins) ids="$ids$id " ;;
    ends) ids="${ids%% $id *} ${ids#* $id }" ;;
  esac
done
# "12 (name) S parent group session" becomes "session". The first process of it may have ended.
session='s|^[0-9]* (.*) [^ ]* [0-9]* [0-9]* \([0-9]*\) .*|\1|p'
[ "$start" = " " ] || sleep 0.1
for id in $start; do
  for file in $(grep -lzxF "BRASK_KEEPER_START=$id" /proc/[0-9]*/environ); do
    ids="$ids$(sed -n "$session" "${file%environ}stat") "
  done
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

// So short a line is written at once and whole. If somebody has killed the keeper, we end what we
// start all the same, unless we are killed as well.
void tell(const char* change, const std::string& id) {
  const std::string line = std::string(change) + " " + id + "\n";
  [[maybe_unused]] const auto written = ::write(keeper().input.get(), line.data(), line.size());
}

}  // namespace

Kept::Kept() {
  static std::atomic<unsigned> starts;
  start_ = std::to_string(::getpid()) + "." + std::to_string(++starts);
  tell("starts", start_);
}

Kept::~Kept() {
  if (!start_.empty()) tell("started", start_);
  if (session_ != 0) tell("ends", std::to_string(session_));
}

void Kept::watch(pid_t session) {
  session_ = session;
  tell("begins", std::to_string(session));
  tell("started", std::exchange(start_, ""));
}

}  // namespace brask
