/*
 * Answers the same questions for another machine, by putting together shell scripts that the
 * workspace runs there and taking their output apart. Lists come back as records that end with a
 * zero byte, since names can hold line breaks. Every script goes through ask(), which remembers
 * answers by the text of the script, so the same question is sent once. Lists are limited by their
 * number of records and not by computing time, as the work is done elsewhere.
 */
#include <algorithm>
#include <map>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/surroundings.h"
#include "base/git/run_git.h"
#include "base/text/letters.h"
#include "base/text/shell_quote.h"

namespace brask {

namespace {

using std::filesystem::path;

// After "&&" nothing runs in a wrong directory when this one is missing. "cd" can print where it
// went, which would otherwise mix with the answer.
std::string in_directory(const path& directory) {
  return "cd -- " + shell_quote(directory.native()) + " >/dev/null && ";
}

// A pattern as a shell has to be given it, so that nothing else in it means anything.
std::string shell_pattern(const std::string& pattern) {
  std::string text;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    // A backslash makes the next character an ordinary one and is dropped itself. So "a\*b*"
    // becomes an "a", a quoted star, a "b" and a star that still matches anything. A backslash at
    // the very end stands for itself.
    const bool is_escaped = pattern[i] == '\\' && i + 1 < pattern.size();
    const char c = pattern[i += is_escaped];
    const bool is_sign =
        !is_escaped &&
        (std::string_view("*?[]{},!^").find(c) != std::string::npos || (c == '~' && i == 0));
    const bool is_plain =
        is_letter_or_digit(c) || std::string_view("/.-_:=").find(c) != std::string_view::npos;
    // Quoting character by character works because a shell joins pieces that touch into one word.
    text += is_sign || is_plain ? std::string(1, c) : shell_quote(std::string_view(&c, 1));
  }
  return text;
}

class SurroundingsElsewhere : public Surroundings {
 public:
  explicit SurroundingsElsewhere(WorkspacePort& workspace) : workspace_(workspace) {}

  bool are_here() const override { return false; }

  Environment environment() const override {
    const auto& home = ask("printf %s \"$HOME\"");
    // Only HOME is known for sure here, and only when it is an absolute path. Otherwise no
    // variable is.
    return home && home->starts_with('/') ? Environment{{"HOME", *home}} : Environment();
  }

  // "readlink" runs in the directory, so what leads through its own process leads where the command
  // would come to.
  std::vector<Surroundings::Place> look_at(const std::vector<path>& files,
                                           const path& directory) const override {
    if (files.empty()) return {};
    // The line may only make its directory.
    std::string script = "cd -- " + shell_quote(directory.native()) + " >/dev/null 2>&1; for f in";
    for (const path& file : files) script += " " + shell_quote(file.native());
    // Each record is a letter for the kind and then the real path, such as "d/srv/app". Tests
    // follow links, so a link that leads nowhere gets "-".
    script += R"sh(; do
  if [ -d "$f" ]; then kind=d; elif [ -f "$f" ]; then kind=f; elif [ -e "$f" ]; then kind=e; else kind=-; fi
  printf '%s%s\0' $kind "$(readlink -f -- "$f")"
done)sh";
    const auto& found = ask(script);
    const auto answers = split_records(found ? *found : std::string_view());
    std::vector<Place> places;
    for (std::size_t i = 0; i < files.size(); ++i) {
      // When the numbers differ, nobody knows which answer belongs to which file. All of them then
      // count as belonging to a process, so none is taken for what the command would find.
      Place place{.file = files[i], .is_of_process = answers.size() != files.size()};
      if (!place.is_of_process) {
        const char kind = answers[i][0];
        place.is_directory = kind == 'd';
        place.is_file = kind == 'f';
        const std::string_view real = answers[i].substr(1);
        // "/proc/" has six characters, so real[6] is the first one behind it. A digit there begins
        // the number of a process, as in "/proc/12/environ", unlike in "/proc/cpuinfo".
        place.is_of_process = real.starts_with("/proc/") && real[6] >= '0' && real[6] <= '9';
        // "readlink -f" can print a path even if its last part doesn't exist, so the path is only
        // taken when something is there.
        if (kind != '-') place.real = real;
      }
      places.push_back(std::move(place));
    }
    return places;
  }

  std::optional<std::vector<path>> matching(
      const std::vector<std::string>& patterns) const override {
    constexpr std::size_t kMost = 20'000;
    // The patterns stand unquoted in the loop, so the shell there expands them. One that matches
    // nothing usually stays as it is and comes back as a name.
    std::string script = "for f in";
    for (const std::string& pattern : patterns) script += " " + shell_pattern(pattern);
    script += "; do printf '%s\\0' \"$f\"; done";
    // Not every shell knows braces.
    if (script.find('{') != script.npos) script = "bash -c " + shell_quote(script);
    const auto& found = ask(script);
    const auto names = split_records(found ? *found : std::string_view());
    if (!found || names.size() > kMost) return std::nullopt;
    return std::vector<path>(names.begin(), names.end());
  }

  // No more than anybody waits for. Names can have several lines, so each ends with a zero.
  bool walk(const path& directory, const search::WalkOptions& options,
            const Visitor& visitor) const override {
    constexpr std::size_t kMost = 40'000;
    const std::string find =
        options.hidden ? "find . " : "find . -name '.?*' -prune -o ";  // "." itself is none
    std::string files = find + "-type f -print0";
    // Whoever keeps to the rules in ".gitignore" is ripgrep, which knows best.
    if (options.respect_ignore) {
      files = "if command -v rg >/dev/null; then rg --no-config --no-messages --files -0" +
              std::string(options.hidden ? " --hidden" : "") + "; else " + files + "; fi";
    }
    // Each link gives two records, its name and then the kind with the target, such as
    // "./linked/settings" and "f/w/.env".
    const std::string links = options.links ? find + R"sh(-type l -exec sh -c '
for f; do
  if [ -d "$f" ]; then kind=d; else kind=f; fi
  printf "%s\0%s\0" "$f" "$kind$(readlink -f -- "$f")"
done' sh {} +)sh"
                                            : "";
    // Swapping both signs makes each record one line for "head", even if a name has a line break
    // in it. The second swap puts everything back.
    const std::string swap = " | tr '\\n\\0' '\\0\\n'";  // "head" counts lines
    // The answer has the real directory first, then the files, a blank record, and the pairs for
    // links. The line break before "}" ends the last command whether or not there are links; a ";"
    // would be a syntax error after the one before it when there are none.
    const auto& found = ask(in_directory(directory) + "{ printf '%s\\0' \"$(pwd -P)\"; " + files +
                            "; printf '\\0'; " + links + "\n} 2>/dev/null" + swap + " | head -n " +
                            std::to_string(kMost) + swap);
    if (!found) return false;
    const auto names = split_records(*found);
    if (names.empty()) return false;
    // For the root this is blank, or paths would begin with "//".
    const std::string top = names[0] == "/" ? "" : std::string(names[0]);
    // No file has a blank name, so the first blank record ends the files.
    const auto end_of_files = std::find(names.begin() + 1, names.end(), "");
    const auto visit = [&](std::string_view name, const Link* link) {
      if (name.starts_with("./")) name.remove_prefix(2);
      const std::string file = top + "/" + std::string(name);
      // With "/w" as the top, "./src/a" becomes "/w/src/a", and the part from the third character
      // on is "src/a". That view points into `file`, so it holds only during the call.
      return visitor({file, std::string_view(file).substr(top.size() + 1)}, link);
    };
    for (auto name = names.begin() + 1; name != end_of_files; ++name) {
      if (!visit(*name, nullptr)) return true;
    }
    // `name` stands one record before each pair, at first on the blank one. Asking for more than
    // two left makes sure of both records, so a pair that "head" has cut in half is left out.
    for (auto name = end_of_files; names.end() - name > 2; name += 2) {
      const Link link{name[2].substr(1), name[2].starts_with('d')};
      if (!visit(name[1], &link)) return true;
    }
    // A full count means that "head" may have cut something off.
    return names.size() < kMost;
  }

  // Not by asking git: within ".git" it knows of no working tree, but shows its files all the same.
  std::optional<path> top_of_tree(const path& directory) const override {
    path place = look_at({directory}, "/")[0].real;
    if (place.empty()) place = directory.lexically_normal();
    std::vector<path> marks = {place / ".git"};
    // From "/a/b" this collects "/a/b/.git", "/a/.git" and "/.git". One script asks for all of
    // them, and the first that exists belongs to the innermost tree.
    for (; place.has_relative_path(); marks.push_back(place / ".git")) place = place.parent_path();
    const auto places = look_at(marks, "/");
    const auto mark =
        std::ranges::find_if(places, [](const Place& it) { return !it.real.empty(); });
    return mark == places.end() ? std::nullopt : std::optional(mark->file.parent_path());
  }

  std::optional<std::string> git(const path& directory, std::vector<std::string> arguments,
                                 const std::string& input,
                                 const std::string& sieve) const override {
    std::string script = in_directory(directory) + "{ ";
    if (!input.empty()) script += "printf %s " + shell_quote(input) + " | ";
    // Git must not wait for a password, rewrite its index on the side or fetch anything through a
    // protocol. Its messages stay in English whatever the machine is set to.
    script +=
        "GIT_TERMINAL_PROMPT=0 GIT_OPTIONAL_LOCKS=0 GIT_ALLOW_PROTOCOL=none LC_ALL=C git "
        "--no-pager";
    for (const std::string& argument : git_command("", std::move(arguments)).arguments) {
      script += " " + shell_quote(argument);
    }
    // A 1 counts as an answer, since "git grep" ends with it when it finds nothing.
    return ask(script + sieve + "; [ $? -le 1 ]; }");
  }

  std::optional<std::string> output_of(const std::string& line,
                                       const path& directory) const override {
    Environment environment;
    forbid_foreign_programs(environment);
    // The settings are exported because an assignment in front of the line would only reach its
    // first command.
    std::string script = in_directory(directory) + "export";
    for (const auto& [name, value] : environment) script += " " + name + "=" + shell_quote(value);
    return ask(script + "; " + without_foreign_programs(line));
  }

 private:
  // The answer is returned by reference and callers keep views into it. That holds while others
  // are added, because a std::map doesn't move its entries. Failures are remembered too, but when
  // look_around() throws, nothing is stored and the next call asks again.
  const std::optional<std::string>& ask(const std::string& script) const {
    const auto known = answers_.find(script);
    if (known != answers_.end()) return known->second;
    return answers_.emplace(script, workspace_.look_around(script)).first->second;
  }

  WorkspacePort& workspace_;
  mutable std::map<std::string, std::optional<std::string>> answers_;
};

}  // namespace

std::shared_ptr<const Surroundings> surroundings_of(WorkspacePort& workspace) {
  if (workspace.is_remote()) return std::make_shared<SurroundingsElsewhere>(workspace);
  return surroundings_here();
}

}  // namespace brask
