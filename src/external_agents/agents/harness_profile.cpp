/*
 * Puts the bundled harness profile into the harness's directory of profiles, on this machine or,
 * through a CommandTarget, on another. find_build() finds the build and its stamp. Each install
 * compares the harness's version with what the stamp demands, and then the stamp's content with
 * that of the installed profile; equal content ends the work. Otherwise copy_profile() copies the
 * files under a lock, or packed() makes a tar stream that a remote shell unpacks. Both ways remove
 * the old stamp first and bring the new one last, so an interrupted install has no stamp and is
 * done again.
 */
#include "external_agents/agents/harness_profile.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <vector>

#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/files/readable_json.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/first_bytes.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"
#include "base/text/semantic_version.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "external_agents/agents/agent_requirements.h"
#include "external_agents/client/agent_failure.h"
#include "workspaces/files/copy_tree.h"

namespace brask {

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

// The remote scripts below have this name written out, so a change here has to be made there too.
constexpr const char* kStamp = ".marivex-bridge.json";
constexpr const char* kDirectoryVariable = "MARIVEX_DSH_PROFILE_DIR";
constexpr const char* kOldestNode = "20.12.0";
// What a build brings whole; the rest of the profile is the user's.
constexpr std::array kReplaced = {"lib", "presets", "node_modules"};

// Tells which build a profile is. It's written last, so whoever has one is complete.
struct BridgeStamp {
  // Compared for equality alone. A build that differs, whether older or newer, replaces the
  // installed one.
  std::string content;
  std::string oldest_harness;

  static void fields(auto& f, auto& it) {
    f("content", it.content, required);
    f("minDshVersion", it.oldest_harness, required);
  }
};

[[noreturn]] void fail(const std::string& text) { throw AgentFailure(AgentFault::service, text); }

// Nothing when there is none.
std::optional<BridgeStamp> read_stamp(const fs::path& profile) {
  const auto file = profile / kStamp;
  std::optional<std::string> text;
  try {
    text = read_file(file);
  } catch (const std::system_error& error) {
    fail(fill_in("Failed to read {}: {}", file.native(), os_error(error.code())));
  }
  // A missing stamp is no error here, while one that can't be read or parsed throws. The callers
  // make use of the difference: find_build() reports a missing one as an unfinished build, and the
  // local install replaces a profile in either case.
  if (!text) return std::nullopt;
  try {
    return parse_record<BridgeStamp>(*text);
  } catch (const JsonError& error) {
    fail(fill_in("Failed to parse {}: {}", file.native(), error.what()));
  }
}

// Where the application may have its resources, seen from this program.
std::vector<fs::path> usual_places() {
  std::error_code error;
  // The link leads to the real program, so the places are right however it was started. If it
  // can't be read there are no places, and find_build() says that the profile is missing.
  const fs::path program = fs::read_symlink("/proc/self/exe", error);
  if (error) return {};
  const fs::path directory = program.parent_path();
  const fs::path above = directory.parent_path();
  const fs::path resources = fs::path("resources") / "dsh-profile";
  // The first place that fits is taken, so the order is a ranking. For /opt/app/bin/app it begins
  // with /opt/app/bin/resources/dsh-profile, goes on with /opt/app/resources/dsh-profile and ends
  // with /opt/app/share/app/resources/dsh-profile.
  return {directory / resources,
          above / resources,
          above / "dsh-profile",
          above / "Resources" / resources,
          above / "Resources" / "dsh-profile",
          above / "lib" / program.filename() / resources,
          above / "share" / program.filename() / resources};
}

struct Build {
  fs::path source;
  BridgeStamp stamp;
};
Build find_build(const std::string& name) {
  std::error_code error;
  fs::path source;
  // Once the variable is set, the usual places aren't searched, even if it names no directory;
  // that ends in the failure below. The profile's name isn't compared for a chosen directory
  // either.
  if (const char* chosen = std::getenv(kDirectoryVariable)) {
    if (fs::is_directory(chosen, error)) source = chosen;
  } else {
    const auto places = usual_places();
    const auto found = std::ranges::find_if(places, [&](const fs::path& place) {
      // "profile" is a member of the stamp that BridgeStamp doesn't hold. It keeps a build of
      // another profile from being taken for this one.
      return readable_json(place / kStamp)["profile"] == name;
    });
    if (found != places.end()) source = *found;
  }
  if (source.empty()) {
    fail(
        fill_in("The DeepSeek Harness profile '{}' is not part of this installation. Set {} to a "
                "directory that has a built one.",
                name, kDirectoryVariable));
  }
  auto stamp = read_stamp(source);
  if (!stamp) {
    fail(
        fill_in("The bundled DeepSeek Harness profile at {} has no {}; it is not a finished build.",
                source.native(), kStamp));
  }
  return {std::move(source), *std::move(stamp)};
}

std::optional<SemanticVersion> version_of(std::string_view text) {
  text = trim(text);
  // Node writes "v22.1.0", which becomes "22.1.0". When the text is empty or nothing but "v",
  // find_first_not_of() gives npos, and min() brings that down to the length, since
  // remove_prefix() must not go past the end.
  text.remove_prefix(std::min(text.find_first_not_of('v'), text.size()));
  return SemanticVersion::parse(text);
}
// What isn't known isn't too old.
bool is_older(std::string_view version, std::string_view than) {
  const auto installed = version_of(version);
  const auto oldest = version_of(than);
  return installed && oldest && *installed < *oldest;
}

fs::path profiles_directory() {
  // An empty variable counts as unset, just as ${DSH_HOME:-...} does in the remote scripts.
  // Otherwise the path would be relative to the working directory.
  if (const char* own = std::getenv("DSH_HOME"); own && *own) return fs::path(own) / "profiles";
  const char* home = std::getenv("HOME");
  if (!home || !*home) {
    fail("Cannot locate the home directory that holds the DeepSeek Harness install");
  }
  return fs::path(home) / ".dsh" / "profiles";
}

void copy_profile(const fs::path& source, const fs::path& target) {
  // The stamp has to go before anything else is touched. From here to the last line the profile
  // has none, and a crash in between can't leave an old stamp on mixed files.
  fs::remove(target / kStamp);
  fs::create_directories(target);
  // Without this, files that the new build no longer has would stay in these directories. Whatever
  // else stands in the target isn't removed.
  for (const char* name : kReplaced) fs::remove_all(target / name);
  for (const auto& entry : fs::directory_iterator(source)) {
    if (entry.path().filename() != kStamp) {
      copy_path(entry.path(), target / entry.path().filename());
    }
  }
  save_for_good(target);  // the stamp says that all is there
  copy_path(source / kStamp, target / kStamp);
}

// The profile as a tar stream, with its stamp at the end.
std::string packed(const fs::path& source) {
  // The archive is held in memory, up to 1 GiB. One that is longer comes back cut, and is refused
  // below rather than sent.
  constexpr std::size_t kMost = std::size_t(1) << 30;
  std::vector<std::string> files;
  const auto complain = [&](const std::string& why) {
    fail(fill_in("Failed to package the DeepSeek Harness profile at {}: {}", source.native(), why));
  };
  try {
    for (const auto& entry : fs::recursive_directory_iterator(source)) {
      // Relative names fit the directory that tar is run in, and unpack directly below the remote
      // profile. Directories aren't listed, as tar would add their contents a second time, the
      // stamp among them.
      const fs::path file = entry.path().lexically_relative(source);
      if (!entry.is_directory() && file != kStamp) files.push_back(file);
    }
    std::ranges::sort(files);
    // Added after the sort, which would put it ahead of "lib/...", since a dot comes before the
    // letters. tar keeps the order of the list, so the stamp is unpacked last.
    files.emplace_back(kStamp);
    std::string names;
    for (const std::string& file : files) names += file + '\0';
    // The names come by the standard input, each ended by a zero byte, so that blanks and line
    // breaks in them do no harm. With -h the archive has the files that symbolic links point to,
    // not the links.
    Output output = run({.program = "tar",
                         .arguments = {"-chf", "-", "--null", "-T", "-"},
                         .directory = source,
                         .input = std::move(names)},
                        {.output = kMost});
    if (!output.status.success() || output.text_cut) complain(std::string(trim(output.errors)));
    return std::move(output.text);
  } catch (const std::system_error& error) {
    complain(os_error(error.code()));
  }
  // Not reached, because complain() throws through fail(), but the compiler can't tell that from a
  // lambda that returns nothing.
  return {};
}

std::string summary(std::string_view errors, std::string_view output) {
  constexpr std::size_t kMost = 400;
  // The errors tell more, so the output is used only when they are blank. The limit of 400 counts
  // bytes, not characters.
  const std::string words = to_utf8(trim(is_blank(errors) ? output : errors));
  return words.size() <= kMost ? words : std::string(first_bytes(words, kMost)) + "…";
}

// What the machine tells of itself, a line each: "node=v22.1.0".
std::map<std::string, std::string> read_answers(const std::string& text) {
  std::map<std::string, std::string> answers;
  for (const std::string_view each : split_lines(text)) {
    const std::string_view line = trim(each);
    // Split at the first sign, so a value may have others in it, as a path or the stamp's JSON
    // might. Lines without one, such as a greeting of the login shell, are skipped.
    const std::size_t sign = line.find('=');
    if (sign != line.npos) answers[std::string(line.substr(0, sign))] = line.substr(sign + 1);
  }
  return answers;
}

}  // namespace

// The build itself isn't needed; what counts is that find_build() throws when there is none.
void require_harness_profile(const std::string& name) { find_build(name); }

void install_harness_profile(const std::string& name) {
  const Build build = find_build(name);
  try {
    const Output output = run(agent_program("dsh", {"--version"}), {.time = 3s});
    const std::string version = first_line(output.text + "\n" + output.errors).value_or("");
    // Only a command that ended well is believed. In other cases the version stays unchecked and
    // the profile is installed all the same.
    if (output.status.success() && is_older(version, build.stamp.oldest_harness)) {
      fail(
          fill_in("DeepSeek Harness {} is older than {}, which this Marivex build requires. Update "
                  "it with `npm install -g @deepseek-ai/dsh`.",
                  version, build.stamp.oldest_harness));
    }
  } catch (const std::system_error&) {
    // It isn't there. Whoever starts it will hear that.
  } catch (const TimedOut&) {
  }
  const fs::path target = profiles_directory() / name;
  try {
    fs::create_directories(target);
    const auto alone = lock_directory(target.parent_path());  // two chats may begin at once
    try {
      // Read only while the lock is held. Of two that begin together, the second waits, then finds
      // the stamp of the first and returns without copying. The lock lasts until copy_profile() is
      // through.
      const auto installed = read_stamp(target);
      if (installed && installed->content == build.stamp.content) return;
    } catch (const AgentFailure&) {
      // One that can't be read is replaced.
    }
    copy_profile(build.source, target);
  } catch (const std::system_error& error) {
    fail(fill_in("Failed to install the DeepSeek Harness profile into {}: {}", target.native(),
                 os_error(error.code())));
  } catch (const Failure& failure) {
    fail(fill_in("Failed to install the DeepSeek Harness profile into {}: {}", target.native(),
                 failure.what()));
  }
  log(LogLevel::info, "acp",
      "Installed the bundled DeepSeek Harness profile at " + target.native());
}

// Needs two commands at most: the first asks everything at once, the second unpacks the profile.
// All checks come before the second, so a machine that is refused isn't changed.
void install_harness_profile(const std::string& name, const CommandTarget& machine,
                             const AcpClientConfig& client) {
  const Build build = find_build(name);
  const std::string launcher = shell_quote(client.command);
  // Both scripts begin with this. The client's own variables are exported first, so that a
  // DSH_HOME among them decides the directory; $HOME is left for the remote shell to fill in.
  const std::string profiles = shell_exports(client.env) +
                               "profiles=\"${DSH_HOME:-$HOME/.dsh}/profiles\"\n" +
                               "profile=\"$profiles\"/" + shell_quote(name) + "\n";
  // Turns a command that couldn't be run, or took too long, into an AgentFailure. One that ran and
  // ended with an error comes back as it is, and the caller has to look at its status.
  const auto ask = [&](const std::string& script, const std::string& input, Duration limit,
                       const std::string& complaint, const std::string& too_late) {
    try {
      return machine.run(in_user_shell(script), input, limit);
    } catch (const TimedOut&) {
      fail(too_late);
    } catch (const Failure& failure) {
      fail(complaint + ": " + failure.what());
    }
  };

  const std::string no_look = "Failed to inspect the DeepSeek Harness install on the remote host";
  // Each answer is printed even if its command fails, and is then empty. read_answers() goes by
  // lines, hence the "head -n 1" and, for the stamp, the removal of its line breaks.
  const Output told = ask(profiles + "launcher=" + launcher + R"sh(
printf 'launcher=%s\n' "$(command -v "$launcher" 2>/dev/null | head -n 1)"
printf 'version=%s\n' "$("$launcher" --version 2>&1 | head -n 1)"
printf 'node=%s\n' "$(node --version 2>/dev/null | head -n 1)"
printf 'stamp=%s\n' "$(cat "$profile"/.marivex-bridge.json 2>/dev/null | tr -d '\n\r')"
)sh",
                          "", 30s, no_look, no_look + ": Command timed out");
  if (!told.status.success()) fail(no_look + ": " + summary(told.errors, told.text));
  auto answers = read_answers(told.text);
  // Asked first, because without a launcher the answer for the version is only the shell's
  // complaint.
  if (answers["launcher"].empty()) {
    fail(fill_in(
        "DeepSeek Harness is not installed on the remote host: `{}` is not on the login "
        "shell's PATH. Install it there with `npm install -g @deepseek-ai/dsh`; Marivex ships "
        "the bridge, not the harness.",
        client.command));
  }
  // "v18.19.0" is refused, as 18 is less than 20. An empty answer, from a machine where node isn't
  // found, is let through.
  if (is_older(answers["node"], kOldestNode)) {
    fail(fill_in(
        "The remote host runs Node {}, and DeepSeek Harness needs at least {} to start (its "
        "own toolchain targets Node 22 LTS). Install a newer Node on that host, then start "
        "the session again.",
        answers["node"], kOldestNode));
  }
  if (is_older(answers["version"], build.stamp.oldest_harness)) {
    fail(fill_in(
        "The remote host runs DeepSeek Harness {}, which is older than {}, the version this "
        "Marivex build requires. Update it there with `npm install -g @deepseek-ai/dsh`.",
        answers["version"], build.stamp.oldest_harness));
  }
  try {
    // Without a stamp the answer is empty, which is no JSON. The exception then leads on to the
    // install, as does a stamp that is damaged.
    if (parse_record<BridgeStamp>(answers["stamp"]).content == build.stamp.content) return;
  } catch (const JsonError&) {
  }

  const std::string no_install =
      "Failed to install the DeepSeek Harness profile on the remote host";
  // The same order as in copy_profile(): the stamp goes first and arrives last. "set -e" stops at
  // the first step that fails, and through exec the exit status is tar's own.
  const Output installed =
      ask(profiles + R"sh(set -e
mkdir -p "$profile"
rm -f "$profile"/.marivex-bridge.json
rm -rf "$profile"/lib "$profile"/presets "$profile"/node_modules
exec tar -xf - -C "$profile"
)sh",
          packed(build.source), 180s, no_install,
          "Timed out installing the DeepSeek Harness profile on the remote host");
  if (installed.status.success()) return;
  const std::string why = summary(installed.errors, "");
  fail(fill_in("{} (exit {}){}", no_install, installed.status.code, why.empty() ? "" : ": " + why));
}

}  // namespace brask
