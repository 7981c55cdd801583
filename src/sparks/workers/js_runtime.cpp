/*
 * Looks for a Bun or Node that really answers, describes it as JSON, and installs a directory's
 * packages with a package manager that fits it. The search asks the usual tool lookup first and
 * the user's own directories after that, and takes a program only once it has told its version.
 * The runtime found is then what an install goes by: its kind decides on the package manager, and
 * its directory leads the PATH given to that. Nothing is kept here, so each search starts programs
 * again.
 */
#include "sparks/workers/js_runtime.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/host_calls/host_call.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr auto kVersionTime = std::chrono::seconds(10);
constexpr auto kInstallTime = std::chrono::minutes(2);
constexpr std::size_t kInstallOutput = 64 * 1024;

// Where installers and version managers put programs for one user. Most of them say so only to
// shells with a terminal, so no PATH that we know of has these.
Directories users_directories() {
  // Without a home the paths below would be relative to wherever we run, so a missing or empty one
  // gives no directories.
  const char* home = std::getenv("HOME");
  if (!home || !*home) return {};
  const fs::path own = home;
  Directories all = {own / ".bun/bin", own / ".volta/bin", own / ".local/bin", own / ".cargo/bin",
                     own / ".asdf/shims"};
  for (const auto root : {".nvm/versions/node", ".fnm/node-versions",
                          "Library/Application Support/fnm/node-versions"}) {
    Directories versions;
    // With an error code the iterator doesn't throw for a directory that isn't there: it is at its
    // end at once, and the loop has nothing to do.
    std::error_code unreadable;
    for (const auto& version : fs::directory_iterator(own / root, unreadable)) {
      versions.push_back(version.path() / "bin");
    }
    // The latest first: "v20" comes after "v9".
    std::ranges::sort(versions, [](const fs::path& one, const fs::path& other) {
      return ::strverscmp(one.c_str(), other.c_str()) > 0;
    });
    add_new(all, versions);
  }
  return all;
}

std::optional<std::string> version_of(const fs::path& program) {
  try {
    const Output output = run(tool(program, {"--version"}), {.time = kVersionTime});
    if (output.status.success()) return std::string(trim(to_utf8(output.text)));
  } catch (const std::exception&) {
    // One that doesn't answer is no runtime for us.
  }
  return std::nullopt;
}

}  // namespace

std::optional<JsRuntime> find_js_runtime() {
  using enum JsRuntime::Kind;
  for (const auto& [name, kind] : {std::pair{"bun", bun}, std::pair{"node", node}}) {
    auto program = find_tool(name);
    if (!program) program = find_program(name, users_directories());
    if (!program) continue;
    // A program that is found but doesn't answer ends the search for its name. The loop then goes
    // on from Bun to Node.
    if (auto version = version_of(*program)) return JsRuntime{*program, *std::move(version), kind};
  }
  return std::nullopt;
}

Json describe(const std::optional<JsRuntime>& runtime) {
  if (!runtime) return {{"available", false}};
  return {{"available", true},
          {"kind", runtime->kind == JsRuntime::Kind::bun ? "bun" : "node"},
          {"version", runtime->version},
          {"path", to_utf8(runtime->program.string())}};
}

PackageInstall install_packages(const JsRuntime& runtime, const fs::path& directory) {
  if (!fs::exists(directory / "package.json")) return {};
  const bool is_bun = runtime.kind == JsRuntime::Kind::bun;
  Command command = tool(is_bun ? "bun" : "npm", {"install", "--production"});
  // Its package managers lie beside the runtime, and look for it themselves.
  Directories places = {runtime.program.parent_path()};
  add_new(places, split_search_path(command.environment["PATH"]));
  command.environment["PATH"] = join_search_path(places);
  // Looked for in the same places that the child gets as its PATH, so pnpm is chosen only where
  // one has been found there.
  if (!is_bun && find_program("pnpm", places)) {
    command.program = "pnpm";
    command.arguments = {"install", "--prod"};
  }
  command.directory = directory;
  command.never_outlives_us = true;
  try {
    const Output output = run(command, {.time = kInstallTime, .output = kInstallOutput});
    // An install that ran and failed is no exception: the caller gets success = false and both
    // texts.
    return {output.status.success(), program_text(output.text, output.text_cut),
            program_text(output.errors, output.errors_cut)};
  } catch (const TimedOut&) {
    // The number is kInstallTime in milliseconds, 2 * 60 * 1000, and has to change with it.
    throw Failure("install_deps failed: process timed out after 120000ms");
  } catch (const std::system_error& error) {
    throw Failure("install_deps failed: " + os_error(error.code()));
  }
}

}  // namespace brask
