/*
 * Renders a research notebook as Markdown and makes file names for the result. `report` puts its
 * sections in a fixed order and leaves out those that have nothing to show; its matrix comes from
 * `comparison_table`, which groups the evidence cards by subject and topic. Both rely on the small
 * helpers for fallback texts and cell escapes. The notebook itself isn't changed here, so the same
 * notebook gives the same text again.
 */
#include "agent/tools/research_notebook.h"

#include <algorithm>
#include <map>

#include "base/containers/add_once.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"

namespace brask {

// These explicit instantiations place the JSON code of the three record types in this translation
// unit.
template struct RecordCode<ResearchNotebook>;
template struct RecordCode<RollingDraft>;
template struct RecordCode<EvidenceCard>;

namespace {

// Returns the first text that isn't blank, trimmed. A text of spaces thus falls through to the
// next one; callers end their list with a constant so that the result isn't empty.
std::string first_filled(std::initializer_list<std::string_view> texts) {
  for (const std::string_view text : texts) {
    if (!is_blank(text)) return std::string(trim(text));
  }
  return "";
}

// A bare `|` would end the table cell, so `80|C` becomes `80\|C`.
std::string escape_cell(std::string_view text) {
  std::string cell;
  for (const char c : text) cell += c == '|' ? "\\|" : std::string(1, c);
  return cell;
}

// A metric takes the place of the claim, since short values compare better in a table. The claim
// is shortened before the id is added, so a long claim can't push the id out. The warning mark
// goes with claims, not with metrics.
std::string cell_of(const EvidenceCard& card) {
  constexpr std::size_t kLongest = 90;
  const std::string id = " [" + card.id + "]";
  if (!is_blank(card.metric)) return escape_cell(std::string(trim(card.metric)) + id);
  return escape_cell((card.contradicts() ? "⚠ " : "") + shortened(card.claim, kLongest) + id);
}

void add_list(std::string& text, const std::vector<std::string>& items) {
  for (const auto& item : items) text += "- " + item + "\n";
}

}  // namespace

// One contradicting card is enough, even while `counter_checks_done` is still 0.
bool ResearchNotebook::is_counter_checked() const {
  return draft.counter_checks_done > 0 || std::ranges::any_of(evidence, &EvidenceCard::contradicts);
}

std::string ResearchNotebook::report(std::string_view other_title,
                                     std::string_view other_summary) const {
  std::string text = "# " + first_filled({other_title, title, "Research Report"}) +
                     "\n\n## Executive Summary\n\n" +
                     first_filled({other_summary, draft.thesis, "_No thesis recorded yet._"}) +
                     "\n\n";
  if (!draft.verified_points.empty()) {
    text += "## Verified Findings\n\n";
    add_list(text, draft.verified_points);
    text += "\n";
  }
  // Either source opens the section: points from the draft, or cards whose stance contradicts.
  // With cards alone, `add_list` adds nothing and the card lines follow the heading directly.
  if (!draft.counter_evidence.empty() ||
      std::ranges::any_of(evidence, &EvidenceCard::contradicts)) {
    text += "## Counter-Evidence, Risks & Caveats\n\n";
    add_list(text, draft.counter_evidence);
    for (const auto& card : evidence) {
      if (card.contradicts()) text += "- [" + card.id + "] " + card.claim + "\n";
    }
    text += "\n";
  }
  if (!evidence.empty()) {
    text += "## Structured Comparison Matrix\n\n" + comparison_table() + "\n";
  }
  if (!draft.open_questions.empty()) {
    text += "## Open Questions\n\n";
    add_list(text, draft.open_questions);
    text += "\n";
  }
  if (!evidence.empty()) text += "## References & Evidence Cards\n\n";
  for (const auto& card : evidence) {
    text += "- **[" + card.id + "]** [" +
            (card.source_title.empty() ? card.source_url : card.source_title) + "](" +
            card.source_url + ")" + (card.locator.empty() ? "" : " (" + card.locator + ")") +
            " — *" + std::string(to_word(card.stance)) + " / " + card.confidence +
            "*: " + card.claim + "\n";
    // The `>` marks a single line, so line breaks become spaces: `a\nb` is shown as `> a b`.
    std::string quote = card.quote;
    std::ranges::replace(quote, '\n', ' ');
    if (!quote.empty()) text += "  > " + quote + "\n";
  }
  return text;
}

std::string ResearchNotebook::comparison_table() const {
  if (evidence.empty()) return "(No evidence cards recorded yet.)";
  std::vector<std::string> topics;
  // The map sorts the subjects, which gives the rows their order, while `topics` fixes the order
  // of the columns for the head and each row.
  std::map<std::string, std::map<std::string, std::string>> rows;
  for (const auto& card : evidence) {
    const std::string topic = first_filled({card.topic, "General"});
    add_once(topics, topic);
    // Indexing creates the row and the cell on first use, so an empty cell means that this is its
    // first card. Further cards on the same subject and topic are joined with "; ".
    std::string& cell = rows[first_filled({card.entity, card.source_title, "Finding"})][topic];
    cell += (cell.empty() ? "" : "; ") + cell_of(card);
  }
  std::string head = "| Subject / Entity |", line = "| --- |", body;
  for (const auto& topic : topics) {
    head += " " + escape_cell(topic) + " |";
    line += " --- |";
  }
  for (const auto& [subject, cells] : rows) {
    body += "| " + escape_cell(subject) + " |";
    for (const auto& topic : topics) {
      // A subject needn't have a card for each topic. The gap gets a dash, so that the later cells
      // stay under their own heads.
      const auto cell = cells.find(topic);
      body += " " + (cell == cells.end() ? "—" : cell->second) + " |";
    }
    body += "\n";
  }
  return head + "\n" + line + "\n" + body;
}

// A run of other characters becomes one "-", and none is kept at either end: `EU/US (Draft)` gives
// `eu-us-draft`. At most 48 characters are kept, and a title that leaves nothing gives
// `research-report`.
std::string report_slug(std::string_view title) {
  constexpr std::size_t kLongest = 48;
  std::string slug;
  bool follows_letter = false;
  for (const char c : title) {
    if (slug.size() == kLongest) break;
    const bool is_plain = is_letter_or_digit(c);
    if (is_plain) {
      slug += to_lower(c);
    } else if (follows_letter) {
      slug += '-';
    }
    follows_letter = is_plain;
  }
  while (slug.ends_with('-')) slug.pop_back();
  return slug.empty() ? "research-report" : slug;
}

}  // namespace brask
