/*
 * Turns a fact into one Markdown line and back: a bullet with the date, the escaped text and an
 * HTML comment that holds the rest as JSON. next_line walks through a text and joins a fact that
 * was wrapped over several lines, so that read_fact_line can take it whole. People may edit the
 * visible text, so reading takes the text from there and makes a new title when the stored one no
 * longer fits. The visible date is only for the eye; created_at comes from the JSON.
 */
#include "memory/files/fact_line.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/composed.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "memory/records/words.h"

namespace brask {

namespace {

// Writing and reading both rely on these exact bytes, spaces included. Lines already saved can't
// be read any more if they change.
constexpr std::string_view kMark = "<!-- brask:", kEnd = " -->", kDash = " — ";

// What stands behind the text of a fact.
struct FactMeta {
  static constexpr bool object_only = true;

  std::string id;
  std::string title;
  std::string durability;
  bool pinned = false;
  std::vector<std::string> tags;
  std::optional<std::string> source;
  std::string created_at;
  std::string updated_at;
  std::optional<std::string> superseded_by;
  std::optional<std::string> supersedes;
  std::optional<std::string> superseded_at;
  bool stays_here = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("title", it.title);
    f("durability", it.durability);
    f("pinned", it.pinned);
    f("tags", it.tags);
    f("source", it.source, null_when_absent);
    f("created_at", it.created_at);
    f("updated_at", it.updated_at);
    f("superseded_by", it.superseded_by, null_when_absent);
    f("supersedes", it.supersedes);
    f("superseded_at", it.superseded_at, null_when_absent);
    f("stays_here", it.stays_here, omit_if(!it.stays_here));
  }
};

// The text has to stay on its line.
std::string escape(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    switch (c) {
      case '\\':
        escaped += "\\\\";
        break;
      case '\n':
        escaped += "\\n";
        break;
      case '\t':
        escaped += "\\t";
        break;
      case '\r':
        // A carriage return is dropped for good, so "\r\n" comes back as "\n".
        break;
      default:
        escaped += c;
    }
  }
  return escaped;
}

// Reads from left to right and takes a pair at once, so an escaped backslash before an "n" gives a
// backslash and an "n", not a line break. A backslash before another character, or at the very
// end, stays as it is, which spares text typed by hand.
std::string unescape(std::string_view text) {
  std::string plain;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const char next = text[at] == '\\' && at + 1 < text.size() ? text[at + 1] : ' ';
    switch (next) {
      case '\\':
        plain += '\\', ++at;
        break;
      case 'n':
        plain += '\n', ++at;
        break;
      case 't':
        plain += '\t', ++at;
        break;
      default:
        plain += text[at];
    }
  }
  return plain;
}

// "2026-03-04 — " at the beginning.
std::string_view without_date(std::string_view text) {
  constexpr std::size_t kDate = 10, kDigits = 8;
  // The dash must start at byte 10, which also proves that the text is long enough for the two
  // places looked at next.
  if (text.find(kDash) != kDate || text[4] != '-' || text[7] != '-') return text;
  // Ten characters less two hyphens leave 8 digits. The placeholder "0000-00-00" passes as well,
  // so it is removed like a real date.
  if (std::ranges::count_if(text.substr(0, kDate), is_digit) != kDigits) return text;
  return text.substr(kDate + kDash.size());
}

bool is_item(std::string_view line) { return line.starts_with("- ") || line.starts_with("* "); }

// Whether the title says something else than the text, though it was made from it: then people have
// changed the text alone.
bool is_out_of_date(std::string_view title, std::string_view text) {
  constexpr float kHalf = 0.5F;
  if (text.starts_with(title)) return false;  // like most
  const Tokens words = tokens_of(title);
  // A title whose words all still occur in the text is kept. So is one that was never close to the
  // title made from the text, since somebody may have chosen it freely. std::ranges::includes
  // needs both sets of words sorted.
  return !std::ranges::includes(tokens_of(text), words) &&
         token_similarity(words, tokens_of(title_of(text))) >= kHalf;
}

}  // namespace

NextLine next_line(std::string_view text, std::size_t at) {
  constexpr std::size_t kMostLines = 40;
  const auto line_at = [&](std::size_t begin) {
    return text.substr(begin, std::min(text.find('\n', begin), text.size()) - begin);
  };
  NextLine next{.line = line_at(at)};
  // One behind the line break. After a last line without one this is text.size() + 1, so it has to
  // be compared with < before it serves as a position again.
  next.end = at + next.line.size() + 1;
  // What isn't an item, or already ends with the end of a comment, is returned as it stands, with
  // nothing joined.
  if (!is_item(next.line) || trim_end(next.line).ends_with(trim(kEnd))) return next;
  std::string joined(trim_end(next.line));
  std::size_t end = next.end;
  // The first line counts too, so at most 39 more are added. This keeps an item that never closes
  // from swallowing the rest of the text.
  for (std::size_t lines = 1; lines < kMostLines && end < text.size(); ++lines) {
    const std::string_view more = line_at(end);
    const std::string_view part = trim(more);
    // A blank line, a heading or another item ends the search; what was joined so far is dropped
    // and the first line is returned alone.
    if (part.empty() || part.starts_with('#') || is_item(part)) break;
    // The single space also mends a mark that was wrapped between "<!--" and "brask:".
    joined.append(" ").append(part);
    end += more.size() + 1;
    if (!part.ends_with(trim(kEnd))) continue;
    // A comment of another kind can end the same way; without the mark the lines stay separate.
    if (has_fact_mark(joined)) next = {.end = end, .line = next.line, .joined = std::move(joined)};
    break;
  }
  return next;
}

// A mark inside the JSON, as in a title, gets its "<" written as a Unicode escape, which the JSON
// parser turns back. A mark inside the text needs no such care, as it stands before the real one
// and reading searches from the end.
std::string write_fact_line(const Fact& fact) {
  const MemoryEntry& entry = fact.entry;
  std::string meta = write_record(FactMeta{.id = entry.id,
                                           .title = entry.title,
                                           .durability = std::string(to_word(entry.durability)),
                                           .pinned = entry.pinned,
                                           .tags = entry.tags,
                                           .source = entry.source,
                                           .created_at = entry.created_at,
                                           .updated_at = entry.updated_at,
                                           .superseded_by = entry.superseded_by,
                                           .supersedes = fact.supersedes,
                                           .superseded_at = entry.superseded_at,
                                           .stays_here = entry.stays_here});
  // The last mark of a line is the one that counts.
  for (std::size_t at = 0; (at = meta.find(kMark, at)) != meta.npos;)
    meta.replace(at, 1, "\\u003c");

  // A time that can't be parsed costs only the visible date; the JSON keeps created_at as it was.
  const auto created = from_rfc3339(entry.created_at);
  const std::string date = created ? to_rfc3339(*created).substr(0, 10) : "0000-00-00";
  return "- " + date + std::string(kDash) + escape(entry.text) + " " + std::string(kMark) + meta +
         std::string(kEnd);
}

// Says only that the mark occurs. The JSON behind it may still be broken, which read_fact_line
// finds out.
bool has_fact_mark(std::string_view line) { return line.find(kMark) != line.npos; }

std::optional<Fact> read_fact_line(std::string_view written, MemoryScope scope) {
  // Searches find what looks alike.
  const std::string composed_line = composed(written);
  // A view into composed_line, as are the pieces cut from it below, so that string has to outlive
  // them.
  const std::string_view line = composed_line;
  const std::size_t mark = line.rfind(kMark);
  if (mark == line.npos || !is_utf8(line)) return std::nullopt;
  std::string_view json = trim_end(line.substr(mark + kMark.size()));
  if (!json.ends_with(kEnd)) return std::nullopt;
  json.remove_suffix(kEnd.size());
  FactMeta meta;
  try {
    meta = parse_record<FactMeta>(trim(json));
  } catch (const JsonError&) {
    return std::nullopt;
  }

  std::string_view text = trim_end(line.substr(0, mark));
  if (text.starts_with("- ") || text.starts_with("* ")) text.remove_prefix(2);
  // Only one date is removed, so a text that itself begins with a date keeps it. Trimming comes
  // before unescaping, so escaped line breaks at either end of the text survive.
  std::string plain = unescape(trim(without_date(text)));
  if (is_blank(meta.id) || plain.empty()) return std::nullopt;

  // Any word other than the one for evergreen, even an unknown one, makes the fact episodic
  // instead of losing it.
  const bool evergreen = parse_memory_durability(meta.durability) == MemoryDurability::evergreen;
  MemoryEntry entry{
      .id = std::move(meta.id),
      .scope = scope,
      .title = std::string(trim(meta.title)),
      .text = std::move(plain),
      .durability = evergreen ? MemoryDurability::evergreen : MemoryDurability::episodic,
      .pinned = meta.pinned,
      .tags = std::move(meta.tags),
      .source = std::move(meta.source),
      .created_at = std::move(meta.created_at),
      .updated_at = std::move(meta.updated_at),
      .superseded_by = std::move(meta.superseded_by),
      .superseded_at = std::move(meta.superseded_at),
      .stays_here = meta.stays_here};
  if (entry.title.empty() || is_out_of_date(entry.title, entry.text)) {
    entry.title = title_of(entry.text);
  }
  if (is_blank(entry.created_at)) {
    // Nothing is written back here, so the same line gets a later time at each reading until it is
    // saved with one.
    entry.created_at = to_rfc3339_milliseconds(std::chrono::system_clock::now());
  }
  // Comes after created_at is filled in, so that neither stays blank.
  if (is_blank(entry.updated_at)) entry.updated_at = entry.created_at;
  return Fact{std::move(entry), std::move(meta.supersedes)};
}

}  // namespace brask
