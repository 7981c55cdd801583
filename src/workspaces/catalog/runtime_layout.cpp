#include "workspaces/catalog/runtime_layout.h"

#include <cstdint>
#include <string>
#include <system_error>

#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace {

struct RuntimeLayoutState {
  std::uint32_t layout_version = 1;
  std::string runtime_root;
  std::string target_kind = "local_workspace";
  std::string target_descriptor;

  static void fields(auto& f, auto& it) {
    f("layout_version", it.layout_version);
    f("runtime_root", it.runtime_root);
    f("target_kind", it.target_kind);
    f("target_descriptor", it.target_descriptor);
  }
};

}  // namespace

template struct RecordCode<RuntimeLayoutState>;

std::filesystem::path prepare_runtime_layout(const StorageRoots& roots,
                                             const std::filesystem::path& workspace) {
  const std::filesystem::path root = project_runtime_root(roots, workspace);
  bool is_new = false;
  for (const char* name :
       {"", "sessions", "request-traces", "snapshots", "snapshots/by_hash", "snapshots/metadata",
        "snapshots/baselines", "snapshots/operations", "locks", "config"}) {
    const std::filesystem::path directory = *name ? root / name : root;
    std::error_code error;
    if (std::filesystem::exists(directory, error)) continue;
    std::filesystem::create_directories(directory, error);
    if (error) {
      throw Failure(fill_in("Failed to create directory {}: {}", in_quotes(directory.string()),
                            os_error(error)));
    }
    is_new = true;
  }
  const std::filesystem::path state = root / "config/runtime_layout_state.json";
  std::error_code error;
  if (!is_new && std::filesystem::exists(state, error)) return root;
  try {
    write_json_text(state, write_record_pretty(RuntimeLayoutState{
                               .runtime_root = to_utf8(root.native()),
                               .target_descriptor = to_utf8(workspace.native()),
                           }));
  } catch (const Failure& failure) {
    throw Failure(
        fill_in("Failed to write runtime layout state '{}': {}", state.string(), failure.what()));
  }
  return root;
}

}  // namespace brask
