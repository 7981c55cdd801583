/*
 * Deletes one file from the workspace and reports the change. The file's state is taken before
 * anything else, since it can't be had once the file is gone, and is handed on only after the
 * removal. In between, the call is checked against that state, and hopeless calls are turned down
 * early.
 */
#include <filesystem>
#include <system_error>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "agent/workspace/written_path.h"
#include "base/json/schema.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class DeleteTool final : public KernelTool {
 public:
  std::string name() const override { return "Delete"; }
  std::string description() const override { return "Delete a file from the workspace."; }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"path", described(kText, "Workspace-relative or absolute file path to delete.")}},
        {"path"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    // Without a usable path the intent still exists, with an empty one; execute is what insists on
    // a path.
    return {DeletePathIntent{std::string(path_argument(arguments).value_or(""))}};
  }
  std::string display_description(const Json& arguments) const override {
    return "Delete " + std::string(path_argument(arguments).value_or("file"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string path = required_path(arguments, name(), context);
    FileState before = file_state(context, path);
    require_as_read(context, path, before);
    // A link goes without the file that it names.
    if (const auto root = context.workspace.root().here()) {
      std::error_code error;
      // Fails for whatever isn't a link, so an error here only means that `link` stays unset. The
      // target is kept as written, not resolved.
      const auto target = std::filesystem::read_symlink(written_path(*root, path), error);
      if (!error) before.link = target.native();
      // Before the user is asked.
      const auto found = context.workspace.stat(path);
      // A link passes whatever it names, be it a directory or nothing at all, because only the
      // link itself goes.
      if (!before.link && (found.is_dir || !found.exists)) {
        throw ToolError(ToolError::Kind::failed,
                        "Delete " + path +
                            (found.is_dir ? ": it's a directory, which only a command removes"
                                          : ": I/O error: No such file or directory"));
      }
    }
    in_workspace("Delete " + path, [&] { context.workspace.remove_file(path); });
    // `before` is moved away here, so nothing may use it afterwards. The empty last member stands
    // for a file that no longer exists.
    context.changed_file({path, std::move(before), {}});
    return {.text = "Deleted " + path + ".", .structured = Json{{"path", path}, {"deleted", true}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> delete_tool() { return std::make_shared<DeleteTool>(); }

}  // namespace brask
