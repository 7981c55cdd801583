/*
 * Puts together shell scripts that a target runs and turns their printed lines into facts by name.
 * look_at_machine() sends the general script, with the workspace part when there is one, and
 * read_facts() reads "name=value" lines from such output. ask_dispatch_client() calls the program
 * found there and cuts off what the shell printed before its answer.
 */
#include "remote/dispatch/machine_facts.h"

#include "base/crypto/random.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kMachine = R"sh(LC_ALL=C
export LC_ALL
printf 'os=%s\n' "$(uname -s 2>/dev/null)"
printf 'arch=%s\n' "$(uname -m 2>/dev/null)"
printf 'home=%s\n' "$HOME"
for cli in "$HOME/.local/bin/marivex" "$HOME/.local/bin/brask" \
  "$(command -v marivex 2>/dev/null)" "$(command -v brask 2>/dev/null)"; do
  [ -n "$cli" ] && [ -x "$cli" ] && break
  cli=
done
printf 'cli=%s\n' "$cli"
)sh";

// Git starts no program that the repository's own settings name: anybody may have written them.
constexpr std::string_view kWorkspace = R"sh(
export GIT_ALLOW_PROTOCOL=none
git() {
  command git -c safe.bareRepository=explicit -c core.fsmonitor=false -c status.renames=false "$@"
}
if [ -e "$ws" ]; then echo ws_exists=1; fi
if [ -d "$ws" ]; then
  echo ws_is_dir=1
  said=$(git -C "$ws" rev-parse --is-inside-work-tree 2>&1)
  case "$said" in
    true)
      echo ws_is_git=1
      printf 'ws_branch=%s\n' "$(git -C "$ws" symbolic-ref --short HEAD 2>/dev/null ||
        git -C "$ws" rev-parse --short HEAD 2>/dev/null)"
      filters=$(git -C "$ws" config --name-only --get-regexp '^filter\..*\.(clean|process|required)$')
      # By a name with "=" in it older versions would switch off another one.
      case "$filters" in
        *=*) ;;
        *)
          GIT_CONFIG_PARAMETERS=$(printf '%s\n' "$filters" | sed "s/'/'\\\\''/g; s/..*/'&='/")
          export GIT_OPTIONAL_LOCKS=0 GIT_CONFIG_PARAMETERS
          changes=$(git -C "$ws" status --porcelain --ignore-submodules=dirty 2>/dev/null | head -n 1)
          if [ -n "$changes" ]; then echo ws_dirty=1; else echo ws_dirty=0; fi ;;
      esac ;;
    *'dubious ownership'*)
      echo ws_is_git=1
      echo ws_trust_required=1 ;;
  esac
fi
)sh";

}  // namespace

const std::string& MachineFacts::operator[](std::string_view name) const {
  // Unlike the operator of std::map, this adds nothing for an unknown name, so it works on const
  // facts. The shared empty string has to be static, since a reference to it is returned.
  static const std::string none;
  const auto found = find(name);
  return found == end() ? none : found->second;
}

MachineFacts read_facts(std::string_view text) {
  MachineFacts facts;
  const std::string valid = to_utf8(text);
  for (const std::string_view line : split_lines(valid)) {
    // Only the first "=" divides, so "ws_branch=a=b" gives the value "a=b". Lines without one are
    // skipped, and of two lines with one name the later wins.
    const std::size_t equals = line.find('=');
    if (equals == line.npos) continue;
    facts.insert_or_assign(std::string(trim(line.substr(0, equals))),
                           std::string(trim(line.substr(equals + 1))));
  }
  return facts;
}

Output look_at_machine(const CommandTarget& target, const std::string& workspace) {
  std::string script(kMachine);
  if (!is_blank(workspace)) {
    // Quoting keeps a path with spaces or quotes a single word. kWorkspace begins with a line
    // break, which ends the assignment.
    script.append("ws=").append(shell_quote(trim(workspace))).append(kWorkspace);
  }
  // Without the last line, the status would be that of whichever test came last.
  return target.run(script + "exit 0");
}

Output ask_dispatch_client(const CommandTarget& target, const std::string& client,
                           const std::string& method, const std::string& request, Duration time) {
  // A new random mark for each call can't be mistaken for something that a greeting says.
  const std::string mark = "brask-answer-" + new_hex_id();
  Output output =
      target.run("echo " + mark + "\n" + shell_quote(client) + " dispatch " + shell_quote(method),
                 request, time);
  const std::size_t begin = output.text.find(mark + "\n");
  // The line break after the mark goes too, hence the 1. Without a mark the output stays whole, so
  // that an error can still be read.
  if (begin != output.text.npos) output.text.erase(0, begin + mark.size() + 1);
  return output;
}

}  // namespace brask
