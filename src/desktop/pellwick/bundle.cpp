/*
 * Finds the Pellwick bundle and a Node to run it with, then runs the bundle's script and returns
 * the JSON receipt it prints. run_pellwick needs the results of both searches, which its caller
 * passes in. Child processes are started through run_limited, which bounds their time and output.
 */
#include "desktop/pellwick/bundle.h"

#include <cstdlib>
#include <system_error>

#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMostOutput = 65536;  // of each stream

fs::path script_of(const fs::path& root) { return root / "bin" / "workflow.js"; }

// Running out of time, printing too much and a refusal by the system all end as PellwickCutShort.
// A program that ran but exited with an error isn't among them: its status comes back for the
// caller to judge.
Output run_limited(Command command, std::chrono::milliseconds limit) {
  try {
    return run(std::move(command), {.time = limit,
                                    .output = kMostOutput,
                                    .kill_beyond_output = true,
                                    .leave_rest_after = std::chrono::milliseconds(200)});
  } catch (const TimedOut&) {
    throw PellwickCutShort(fill_in("Pellwick command timed out after {} ms", limit.count()));
  } catch (const TooMuchOutput&) {
    throw PellwickCutShort("Pellwick command output limit exceeded");
  } catch (const std::system_error& refused) {
    throw PellwickCutShort(os_error(refused.code()));
  }
}

// What the bundle says of a failure.
std::string detail_of(const Json& receipt, const Output& output) {
  constexpr std::size_t kLongest = 2048;
  // The receipt's own error goes first, either as a text or as an object with a message. Without
  // one, the error stream is used, or the normal output if that stream is blank. The receipt is
  // null when the output wasn't JSON.
  const Json& error = receipt["error"];
  const auto told = error.object() ? error["message"].text() : error.text();
  std::string text = to_utf8(is_blank(output.errors) ? output.text : output.errors);
  text = told && !is_blank(*told) ? std::string(*told) : std::string(trim(text));
  return std::string(first_characters(text, kLongest));
}

}  // namespace

std::optional<fs::path> find_pellwick_root(const fs::path& program) {
  std::vector<fs::path> places;
  if (const char* const given = std::getenv("BRASK_PELLWICK_ROOT"); given && *given) {
    places.emplace_back(given);
  }
  const fs::path folder = program.parent_path();
  // For /opt/app/bin/brask this looks under /opt/app first and then under /opt/app/bin. The first
  // place that has the script wins, and a given root without it doesn't end the search.
  for (const fs::path& base : {folder.parent_path(), folder}) {
    places.push_back(base / "resources" / "pellwick");
    places.push_back(base / "pellwick");
  }
  for (const fs::path& place : places) {
    std::error_code error;
    if (fs::is_regular_file(script_of(place), error)) return place;
  }
  return std::nullopt;
}

std::optional<std::string> read_bundle_version(const fs::path& root) {
  return trimmed_text(readable_json(root / "bundle.json")["version"]);
}

std::optional<std::uint32_t> parse_node_major(std::string_view version) {
  version = trim(version);
  // An empty text or one of nothing but "v" makes the search return npos, which min cuts down to
  // the length. "v20.11.1" goes on as "20.11.1" and gives 20.
  version.remove_prefix(std::min(version.size(), version.find_first_not_of('v')));
  return parse_number<std::uint32_t>(version.substr(0, version.find('.')));
}

std::optional<NodeRuntime> NodeFinder::find() {
  const auto program = find_tool("node");
  if (!program) return std::nullopt;
  try {
    // Kept by path and file stamp, so a Node that has been replaced is asked for its version
    // again.
    return known_.get(*program, json_file_stamp(*program), [&] {
      const Output output = run_limited(tool(*program, {"-v"}), std::chrono::seconds(3));
      const std::string version(trim(to_utf8(output.text)));
      const auto major = parse_node_major(version);
      // There is no runtime to return here, so it throws, and the catch below turns that into "not
      // found".
      if (!output.status.success() || !major)
        throw Failure("This is no Node: " + program->string());
      return NodeRuntime{*program, version, *major};
    });
  } catch (const Failure&) {
    return std::nullopt;
  }
}

Json run_pellwick(const fs::path& root, const NodeRuntime& node,
                  const std::vector<std::string>& arguments, const Environment& environment,
                  const std::string& label, std::chrono::milliseconds limit) {
  Command command = tool(node.program, {script_of(root)});
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  // Replaces a variable of the same name that the command already has.
  for (const auto& [name, value] : environment) command.environment[name] = value;
  const Output output = run_limited(std::move(command), limit);
  Json receipt;
  std::string fault;
  try {
    receipt = parse_json(output.text);
  } catch (const JsonError& error) {
    // Kept for later, because the exit status is judged first: a failed run that printed no JSON
    // should be reported with its own words, not as a parsing error.
    fault = error.what();
  }
  if (!output.status.success()) {
    throw Failure(fill_in("Pellwick {} failed ({}): {}", label, output.status.describe(),
                          detail_of(receipt, output)));
  }
  if (!fault.empty()) throw Failure(fill_in("Invalid Pellwick {} JSON: {}", label, fault));
  const Json* const ok = receipt.find("ok");
  // "ok" decides whenever it's there, even if "success" says otherwise. Nothing but a JSON true
  // will do, so 1 or "true" is turned down, and so is a receipt with neither member.
  if ((ok ? *ok : receipt["success"]) != Json(true)) {
    throw Failure(
        fill_in("Pellwick {} was not acknowledged: {}", label, detail_of(receipt, output)));
  }
  return receipt;
}

}  // namespace brask
