#include "agent/todo_list.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<TodoList>;

}  // namespace brask
