/*
 * Judges a statement by its text alone, without parsing it: forbidden characters first, then whole
 * words in upper case. The first broken rule throws Failure.
 */
#include "sparks/store/sql_filter.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Entries have to be in upper case, as words_of() gives them; so kImportTable appears here in
// capitals.
constexpr auto kForbidden = std::to_array<std::string_view>(
    {"ATTACH", "DETACH", "PRAGMA", "__BRASK_LEGACY_JSON_V1", "LOAD_EXTENSION", "READFILE",
     "WRITEFILE", "BEGIN", "COMMIT", "ROLLBACK", "SAVEPOINT", "RELEASE"});

[[noreturn]] void reject(const std::string& reason) {
  throw Failure("spark sql policy rejected the statement: " + reason);
}

// Underscores belong to words, so "attach_time" is one word and doesn't match ATTACH. The last
// word may be empty.
std::vector<std::string> words_of(std::string_view sql) {
  std::vector<std::string> words(1);
  for (const char c : sql) {
    if (is_letter_or_digit(c) || c == '_') {
      words.back() += to_upper(c);
    } else if (!words.back().empty()) {
      words.emplace_back();
    }
  }
  return words;
}

}  // namespace

void check_spark_sql(std::string_view sql) {
  sql = trim(sql);
  if (sql.empty()) reject("empty statement");
  // Also refuses a semicolon at the very end, as in "SELECT 1;".
  if (sql.find(';') != sql.npos) reject("stacked statements are not allowed");
  if (sql.find('\'') != sql.npos) reject("SQL literals are not allowed; use parameters");
  for (const std::string_view mark : {"--", "/*", "*/"}) {
    if (sql.find(mark) != sql.npos) reject("SQL comments are not allowed");
  }
  const std::vector<std::string> words = words_of(sql);
  for (const std::string_view word : kForbidden) {
    if (std::ranges::find(words, word) != words.end()) {
      reject("keyword " + std::string(word) + " is not allowed");
    }
  }
  // The two count only side by side, whatever stands between them; VACUUM alone passes.
  const std::array<std::string_view, 2> copying = {"VACUUM", "INTO"};
  if (!std::ranges::search(words, copying).empty()) reject("keyword VACUUM INTO is not allowed");
}

}  // namespace brask
