#include <algorithm>

#include "agent/todo_list.h"
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/record_code.h"
#include "base/json/schema.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Some models send the list as a text.
Json unpacked(const Json& todos) {
  const std::string_view text = trim(todos.text().value_or(""));
  // Whatever isn't a text that begins with `[` goes on unchanged, so a wrong type is left for
  // from_json() to turn down; " [] " is unpacked to an empty array.
  if (!text.starts_with('[')) return todos;
  try {
    return parse_json(text);
  } catch (const JsonError& error) {
    refuse(std::string("invalid `todos`: failed to parse JSON array string: ") + error.what());
  }
}

// The list lives in the outputs of this tool: whoever shows it takes the last of them.
class TodoWriteTool final : public KernelTool {
 public:
  std::string name() const override { return "TodoWrite"; }
  std::string description() const override {
    return "Update the structured task checklist for the current session. Always supply the full "
           "ordered `todos` array.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"todos",
          list_of(Json{{"type", "object"},
                       {"properties",
                        {{"id", kText},
                         {"content", kText},
                         {"status", one_of({"pending", "in_progress", "completed", "cancelled"})}}},
                       {"required", JsonArray{"id", "content", "status"}}})}},
        {"todos"});
  }
  std::string display_description(const Json&) const override { return "Update task checklist"; }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const Json* todos = arguments.find("todos");
    if (!todos) refuse("TodoWrite requires `todos` array");
    TodoList list;
    try {
      list = from_json<TodoList>({{"todos", unpacked(*todos)}});
    } catch (const JsonError& error) {
      refuse(std::string("invalid `todos`: ") + error.what());
    }
    const auto completed = std::ranges::count(list.todos, TodoStatus::completed, &TodoItem::status);
    // The counts are set beside the members of the list; two of three items done gives `completed`
    // 2, `total` 3 and the text "(2/3 completed)".
    Json structured = to_json(list);
    structured.set("success", true);
    structured.set("completed", completed);
    structured.set("total", list.todos.size());
    return {.text = "Updated todo list (" + std::to_string(completed) + "/" +
                    std::to_string(list.todos.size()) + " completed).",
            .structured = std::move(structured)};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> todo_write_tool() { return std::make_shared<TodoWriteTool>(); }

}  // namespace brask
