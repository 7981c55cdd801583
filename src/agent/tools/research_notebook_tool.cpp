/*
 * Lets a model keep a research notebook: it folds drafts, records evidence and exports reports.
 * Each call opens the notebook saved in the session directory, turns to the one its title means,
 * and hands it to the function for the action. Actions that only read work on a copy, so their
 * turn to another title isn't saved; the others run inside `change`, so that turning, renaming and
 * the work itself belong to one change. The functions return a text for the model together with
 * the same facts as JSON.
 */
#include <algorithm>
#include <limits>
#include <utility>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/research_notebook.h"
#include "agent/tools/tool_arguments.h"
#include "base/containers/add_once.h"
#include "base/files/replace_file.h"
#include "base/files/saved_document.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using Notebook = SavedDocument<ResearchNotebook>;

// `usual` stands in for a value that isn't text. A given but empty string stays empty: a card with
// `"topic":""` keeps an empty topic, and the comparison table is what later shows it as `General`.
std::string text_of(const Json& value, std::string_view usual = "") {
  return std::string(trim(value.text().value_or(usual)));
}

// Anything but an array gives an empty list, and items that are blank or not text are dropped:
// `["Why?"," ",5]` becomes `["Why?"]`.
std::vector<std::string> string_list(const Json& value) {
  std::vector<std::string> list;
  const JsonArray* items = value.array();
  if (!items) return list;
  for (const Json& item : *items) {
    if (std::string text = text_of(item); !text.empty()) list.push_back(std::move(text));
  }
  return list;
}

// Has to run after `turn_to_title`. If it ran first, the current notebook would already bear the
// new title and no other one would be looked for. The comparison is exact, so a title that differs
// only in case replaces the old one, too.
void take_title(ResearchNotebook& notebook, const Json& arguments) {
  const std::string title = text_of(arguments["title"]);
  if (title.empty() || title == notebook.title) return;
  // The old name is kept so that `turn_to_title` still finds the notebook by it. A notebook
  // without a title has no name to keep.
  if (!notebook.title.empty()) add_once(notebook.earlier_titles, notebook.title);
  notebook.title = title;
}

// Turns to the notebook that has the title. Once there is a report, what comes under a new title
// belongs to another question, if it `begins` anything. Before that a title is a name, which models
// word differently. Says so when it has begun a new notebook.
std::string turn_to_title(ResearchNotebook& notebook, const Json& arguments, bool begins) {
  const std::string title = text_of(arguments["title"]);
  // Earlier titles count like the present one. Because `shown_title` is compared, a notebook
  // without a title answers to `untitled`.
  const auto has_title = [&](const ResearchNotebook& it) {
    const auto is_it = [&](const std::string& known) { return equal_ignoring_case(known, title); };
    return is_it(it.shown_title()) || std::ranges::any_of(it.earlier_titles, is_it);
  };
  // The current notebook is asked first, so it wins over one set aside under the same name.
  if (title.empty() || has_title(notebook)) return "";
  // The list is taken out before any notebook moves, and goes back at the end into whichever is
  // current then. Otherwise a notebook that is set aside would carry the list along inside itself,
  // and the one turned to would come without it.
  auto others = std::exchange(notebook.set_aside, {});
  std::string news;
  if (const auto known = std::ranges::find_if(others, has_title); known != others.end()) {
    // The notebook that was current takes the place of the one found, so the list keeps its length
    // and nothing is lost.
    std::swap(notebook, *known);
  } else if (begins && !notebook.exported_reports.empty()) {
    // The text needs the old title and card count, so it is made before the exchange below empties
    // the notebook.
    news = "\nThis notebook is new. `" + notebook.shown_title() + "` with its " +
           std::to_string(notebook.evidence.size()) +
           " evidence cards is set aside; give that title to go on with it.";
    // Leaves a fresh notebook without a title; `take_title` names it afterwards.
    others.push_back(std::exchange(notebook, {}));
  }
  notebook.set_aside = std::move(others);
  return news;
}

// Counts one more round and replaces what the call brings: the thesis and the lists aren't merged
// with the old ones, and what the call leaves out stays as it was. The answer then tells how much
// of the budget remains.
ToolOutput fold_draft(ResearchNotebook& notebook, const Json& arguments) {
  RollingDraft& draft = notebook.draft;
  // Out-of-range budgets are moved to the nearest limit: 1 becomes 2, and 50 becomes 20. The clamp
  // runs on 64 bits, before the cast, so a huge number can't wrap around to a small one.
  if (const auto rounds = arguments["max_rounds"].natural()) {
    draft.max_rounds = static_cast<std::uint32_t>(std::clamp<std::uint64_t>(*rounds, 2, 20));
  }
  // A saved budget of 0 becomes 8 here, so that the sums and texts below work with the real
  // number.
  draft.max_rounds = draft.rounds();
  constexpr auto kMost = std::numeric_limits<std::uint32_t>::max();
  // The counter stops at its maximum instead of wrapping around to 0.
  if (draft.iteration < kMost) ++draft.iteration;
  // A thesis that is given but blank clears the old one.
  if (arguments["thesis"].text()) draft.thesis = text_of(arguments["thesis"]);
  // An empty array still replaces the list, which is how a model clears its open questions. The
  // result is true if the argument was given and has left at least one item.
  const auto take_list = [&](const char* name, std::vector<std::string>& list) {
    if (const Json* given = arguments.find(name)) list = string_list(*given);
    return arguments.find(name) && !list.empty();
  };
  take_list("verified_points", draft.verified_points);
  take_list("open_questions", draft.open_questions);
  // Only a list with something in it counts as a check. `"counter_evidence":[]` clears the old
  // points and leaves the count alone.
  if (take_list("counter_evidence", draft.counter_evidence) && draft.counter_checks_done < kMost) {
    ++draft.counter_checks_done;
  }

  // The numbers are unsigned, so the round is capped at the budget before subtracting: in round 9
  // of 8 this is 8 - 8 = 0, not a huge number.
  const std::uint32_t remaining = draft.max_rounds - std::min(draft.iteration, draft.max_rounds);
  // Asked after the lists are taken, so counter-evidence from this very call already counts.
  const bool is_checked = notebook.is_counter_checked();
  std::string text = "Folded IterResearch Draft (round " + std::to_string(draft.iteration) + "/" +
                     std::to_string(draft.max_rounds) + ", remaining=" + std::to_string(remaining) +
                     ", evidence_cards=" + std::to_string(notebook.evidence.size()) +
                     ", counter_checked=" + (is_checked ? "true" : "false") +
                     ").\nThesis: " + draft.thesis +
                     "\nVerified: " + std::to_string(draft.verified_points.size()) +
                     " | Counter-evidence: " + std::to_string(draft.counter_evidence.size()) +
                     " | Open questions: " + std::to_string(draft.open_questions.size());
  // The first round passes without a reminder, as a research has to begin somewhere.
  if (!is_checked && draft.iteration >= 2) {
    text +=
        "\nReminder: run at least one counter-evidence / criticism / limitation search before "
        "concluding.";
  }
  // With 8 rounds this begins in round 7, where 8 - 7 = 1 round remains.
  if (remaining < 2) {
    text += "\nBudget nearly exhausted: converge now and export the final grounded report.";
  }
  // `shouldConverge` covers one case more than the notice above: it is also true with rounds to
  // spare, once there has been a counter-check and no question is open.
  return {.text = std::move(text),
          .structured = Json{
              {"iteration", draft.iteration},
              {"maxRounds", draft.max_rounds},
              {"budgetRemaining", remaining},
              {"evidenceCount", notebook.evidence.size()},
              {"counterChecked", is_checked},
              {"shouldConverge", remaining < 2 || (is_checked && draft.open_questions.empty())},
              {"draft", to_json(draft)}}};
}

// Takes the words that models use for a stance, whatever their case and the spaces around them: `
// Against ` is contradicting. A missing or unknown word counts as supporting.
EvidenceStance stance_of(const Json& value) {
  const std::string word = to_lower(text_of(value));
  const auto is = [&](auto... words) { return ((word == words) || ...); };
  if (is("contradicting", "con", "counter", "against", "refuting")) {
    return EvidenceStance::contradicting;
  }
  return is("neutral", "mixed", "caveat", "context") ? EvidenceStance::neutral
                                                     : EvidenceStance::supporting;
}

// Records the usable cards of the call and passes over the rest, so one bad card doesn't cost the
// others. A missing or empty `cards` array refuses the whole call.
ToolOutput add_evidence(ResearchNotebook& notebook, const Json& arguments) {
  constexpr std::size_t kLongestQuote = 400;
  const JsonArray* cards = arguments["cards"].array();
  if (!cards || cards->empty()) refuse("`add_evidence` requires a non-empty `cards` array");
  JsonArray added;
  std::string ids;
  std::size_t duplicates = 0;
  // Each new card joins the notebook before the next is looked at, so two equal cards within one
  // call are noticed as well.
  for (const Json& given : *cards) {
    // The id is the number of cards so far plus one. Cards that are passed over below use up no
    // number, so the ids run on without gaps. `url` is taken for `source_url` as well, and a long
    // quote is cut to 400 characters.
    EvidenceCard card{
        .id = "E" + std::to_string(notebook.evidence.size() + 1),
        .topic = text_of(given["topic"], "General"),
        .entity = text_of(given["entity"]),
        .claim = text_of(given["claim"]),
        .source_url = text_of(first_member(given, {"source_url", "url"})),
        .source_title = text_of(given["source_title"]),
        .locator = text_of(given["locator"]),
        .quote = std::string(first_characters(text_of(given["quote"]), kLongestQuote)),
        .stance = stance_of(given["stance"]),
        .confidence = to_lower(text_of(given["confidence"], "medium")),
        .metric = text_of(given["metric"])};
    // Without a claim or a source there is nothing to cite. Such a card appears neither among the
    // recorded ones nor among the duplicates.
    if (card.claim.empty() || card.source_url.empty()) continue;
    // Both source and claim must match, ignoring case. The same claim from a second source is a
    // card of its own, and so is a second claim from the same source.
    const bool is_known = std::ranges::any_of(notebook.evidence, [&](const EvidenceCard& it) {
      return equal_ignoring_case(it.source_url, card.source_url) &&
             equal_ignoring_case(it.claim, card.claim);
    });
    if (is_known) {
      ++duplicates;
      continue;
    }
    // The id is noted before the card is moved into the notebook.
    ids += (ids.empty() ? "" : ", ") + card.id;
    added.push_back(card.id);
    notebook.evidence.push_back(std::move(card));
  }
  const std::size_t total = notebook.evidence.size();
  // Initializers in braces run in order, so the text has read the size of `added` before the
  // details move it away.
  return {.text = "Recorded " + std::to_string(added.size()) + " evidence card(s) (" + ids +
                  "), skipped " + std::to_string(duplicates) +
                  " duplicate(s). Total evidence cards: " + std::to_string(total) + ".",
          .structured = Json{
              {"addedIds", std::move(added)}, {"skippedDuplicates", duplicates}, {"total", total}}};
}

// Gives one line for each card, with the locator only where there is one. The details hold the
// whole cards, including quotes and metrics that the text leaves out.
ToolOutput list_evidence(const ResearchNotebook& notebook) {
  std::string text;
  for (const auto& card : notebook.evidence) {
    if (!text.empty()) text += "\n";
    text += "[" + card.id + "] (" + card.topic + " | " + std::string(to_word(card.stance)) + " | " +
            card.confidence + ") " + card.claim + " — " + card.source_url +
            (card.locator.empty() ? "" : " [" + card.locator + "]");
  }
  if (text.empty()) text = "No evidence cards recorded yet.";
  return {.text = std::move(text),
          .structured =
              Json{{"total", notebook.evidence.size()}, {"evidence", to_json(notebook.evidence)}}};
}

// Without cards the table is a plain sentence that says so; a `total` of 0 tells the two apart.
ToolOutput compare(const ResearchNotebook& notebook) {
  const std::string table = notebook.comparison_table();
  return {.text = table,
          .structured = Json{{"total", notebook.evidence.size()}, {"markdown", table}}};
}

// Relative to the workspace. The path of a report and the permission asked for it both come from
// this one name, so they have to change together.
constexpr std::string_view kReports = ".brask/reports";

// Takes the file name, else the title of the call, else that of the notebook. What counts is
// whether a text is given, not what it holds: an empty `filename` gives `research-report.md`. The
// slug has no dots or slashes, so the file lies directly in the reports directory.
std::string report_path(const Json& arguments, std::string_view title) {
  const auto name = arguments["filename"].text();
  return std::string(kReports) + "/" +
         report_slug(name.value_or(arguments["title"].text().value_or(title))) + ".md";
}

// Renders the report, writes it, and notes its path only once a write has succeeded. If neither
// the workspace nor the session directory takes it, the error leaves the function before the
// notebook lists a report.
ToolOutput export_report(ResearchNotebook& notebook, const Json& arguments,
                         const ToolCtx& context) {
  const std::string report = notebook.report(arguments["title"].text().value_or(""),
                                             arguments["summary"].text().value_or(""));
  const std::string file = report_path(arguments, notebook.title);
  std::string path = context.workspace.root().text + "/" + file;
  try {
    write_document(context, file, report);
  } catch (const WorkspaceError&) {
    // Where the workspace takes nothing, the session's own directory does.
    const auto directory = context.session_directory / "reports";
    // Only the last part of the path is kept, so the file lands directly in the session's
    // `reports`, not under a second `.brask/reports`.
    path = directory / std::filesystem::path(file).filename();
    // Caught here because `execute` would report the same kind of error as a failure to persist
    // the notebook.
    try {
      std::filesystem::create_directories(directory);
      replace_file(path, report);
    } catch (const std::system_error& error) {
      throw ToolError(ToolError::Kind::failed, "failed to write report: " + error.code().message());
    }
  }
  path = to_utf8(path);
  // Exporting to the same path again adds no second entry. A list that isn't empty also changes
  // what a title means: from now on `turn_to_title` begins a new notebook for an unknown one.
  add_once(notebook.exported_reports, path);
  const std::size_t cards = notebook.evidence.size();
  return {.text = "Exported grounded research report (" + std::to_string(report.size()) +
                  " bytes, " + std::to_string(cards) + " evidence cards) to `" + path + "`.",
          .structured = Json{{"reportPath", path},
                             {"bytes", report.size()},
                             {"evidenceCount", cards},
                             {"counterChecked", notebook.is_counter_checked()}}};
}

// The details come from a copy without the notebooks set aside, which belong to other questions.
// `rounds()` is used because a saved budget of 0 isn't replaced before the next fold.
ToolOutput show_status(const ResearchNotebook& notebook) {
  const RollingDraft& draft = notebook.draft;
  ResearchNotebook shown = notebook;
  shown.set_aside.clear();
  return {.text = "ResearchNotebook `" + notebook.shown_title() + "`: round " +
                  std::to_string(draft.iteration) + "/" + std::to_string(draft.rounds()) + ", " +
                  std::to_string(notebook.evidence.size()) + " evidence cards, " +
                  std::to_string(draft.counter_checks_done) + " counter-checks, " +
                  std::to_string(notebook.exported_reports.size()) + " exported reports.",
          .structured = to_json(shown)};
}

// Holds no notebook between calls: `execute` opens the saved one each time, so one tool object can
// serve calls with different session directories.
class ResearchNotebookTool final : public KernelTool {
 public:
  explicit ResearchNotebookTool(bool deferred) : deferred_(deferred) {}

  std::string name() const override { return "ResearchNotebook"; }
  std::string description() const override {
    return "Structured Research state manager for DeepSearch (IterResearch rolling synthesis draft "
           "+ counter-evidence tracking + budget convergence) and WideSearch (structured Evidence "
           "Cards, comparison matrix, and grounded Markdown report export). Stored inside session "
           "state so project source files stay untouched.";
  }
  // The schema names the preferred form, while the functions above take more: `url` for the
  // source, other words for a stance, and budgets beyond the limits. A new action needs an entry
  // here as well as a branch in `execute`.
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "action": {
          "type": "string",
          "enum": ["fold_draft", "add_evidence", "list_evidence", "comparison_table",
                   "export_report", "status"],
          "description": "Operation: `fold_draft` (IterResearch rolling synthesis), `add_evidence` (record 1+ structured Evidence Cards), `list_evidence`, `comparison_table`, `export_report` (write grounded Markdown report), or `status`."
        },
        "title": {"type": "string", "description": "Research topic or report title."},
        "thesis": {"type": "string",
                   "description": "For `fold_draft`: current concise synthesis thesis."},
        "verified_points": {
          "type": "array", "items": {"type": "string"},
          "description": "For `fold_draft`: verified claims citing evidence IDs like `[E1]`."
        },
        "counter_evidence": {
          "type": "array", "items": {"type": "string"},
          "description": "For `fold_draft`: contradicting findings, limitations, or edge cases checked."
        },
        "open_questions": {
          "type": "array", "items": {"type": "string"},
          "description": "For `fold_draft`: remaining high-value questions to investigate next."
        },
        "max_rounds": {"type": "integer", "minimum": 2, "maximum": 20,
                       "description": "Optional research iteration budget (default 8)."},
        "cards": {
          "type": "array",
          "items": {
            "type": "object",
            "properties": {
              "topic": {"type": "string"},
              "entity": {"type": "string"},
              "claim": {"type": "string"},
              "source_url": {"type": "string"},
              "source_title": {"type": "string"},
              "locator": {"type": "string",
                          "description": "Page number (e.g. `p.4`), section heading, or file:line."},
              "quote": {"type": "string"},
              "stance": {"type": "string", "enum": ["supporting", "contradicting", "neutral"]},
              "confidence": {"type": "string", "enum": ["high", "medium", "low"]},
              "metric": {"type": "string",
                         "description": "Optional short comparable value for comparison matrices."}
            },
            "required": ["claim", "source_url"]
          },
          "description": "For `add_evidence`: one or more structured Evidence Cards from DeepSearch or WideSearch scouts."
        },
        "summary": {"type": "string",
                    "description": "For `export_report`: optional executive summary override."},
        "filename": {"type": "string",
                     "description": "For `export_report`: optional report slug."}
      },
      "required": ["action"],
      "additionalProperties": false
    })");
  }
  bool is_deferred() const override { return deferred_; }
  // The three actions named here work on a copy in `execute` and save nothing. The word is
  // compared untrimmed, so ` status ` gives false here although it runs as `status`; a missing
  // action gives false, too.
  bool concurrency_safe(const Json& arguments, const EngineSettings&) const override {
    const auto action = arguments["action"].text();
    return action == "status" || action == "list_evidence" || action == "comparison_table";
  }
  // Only a report goes into the workspace.
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    // Trimmed in the same way as in `execute`, so an action with spaces around it asks for the
    // same permission. The intent names the directory, not the single file.
    if (text_of(arguments["action"]) != "export_report") return {};
    return {WritePathIntent{std::string(kReports)}};
  }
  std::string display_description(const Json& arguments) const override {
    return "Research notebook: " + std::string(arguments["action"].text().value_or("status"));
  }

  // Picks the function for the action and wraps it in `look` or `change`, which deal with the
  // title first. An empty action is refused before the notebook is opened.
  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string action = text_of(arguments["action"]);
    if (action.empty()) refuse("ResearchNotebook requires `action`");
    Notebook notebook(context.session_directory / "research_notebook.json");
    // Works on a copy, so a title given for reading selects what is shown without changing the
    // saved notebook. `begins` is false, hence there is no news to add.
    const auto look = [&](const auto& show) {
      ResearchNotebook now = *notebook.get();
      turn_to_title(now, arguments, false);
      take_title(now, arguments);
      return show(now);
    };
    // The news goes behind the output of the work, which builds its text from scratch. An export
    // doesn't begin a notebook: an unknown title there names the report of the current one, where
    // a new notebook would have nothing to report.
    const auto change = [&](const auto& work) {
      return notebook.change([&](ResearchNotebook& now) {
        const std::string news = turn_to_title(now, arguments, action != "export_report");
        take_title(now, arguments);
        ToolOutput output = work(now);
        output.text += news;
        return output;
      });
    };
    try {
      if (action == "status") return look(show_status);
      if (action == "list_evidence") return look(list_evidence);
      if (action == "comparison_table") return look(compare);
      const bool is_draft = action == "fold_draft";
      if (is_draft || action == "add_evidence") {
        return change([&](ResearchNotebook& now) {
          return is_draft ? fold_draft(now, arguments) : add_evidence(now, arguments);
        });
      }
      if (action == "export_report") {
        return change(
            [&](ResearchNotebook& now) { return export_report(now, arguments, context); });
      }
    } catch (const std::system_error& error) {
      // Stands for failures around the saved notebook; `export_report` has already given its own
      // write failures their message.
      throw ToolError(ToolError::Kind::failed,
                      "failed to persist notebook: " + error.code().message());
    }
    // Each known action has returned by now, so what arrives here is an unknown word, such as
    // `Status` with a capital.
    refuse("Unknown ResearchNotebook action `" + action + "`");
  }

 private:
  const bool deferred_;
};

}  // namespace

std::shared_ptr<const KernelTool> research_notebook_tool(bool deferred) {
  return std::make_shared<ResearchNotebookTool>(deferred);
}

}  // namespace brask
