/*
 * Finds files by a name pattern, below a directory if one is given. The arguments are checked
 * first, and the search itself is done by the workspace, which gets the limit and the permission
 * policy along with the pattern. The answer lists one path on each line, followed by notes where
 * the list may be incomplete.
 */
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "agent/workspace/glob_pattern.h"
#include "base/json/schema.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Whether it is fit for a search. A path that is left out is.
bool is_path_valid(const Json& arguments) {
  if (!arguments.find("path")) return true;
  // A path that is given must be a text with something in it, and must have no null byte, which
  // would end it early in system calls.
  const auto path = trimmed_text(arguments["path"]);
  return path && path->find('\0') == path->npos;
}

class GlobTool final : public KernelTool {
 public:
  std::string name() const override { return "Glob"; }
  std::string description() const override {
    return "Find files under optional `path` matching a relative glob pattern (e.g. `**/*.rs`, "
           "`src/**/*.tsx`). Respects `.gitignore`.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"pattern", described(kText,
                               "Glob relative to `path` (default: workspace root). Never put an "
                               "absolute path here.")},
         {"path", described(kText,
                            "Optional subdirectory or file path to restrict the search. Results "
                            "are workspace-relative.")},
         {"max_results", described(number(1, 1000), "Maximum paths to return (default 200).")}},
        {"pattern"});
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    const auto path = trimmed_text(arguments["path"]);
    // No permission is asked for a search from the root, nor for an unfit path, since execute
    // refuses that one before any search.
    if (!path || !is_path_valid(arguments)) return {};
    return {ReadPathIntent{*path}};
  }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    // Without a path the whole workspace is read, which `.` stands for.
    return {trimmed_text(arguments["path"]).value_or(".")};
  }
  std::string display_description(const Json& arguments) const override {
    return "Find files matching " + std::string(arguments["pattern"].text().value_or("*"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const auto pattern = trimmed_text(arguments["pattern"]);
    if (!pattern) refuse("Glob requires a non-empty `pattern`");
    // A pattern that passes gives no refusal; otherwise the text of the refusal goes to the model
    // as it is.
    if (const auto refusal = validate_glob_pattern(*pattern)) refuse(*refusal);
    if (!is_path_valid(arguments)) refuse("Glob `path` must be a non-empty string");
    const std::size_t most = count_argument(arguments, "max_results", 200, 1000);
    const auto [paths, has_given_up] = in_workspace("Glob " + *pattern, [&] {
      return context.workspace.glob(*pattern, trimmed_text(arguments["path"]), most,
                                    context.config.permission_policy);
    });
    std::string text;
    for (const std::string& path : paths) text.append(text.empty() ? "" : "\n").append(path);
    if (paths.empty()) text = "No files matched `" + *pattern + "`.";
    // A full list gets this note even if it happens to have everything: with a limit of 200,
    // exactly 200 files are enough for it.
    if (paths.size() >= most) text += "\n... (capped at " + std::to_string(most) + " results)";
    if (has_given_up) text += "\n... (" + std::string(kSearchGaveUp) + ")";
    return {.text = std::move(text),
            .structured =
                Json{{"pattern", *pattern}, {"matches", JsonArray(paths.begin(), paths.end())}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> glob_tool() { return std::make_shared<GlobTool>(); }

}  // namespace brask
