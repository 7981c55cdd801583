// The agent's own list of what there is to do.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class TodoStatus { pending, in_progress, completed, cancelled };
// The words stand in the order of the enumerators, so both have to change together: in_progress
// has the value 1, and its word is at index 1.
constexpr auto words(TodoStatus) {
  return std::array{"pending", "in_progress", "completed", "cancelled"};
}

struct TodoItem {
  static constexpr bool object_only = true;

  std::string id;
  std::string content;
  TodoStatus status = TodoStatus::pending;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("content", it.content, required);
    f("status", it.status, required);
  }
  bool operator==(const TodoItem&) const = default;
};

struct TodoList {
  std::vector<TodoItem> todos;
  // Unlike the fields of an item, this one isn't marked as required.
  static void fields(auto& f, auto& it) { f("todos", it.todos); }
};

}  // namespace brask
