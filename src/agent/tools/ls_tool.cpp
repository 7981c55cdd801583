/*
 * Lists one workspace directory for the agent, as a text with one entry a line and as structured
 * data made from the same entries, so the two agree.
 */
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class LsTool final : public KernelTool {
 public:
  std::string name() const override { return "Ls"; }
  std::string description() const override {
    return "List files and subdirectories inside a workspace directory.";
  }
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "path": {"type": "string",
                 "description": "Directory path (defaults to workspace root `.`)."}
      },
      "additionalProperties": false
    })");
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    return {std::string(arguments["path"].text().value_or("."))};
  }
  std::string display_description(const Json& arguments) const override {
    return "List " + std::string(arguments["path"].text().value_or("."));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // An absent or blank path means the workspace root, and so do null arguments: nothing here
    // insists on an object.
    const std::string path = trimmed_text(arguments["path"]).value_or(".");
    // The label goes in front of the message when the directory can't be read, as in `Ls x: I/O
    // error: No such file or directory`.
    const auto entries =
        in_workspace("Ls " + path, [&] { return context.workspace.read_dir(path); });
    std::string text;
    for (const auto& entry : entries) {
      if (!text.empty()) text += '\n';
      text += entry.name;
      // A directory gets a slash and no size, a file its bytes: `b/`, then `c (3 B)`.
      text += entry.is_dir ? "/" : " (" + std::to_string(entry.size_bytes) + " B)";
    }
    // Without this the answer for an empty directory would be an empty text.
    if (entries.empty()) text = path + " is empty.";
    return {.text = std::move(text),
            .structured = Json{{"path", path}, {"entries", to_json(entries)}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> ls_tool() { return std::make_shared<LsTool>(); }

}  // namespace brask
