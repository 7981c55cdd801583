/*
 * Writes a whole file for the model and reports whether it was created or overwritten, with its
 * size. The path is settled first and the content checked next, so bad arguments are refused
 * before the file is touched. The write itself, and telling the session of the change, are left to
 * write_and_tell().
 */
#include <algorithm>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/schema.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class WriteTool final : public KernelTool {
 public:
  std::string name() const override { return "Write"; }
  std::string description() const override {
    return "Create a new file or overwrite an existing file in the workspace with UTF-8 content. "
           "Parent directories are created automatically.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"path", described(kText, "Workspace-relative or absolute file path.")},
                    {"content", described(kText, "Full UTF-8 file contents to write.")}},
                   {"path", "content"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    return write_intent(arguments);
  }
  std::string display_description(const Json& arguments) const override {
    // There is no workspace to ask here, so this shows the path as the model gave it, spaces
    // included.
    return "Write " + std::string(path_argument(arguments).value_or("file"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string path = required_path(arguments, name(), context);
    const auto content = arguments["content"].text();
    // An empty text is fine and empties the file; only a missing `content` or one that isn't a
    // text is refused.
    if (!content) refuse("Write requires `content`");
    // What comes back is the state before the write: if it had content, a file was overwritten.
    const bool existed = in_workspace("Write " + path, [&] {
                           return write_and_tell(context, path, *content);
                         }).content.has_value();

    // A last line without a line end counts too: "a\nb" has one '\n' and gives 2, "a\n" gives 1
    // and an empty text 0.
    const std::size_t lines = std::ranges::count(*content, '\n') +
                              (!content->empty() && !content->ends_with('\n') ? 1 : 0);
    return {
        .text = (existed ? "Overwrote " : "Created ") + path + " (" + std::to_string(lines) +
                " lines, " + std::to_string(content->size()) + " bytes).",
        .structured = Json{
            {"path", path}, {"created", !existed}, {"lines", lines}, {"bytes", content->size()}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> write_tool() { return std::make_shared<WriteTool>(); }

}  // namespace brask
