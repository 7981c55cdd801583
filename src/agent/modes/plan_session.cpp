/*
 * Saves plans as Markdown files in a folder of the workspace, lists them, and keeps what the user
 * has decided from being lost when the conversation is compacted. One guarded state is shared by
 * the extension and its saving tool: the tool notes the path, title and decisions of a plan once
 * the file is written, and the extension adds the user's answers as finished question calls pass
 * by. Before a compaction the extension turns that state into instructions. The slug check at the
 * end ties a plan's file to its folder, so it runs before a file is written.
 */
#include "agent/modes/plan_session.h"

#include <algorithm>
#include <deque>

#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "base/async/guarded.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/json/schema.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "settings/config/language.h"

namespace brask {

namespace {

// Relative to the workspace. Saving and listing both build on it, so a saved plan is found again
// by ListPlans.
constexpr std::string_view kPlans = ".brask/plans";

// Read from the arguments of SavePlan, printed into the plan, and then moved into the session's
// state, from which before_compaction() prints it again.
struct PlanDecisionRecord {
  std::string question;
  std::string choice;
  std::optional<std::string> rationale;

  static void fields(auto& f, auto& it) {
    f("question", it.question, required);
    f("choice", it.choice, required);
    f("rationale", it.rationale);
  }
};

// The keys marked `required` are the same four that input_schema() demands, so the two lists have
// to change together. Whether their texts hold anything is for read_plan() to check.
struct SavePlanInput {
  std::string slug;
  std::string title;
  std::string goal;
  std::vector<PlanDecisionRecord> decisions;
  std::vector<std::string> steps;
  std::vector<std::string> verification;
  std::string notes;

  static void fields(auto& f, auto& it) {
    f("slug", it.slug, required);
    f("title", it.title, required);
    f("goal", it.goal, required);
    f("decisions", it.decisions);
    f("steps", it.steps, required);
    f("verification", it.verification);
    f("notes", it.notes);
  }
};

// What the user has decided in this session.
struct PlanSessionState {
  // Lines of the form `question => answer`, oldest first. There are at most 32:
  // after_tool_execution() drops the front one to make room.
  std::deque<std::string> recorded_answers;
  // Replaced as a whole, not added to, by a saved plan that brings decisions.
  std::vector<PlanDecisionRecord> locked_decisions;
  // Empty until a plan has been written; the title below has a meaning only when this is set.
  std::optional<std::string> latest_plan_path;
  std::string latest_plan_title;
};
using SharedState = std::shared_ptr<Guarded<PlanSessionState>>;

// Puts `auth-refactor` at `.brask/plans/auth-refactor.md`. Nothing is checked here, so a path that
// is to be written needs a slug from read_plan().
std::string path_of(std::string_view slug) { return fill_in("{}/{}.md", kPlans, slug); }

// Throws ToolError unless all is there that a plan needs.
SavePlanInput read_plan(const Json& arguments) {
  // Both permission_intents() and execute() read the arguments through here, so the path that
  // permission is sought for is the one that gets written.
  auto plan = read_arguments<SavePlanInput>(arguments, "SavePlan");
  // The checked slug replaces the given one: `Auth-Refactor` goes on as `auth-refactor`.
  plan.slug = validate_plan_slug(plan.slug);
  if (is_blank(plan.title)) refuse("SavePlan requires non-empty `title`");
  if (is_blank(plan.goal)) refuse("SavePlan requires non-empty `goal`");
  // all_of() is true for an empty list too, so this refuses a plan without steps as well as one
  // whose steps are all blank. A blank step among others gets through and is skipped when the plan
  // is printed.
  if (std::ranges::all_of(plan.steps, [](const auto& it) { return is_blank(it); })) {
    refuse("SavePlan requires at least one non-empty step in `steps`");
  }
  return plan;
}

// A missing rationale and a blank one both come back as an empty string, so callers need just one
// test before they print it.
std::string rationale_of(const PlanDecisionRecord& decision) {
  return std::string(trim(decision.rationale.value_or("")));
}

// The lines of a step belong together when they stand below its number.
std::string step_text(std::size_t number, std::string_view step) {
  // Later lines are indented by the width of this, which keeps them in the same list item in
  // Markdown: three spaces below `3. `, four below `10. `.
  const std::string begin = fill_in("{}. ", number);
  std::string text;
  for (const std::string_view line : split_lines(trim(step))) {
    if (text.empty()) {
      text = begin + std::string(line);
    } else {
      // A blank line within a step is kept, but without the indent, so it gets no trailing spaces.
      text += "\n" + (is_blank(line) ? "" : std::string(begin.size(), ' ') + std::string(line));
    }
  }
  return text + "\n";
}

// Whoever carries the plan out knows the English words.
std::string heading(Language language, const Wording& words) {
  // English gives `## Verification`; another language puts its own word first and the English one
  // in brackets behind it.
  if (language == Language::english) return fill_in("## {}\n\n", words.english);
  return fill_in("## {} ({})\n\n", words.in(language), words.english);
}

// Builds the whole document as one string. The sections for decisions, verification and notes are
// left out, heading included, when their list or text is empty; goal and steps are there in any
// case, as read_plan() has made sure of them.
std::string plan_text(const SavePlanInput& plan, const std::string& slug) {
  // Title and goal alone settle the language of all headings, so they agree with each other even
  // if the steps are written in another one.
  const Language language = language_of(plan.title + " " + plan.goal);
  std::string text = fill_in(
      "# {}\n\n- **Plan ID**: `{}`\n- **Status**: Ready for Review / Execution\n\n"
      "{}{}\n\n",
      trim(plan.title), slug, heading(language, {"Goal & Scope", "目标与范围", "目標與範圍"}),
      trim(plan.goal));
  if (!plan.decisions.empty()) {
    text += heading(language, {"Locked User Decisions", "已确认决策", "已確認決策"});
    for (const PlanDecisionRecord& it : plan.decisions) {
      text += fill_in("- **{}** → **{}**", trim(it.question), trim(it.choice));
      const std::string rationale = rationale_of(it);
      text += (rationale.empty() ? "" : " — " + rationale) + "\n";
    }
    text += "\n";
  }
  text += heading(language, {"Implementation Steps", "实施步骤", "實施步驟"});
  for (std::size_t at = 0; at < plan.steps.size(); ++at) {
    // The number is the place in the given list, not a running count: of `a`, a blank and `b`, the
    // last is printed as step 3, while the count that SavePlan reports is 2.
    if (!is_blank(plan.steps[at])) text += step_text(at + 1, plan.steps[at]);
  }
  text += "\n";
  if (!plan.verification.empty()) {
    text += heading(language, {"Verification", "验证与验收标准", "驗證與驗收標準"});
    for (const std::string& it : plan.verification) {
      if (!is_blank(it)) text += fill_in("- [ ] {}\n", trim(it));
    }
    text += "\n";
  }
  if (!is_blank(plan.notes)) {
    text += heading(language, {"Notes & Risks", "备注与风险", "備註與風險"});
    text += fill_in("{}\n", trim(plan.notes));
  }
  return text;
}

// Reads the folder anew on each call and keeps no state, so Markdown files that came there by
// other means are listed too.
class ListPlansTool final : public KernelTool {
 public:
  std::string name() const override { return "ListPlans"; }
  std::string description() const override {
    return "List saved Markdown plan documents currently stored under "
           "`<workspace>/.brask/plans/*.md`.";
  }
  Json input_schema() const override {
    return {{"type", "object"}, {"properties", JsonObject()}, {"additionalProperties", false}};
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::string display_description(const Json&) const override { return "List saved plans"; }

  ToolOutput execute(const Json&, const ToolCtx& context) const override {
    const std::string place(kPlans);
    const auto plans =
        in_workspace("ListPlans stat failed", [&] { return context.workspace.stat(place); });
    // Without the folder the answer is an ordinary one with an empty `plans`, in the same shape as
    // below, and not an error.
    if (!plans.is_dir) {
      return {.text = fill_in("No plans saved yet under `{}/`. Use `SavePlan` to save a finalized "
                              "plan.",
                              kPlans),
              .structured = Json{{"plans", JsonArray()}}};
    }
    JsonArray found;
    std::string lines;
    for (const WorkspaceDirEntry& entry : in_workspace(
             "ListPlans read_dir failed", [&] { return context.workspace.read_dir(place); })) {
      if (entry.is_dir || !entry.name.ends_with(".md")) continue;
      // The suffix may stand there more than once: `a.md.md` gives the slug `a`, while name and
      // path keep the file's real name.
      std::string slug = entry.name;
      while (slug.ends_with(".md")) slug.resize(slug.size() - 3);
      const std::string path = fill_in("{}/{}", kPlans, entry.name);
      // Text and structured output are filled in the same pass, so they name the same files in the
      // same order.
      lines += fill_in("\n- `{}` -> `{}` ({} bytes)", slug, path, entry.size_bytes);
      found.push_back(
          {{"slug", slug}, {"name", entry.name}, {"path", path}, {"sizeBytes", entry.size_bytes}});
    }
    const std::string text =
        found.empty()
            ? fill_in("No Markdown plans found under `{}/`. Use `SavePlan` to save one.", kPlans)
            : fill_in("Saved plans under `{}/`:{}", kPlans, lines);
    return {.text = text, .structured = Json{{"plans", std::move(found)}}};
  }
};

// Writes a plan and notes it in the state that it shares with PlanSessionExtension. execute() is
// const and still changes that state, since only the pointer is const here; the lock orders the
// access.
class SavePlanTool final : public KernelTool {
 public:
  explicit SavePlanTool(SharedState state) : state_(std::move(state)) {}

  std::string name() const override { return "SavePlan"; }
  std::string description() const override {
    return "Save or update a structured implementation plan Markdown file strictly under "
           "`<workspace>/.brask/plans/<slug>.md`, recording locked user decisions, ordered steps, "
           "and verification criteria.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"slug", described(kText,
                            "Filename slug using only ASCII letters, digits, `-`, and `_` (e.g. "
                            "`auth-refactor`). Saved to `.brask/plans/<slug>.md`.")},
         {"title", described(kText, "Human-friendly title of the plan.")},
         {"goal", described(kText, "Concise summary of the objective and scope.")},
         {"decisions",
          described(list_of(members({{"question", kText}, {"choice", kText}, {"rationale", kText}},
                                    {"question", "choice"})),
                    "Explicit user decisions confirmed during Q&A so downstream execution obeys "
                    "them verbatim.")},
         {"steps", described(filled_list_of(kText),
                             "Ordered, concrete implementation steps with target file paths.")},
         {"verification",
          described(kTexts, "Tests, build checks, or acceptance criteria to run after execution.")},
         {"notes", described(kText, "Optional risks, edge cases, or extra context.")}},
        {"slug", "title", "goal", "steps"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    // Reads and checks all the arguments to get at the path, so a plan that lacks something is
    // refused here already, in the same words as in execute().
    return {WritePathIntent{path_of(read_plan(arguments).slug)}};
  }
  std::string display_description(const Json& arguments) const override {
    // Takes the slug as given, unchecked, because this is only a label: a call with a bad slug can
    // still be shown, and one without a slug shows `plan`.
    return "Save plan " + path_of(arguments["slug"].text().value_or("plan"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // Not const, since the decisions are moved out of it further down.
    SavePlanInput plan = read_plan(arguments);
    const std::string slug = plan.slug;
    const auto steps =
        std::ranges::count_if(plan.steps, [](const auto& it) { return !is_blank(it); });
    const std::string path = path_of(slug);
    const std::string text = plan_text(plan, slug);
    // The file comes first and the state second: if writing throws, the state still points to the
    // last plan that was really written.
    in_workspace("SavePlan failed to write " + path, [&] { write_document(context, path, text); });

    const std::string title(trim(plan.title));
    // Counted before the decisions are moved away, as the answer below needs the number.
    const std::size_t decisions = plan.decisions.size();
    {
      // Held just for these assignments; the write to the workspace is over by now and doesn't
      // keep others waiting.
      const auto state = state_->lock();
      state->latest_plan_path = path;
      state->latest_plan_title = title;
      // Saving again without decisions doesn't withdraw them: the known ones stay for the next
      // compaction.
      if (decisions > 0) state->locked_decisions = std::move(plan.decisions);
    }
    return {.text = fill_in(
                "Saved implementation plan `{}` to `{}` ({} locked decisions, {} steps).\nAsk the "
                "user if any decision needs adjustment; once confirmed, switch to `Standard` or "
                "`Autopilot` (which can import `{}` directly via `planPath`) to execute strictly "
                "according to `{}`.",
                title, path, decisions, steps, path, path),
            .full_output_path = context.config.workdir.text + "/" + path,
            .structured = Json{{"slug", slug},
                               {"title", title},
                               {"path", path},
                               {"decisionCount", decisions},
                               {"stepCount", steps}}};
  }

 private:
  const SharedState state_;
};

// Makes one string of an answer, whatever its JSON shape. Text is trimmed, a list is joined by
// calling this for each element, so `a` and `b` give `a, b`, and anything else is written as JSON.
// An empty list gives an empty string, which after_tool_execution() takes for no answer.
std::string answer_text(const Json& answer) {
  if (const auto text = answer.text()) return std::string(trim(*text));
  const JsonArray* several = answer.array();
  if (!several) return write_json(answer);
  std::string all;
  for (const Json& it : *several) all += (all.empty() ? "" : ", ") + answer_text(it);
  return all;
}

// Which question an answer belongs to: it's named by the question, or by its place.
std::string question_of(const std::string& key, std::size_t place, std::size_t answers,
                        const std::vector<std::string>& questions) {
  // A number is an index from zero: `1` means the second question. One beyond the list stays as it
  // is and isn't tried by place.
  if (const auto index = parse_number<std::uint64_t>(key)) {
    return *index < questions.size() ? questions[*index] : key;
  }
  const bool is_question = std::ranges::find(questions, key) != questions.end();
  // The place counts only when there are as many answers as questions, which also keeps `place`
  // within the list. Two questions answered under `db` and `port` get the texts of the first and
  // the second; had there been three questions, the keys themselves would stay.
  return !is_question && answers == questions.size() ? questions[place] : key;
}

// Owns the session's state, which fills from two sides: through SavePlanTool, and by watching
// finished calls of AskUserQuestion. before_compaction() reads it without clearing it, so a later
// compaction is told of the decisions again.
class PlanSessionExtension final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask.plan_session"; }

  void on_mount(ExtensionMountCtx& session) override {
    // The tool gets its own hold on the state, which therefore lasts as long as either of the two.
    session.tools = {std::make_shared<ListPlansTool>(), std::make_shared<SavePlanTool>(state_)};
  }

  void after_tool_execution(std::string_view tool, std::string_view, const Json& arguments, bool,
                            const ToolOutput& output) override {
    // A copy that has to live to the end of the method, because `answers` points into it.
    const Json result = output.structured.value_or(Json());
    const JsonObject* answers = result["answers"].object();
    if (output.is_error || !answers || !equal_ignoring_case(tool, "AskUserQuestion")) return;
    std::vector<std::string> questions;
    for (const Json& it : elements(arguments["questions"])) {
      if (const auto text = it["question"].text()) questions.emplace_back(trim(*text));
    }
    constexpr std::size_t kMostAnswers = 32;
    const auto state = state_->lock();
    auto& recorded = state->recorded_answers;
    // `place` moves on with each answer, also with those skipped below, so that the others keep
    // their question.
    for (std::size_t place = 0; const auto& [name, answer] : *answers) {
      const std::string key(static_cast<std::string_view>(name));
      const std::string question = question_of(key, place++, answers->size(), questions);
      const std::string text = answer_text(answer);
      const std::string line(trim(question + " => " + text));
      // Only the line before is compared: the same answer twice in a row is kept once, but after a
      // different one it is recorded again.
      if (text.empty() || (!recorded.empty() && recorded.back() == line)) continue;
      if (recorded.size() == kMostAnswers) recorded.pop_front();
      recorded.push_back(line);
    }
  }

  CompactionContribution before_compaction(std::uint64_t, std::string_view) override {
    const auto state = state_->lock();
    // With nothing to preserve, the contribution stays empty and no word of plan mode gets into
    // the compaction.
    if (!state->latest_plan_path && state->locked_decisions.empty() &&
        state->recorded_answers.empty()) {
      return {};
    }
    std::string text =
        "This session used `plan` mode for collaborative Q&A decision-making. Preserve ALL locked "
        "user decisions verbatim so downstream execution follows the user's exact choices without "
        "re-asking or overriding them:";
    if (state->latest_plan_path) {
      text += fill_in("\n- Latest saved plan: `{}` ({})", *state->latest_plan_path,
                      state->latest_plan_title);
    }
    if (!state->locked_decisions.empty()) text += "\n- Locked plan decisions:";
    for (const PlanDecisionRecord& it : state->locked_decisions) {
      text += fill_in("\n  - Q: {} -> Decision: {}", trim(it.question), trim(it.choice));
      const std::string rationale = rationale_of(it);
      if (!rationale.empty()) text += fill_in(" (Rationale: {})", rationale);
    }
    if (!state->recorded_answers.empty()) text += "\n- Recorded AskUserQuestion answers:";
    for (const std::string& answer : state->recorded_answers) text += "\n  - " + answer;
    return {.instructions = std::move(text)};
  }

 private:
  // Made together with the extension, so it is there when on_mount() hands it on, and each call of
  // plan_session() has a state of its own.
  const SharedState state_ = std::make_shared<Guarded<PlanSessionState>>();
};

}  // namespace

// Trims before it measures, so spaces around the name don't count towards the 64. Letters come
// back in lower case, which makes `Auth` and `auth` one file; callers have to go on with the
// returned string. As slashes and dots are refused, the name can't lead out of the folder it is
// put in. SaveReviewVerdict names its files by the same check.
std::string validate_plan_slug(std::string_view slug) {
  slug = trim(slug);
  if (slug.empty() || slug.size() > 64) refuse("plan slug must be 1..=64 characters");
  if (!is_plain_word(slug, "-_")) {
    refuse("plan slug may only contain ASCII letters, digits, `-`, and `_` (no slashes or dots)");
  }
  return to_lower(slug);
}

std::shared_ptr<KernelExtension> plan_session() { return std::make_shared<PlanSessionExtension>(); }

}  // namespace brask
