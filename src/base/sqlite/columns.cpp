/*
 * Builds the column names and lists that the templates in the header put into SQL statements, and
 * logs rows that can't be read.
 */
#include "base/sqlite/columns.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/camel_case.h"

namespace brask::column {

bool is_among(std::string_view name, ColumnNames names) {
  return std::ranges::find(names, name) != names.end();
}

NameFromJson::operator std::string() const {
  if (!own.empty()) return std::string(own);
  return snake_case(member) + (is_json ? "_json" : "");
}

// Names "a" and "b" with the form "% = ?" give "a = ?, b = ?"; no names give an empty text.
std::string list(const std::vector<std::string>& names, std::string_view form) {
  std::string all;
  for (const std::string_view name : names) {
    if (!all.empty()) all += ", ";
    for (const char c : form) c == '%' ? all += name : all += c;
  }
  return all;
}

void warn_of_damage(const Failure& failure) {
  log_warning("sqlite", std::string("Passing over a damaged row: ") + failure.what());
}

}  // namespace brask::column
