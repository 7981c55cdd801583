/*
 * Tells whether a path exists, whether it is a directory and how large a file is, without reading
 * its content. A single call to the workspace gives the answer, once as a line of text and once as
 * structured details.
 */
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/schema.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class FileStatsTool final : public KernelTool {
 public:
  std::string name() const override { return "FileStats"; }
  std::string description() const override {
    return "Inspect file or directory metadata (existence, kind, byte size).";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"path", described(kText, "Workspace-relative or absolute path.")}}, {"path"});
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  // Without a path in the call this gives an empty one; execute asks for a path before it looks
  // anything up.
  std::vector<std::string> paths_read(const Json& arguments) const override {
    return {std::string(arguments["path"].text().value_or(""))};
  }
  std::string display_description(const Json& arguments) const override {
    return "Stat " + std::string(arguments["path"].text().value_or("path"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string path = required_path(arguments, name(), context);
    const auto stat =
        in_workspace("FileStats " + path, [&] { return context.workspace.stat(path); });
    // A path where nothing exists is a normal answer and not an error. This is tested first, since
    // kind and size say nothing about a missing file.
    const std::string kind = !stat.exists  ? "does not exist"
                             : stat.is_dir ? "directory"
                                           : "file (" + std::to_string(stat.size_bytes) + " bytes)";
    return {.text = path + ": " + kind,
            .structured = Json{{"path", path}, {"stat", to_json(stat)}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> file_stats_tool() { return std::make_shared<FileStatsTool>(); }

}  // namespace brask
