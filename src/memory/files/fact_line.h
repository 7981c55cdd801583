// Fact lines: a memory as one line of a Markdown file, for people to read and edit.
//
//   - 2026-03-04 — We deploy on Fridays. <!-- brask:{"id":"mem_…","title":"We deploy…",…} -->
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "memory/records/memory_records.h"

namespace brask {

struct Fact {
  MemoryEntry entry;
  std::optional<std::string> supersedes;  // the id of an older entry that it replaces
};

std::string write_fact_line(const Fact& fact);

// The next line of a file. One that an editor has wrapped is put together again, if it is a fact.
struct NextLine {
  std::size_t end = 0;  // where the one behind it begins
  std::string_view line;
  std::string joined = {};
  std::string_view text() const { return joined.empty() ? line : joined; }
};
NextLine next_line(std::string_view text, std::size_t at);

// Whether the line claims to be a fact. Any other belongs to people, and stays as it is.
bool has_fact_mark(std::string_view line);

// Nothing when the line isn't one, or is damaged. What people have left out is filled in.
std::optional<Fact> read_fact_line(std::string_view line, MemoryScope scope);

}  // namespace brask
