#include "base/process/keeper.h"

#include <unistd.h>

#include <string>

#include "base/process/child.h"

namespace brask {

namespace {

// Reads which sessions begin and end. When nobody can write to it any more, it kills what is left.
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
for file in /proc/[0-9]*/stat; do
  read -r line <"$file" || continue
  set -- ${line##*) }
  process=${file#/proc/}
  case $ids in *" $4 "*) kill -KILL "${process%/stat}" ;; esac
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
void tell(const char* change, pid_t session) {
  const std::string line = change + (" " + std::to_string(session)) + "\n";
  [[maybe_unused]] const auto written = ::write(keeper().input.get(), line.data(), line.size());
}

}  // namespace

Kept::Kept() { keeper(); }

Kept::~Kept() {
  if (session_ != 0) tell("ends", session_);
}

void Kept::watch(pid_t session) {
  session_ = session;
  tell("begins", session);
}

}  // namespace brask
