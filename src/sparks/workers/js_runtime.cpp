#include "sparks/workers/js_runtime.h"

#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr auto kVersionTime = std::chrono::seconds(10);
constexpr auto kInstallTime = std::chrono::minutes(2);
constexpr std::size_t kInstallOutput = 64 * 1024;

std::optional<std::string> version_of(const std::filesystem::path& program) {
  try {
    const Output output = run(tool(program, {"--version"}), {.time = kVersionTime});
    if (output.status.success()) return std::string(trim(to_utf8(output.text)));
  } catch (const std::exception&) {
    // One that doesn't answer is no runtime for us.
  }
  return std::nullopt;
}

std::string text_of(const std::string& output, bool is_cut) {
  return to_utf8(output) + (is_cut ? "\n[output truncated]\n" : "");
}

}  // namespace

std::optional<JsRuntime> find_js_runtime() {
  using enum JsRuntime::Kind;
  for (const auto& [name, kind] : {std::pair{"bun", bun}, std::pair{"node", node}}) {
    const auto program = find_tool(name);
    if (!program) continue;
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

PackageInstall install_packages(const JsRuntime& runtime, const std::filesystem::path& directory) {
  if (!std::filesystem::exists(directory / "package.json")) return {};
  Command command = runtime.kind == JsRuntime::Kind::bun ? tool("bun", {"install", "--production"})
                    : find_tool("pnpm")                  ? tool("pnpm", {"install", "--prod"})
                                                         : tool("npm", {"install", "--production"});
  command.directory = directory;
  command.never_outlives_us = true;
  try {
    const Output output = run(command, {.time = kInstallTime, .output = kInstallOutput});
    return {output.status.success(), text_of(output.text, output.text_cut),
            text_of(output.errors, output.errors_cut)};
  } catch (const TimedOut&) {
    throw Failure("install_deps failed: process timed out after 120000ms");
  } catch (const std::system_error& error) {
    throw Failure("install_deps failed: " + os_error(error.code()));
  }
}

}  // namespace brask
