/*
 * Changes one existing file by replacing texts in it, and answers with a diff. The arguments
 * become hunks first; then each attempt reads the file, plans the edits on what it has read, and
 * writes on condition that the file still has that text. If it doesn't, the file is read and
 * planned anew, up to five attempts in all. Conflicts from the planning and from the last failed
 * write end in one handler, which reports them with places in the text. A lock for each path makes
 * edits of the same file within this process wait for each other.
 */
#include <algorithm>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/edit_plan.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "agent/truncate_middle.h"
#include "agent/workspace/written_path.h"
#include "base/async/fair_mutex.h"
#include "base/json/schema.h"
#include "base/text/unified_diff.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

EditHunk read_hunk(const Json& value, std::size_t number) {
  const std::string name = "Edit hunk " + std::to_string(number);
  if (!value.object()) refuse(name + " must be a replacement object");
  try {
    // Errors in the fields get the number of the hunk in front, so that the model can tell which
    // element of `edits` to mend.
    return from_json<EditHunk>(value);
  } catch (const JsonError& error) {
    refuse(name + ": " + error.what());
  }
}

// Accepts two forms, a list in `edits` or a single replacement at the top level, and gives the
// same kind of list for both. The result has at least one hunk, and none with an empty
// `old_string`, as plan_edits demands.
std::vector<EditHunk> read_hunks(const Json& arguments) {
  std::vector<EditHunk> hunks;
  if (const Json* edits = arguments.find("edits")) {
    for (const char* name : {"old_string", "new_string", "replace_all"}) {
      if (arguments.find(name)) {
        refuse("Edit: use either top-level replacement fields or `edits`, not both");
      }
    }
    if (!edits->array() || edits->array()->empty()) {
      refuse("Edit: `edits` must be a non-empty array");
    }
    for (const Json& value : *edits->array()) hunks.push_back(read_hunk(value, hunks.size() + 1));
  } else {
    const auto required_text = [&](const std::string& name) {
      const auto text = arguments[name].text();
      if (!text) refuse("Edit requires `" + name + "`");
      return std::string(*text);
    };
    // The fields are initialized in this order, so a call that lacks both texts is told about
    // `old_string`. A `replace_all` that isn't a boolean counts as false.
    hunks.push_back({.old_string = required_text("old_string"),
                     .new_string = required_text("new_string"),
                     .replace_all = arguments["replace_all"].boolean().value_or(false)});
  }
  for (std::size_t at = 0; at < hunks.size(); ++at) {
    if (!hunks[at].old_string.empty()) continue;
    refuse("Edit hunk " + std::to_string(at + 1) +
           ": `old_string` must not be empty (use Write to create/overwrite files)");
  }
  return hunks;
}

// Makes the answer to a conflict, once as a sentence and once as structured details. `original`
// must be the text in which the candidates were found, since their offsets are turned into line
// numbers by counting its line feeds.
ToolOutput report(const EditConflict& conflict, const std::string& path,
                  std::string_view original) {
  std::string shown;
  JsonArray ranges;
  for (const EditSpan& span : conflict.candidates) {
    const auto start = original.begin() + span.start;
    const auto first_line = 1 + std::count(original.begin(), start, '\n');
    const auto last_line = first_line + std::count(start, original.begin() + span.end - 1, '\n');
    shown += (shown.empty() ? "hunk " : ", hunk ") + std::to_string(span.hunk) + ": lines " +
             std::to_string(first_line) + "-" + std::to_string(last_line) + " (bytes " +
             std::to_string(span.start) + ".." + std::to_string(span.end) + ")";
    ranges.push_back(Json{{"hunk", span.hunk},
                          {"start_line", first_line},
                          {"end_line", last_line},
                          {"start_byte", span.start},
                          {"end_byte", span.end}});
  }
  const std::string hunk = conflict.hunk ? "hunk " + std::to_string(*conflict.hunk) + ": " : "";
  ToolOutput output = ToolOutput::error(
      "Edit " + path + ": " + hunk + conflict.what() +
      " No changes applied. Candidate ranges in the original snapshot (up to " +
      std::to_string(kMostCandidates) + "): " + (shown.empty() ? "none" : shown) + ".");
  output.structured = Json{{"path", path},
                           {"reason", conflict.reason},
                           {"candidate_ranges", std::move(ranges)},
                           {"range_source", "original_snapshot"}};
  // A stale file is no single hunk's doing, so such a conflict has no number, and the key is left
  // out.
  if (conflict.hunk) output.structured->set("hunk", *conflict.hunk);
  return output;
}

class EditTool final : public KernelTool {
 public:
  std::string name() const override { return "Edit"; }
  std::string description() const override {
    return "Edit one existing file and return a unified diff. Supply either `old_string` and "
           "`new_string` or a non-empty `edits` array. All hunks match the original file, not "
           "earlier replacements. Matches must be unique unless that hunk sets `replace_all`. A "
           "batch requires disjoint matches and an atomic conditional write; any conflict leaves "
           "the file untouched.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"path", described(kText, "Workspace-relative or absolute file path.")},
         {"old_string",
          described(kFilledText, "Exact existing text for a single edit. Omit when using edits.")},
         {"new_string", described(kText, "Replacement text for a single edit.")},
         {"replace_all",
          described(kYesOrNo, "Replace all occurrences for a single edit (default false).")},
         {"edits", described(filled_list_of(members({{"old_string", kFilledText},
                                                     {"new_string", kText},
                                                     {"replace_all", kYesOrNo}},
                                                    {"old_string", "new_string"})),
                             "Apply these hunks together to the one path. Do not mix with "
                             "top-level replacement fields.")}},
        {"path"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    return write_intent(arguments);
  }
  std::string display_description(const Json& arguments) const override {
    return "Edit " + std::string(path_argument(arguments).value_or("file"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string path = required_path(arguments, name(), context);
    const std::vector<EditHunk> hunks = read_hunks(arguments);
    const std::string about = "Edit " + path;
    // The answer shows what stands around the change.
    if (context.permissions) {
      // The test is made for this tool, path and agent, and may be empty, in which case nothing is
      // kept back. It comes before the first read, because even the report of a conflict tells
      // about the content.
      const auto is_kept = context.permissions->kept_files(name(), path, context.agent);
      if (is_kept && is_kept(path)) {
        throw ToolError(ToolError::Kind::permission_denied,
                        about + ": the user keeps this file from being read");
      }
    }
    // Several hunks belong together, so they need the safer way.
    const bool several = arguments.find("edits");
    WorkspacePort& workspace = context.workspace;
    // These stand outside the `try` because the handler needs the text of the latest attempt, and
    // the answer needs the plan that was written.
    std::string original;
    WorkspaceStat found;
    EditPlan plan;
    // Others may change other lines meanwhile, above all where the way to the file is long. Agents
    // here take turns; who is elsewhere may come in between.
    constexpr int kMostAttempts = 5;
    // Never destroyed, so it can still be used while the program ends. The key is normalized as
    // text, which makes `a/./b` and `a/b` share a turn; links aren't followed for it. The turn
    // lasts until this method is left, so the change is also reported within it.
    static auto& editing = *new KeyedMutex<std::string>();
    const auto turn = editing.lock(written_path(workspace.root().text, path).lexically_normal());
    try {
      for (int attempt = 1;; ++attempt) {
        original = in_workspace(about, [&] { return workspace.read_file(path); });
        if (attempt == 1) found = in_workspace(about, [&] { return workspace.stat(path); });
        if (!is_utf8(original)) {
          throw ToolError(ToolError::Kind::failed, about + ": file is not valid UTF-8");
        }
        // Planned again on every attempt, since the old offsets and the old result belong to a
        // text that is gone. A change elsewhere in the file is thus kept, while one that touches
        // the searched text can end as a conflict.
        plan = plan_edits(original, hunks);
        const bool written = in_workspace(about, [&] {
          return several ? workspace.atomic_write_file_if_unchanged(path, original, plan.text)
                         : workspace.write_file_if_unchanged(path, original, plan.text);
        });
        if (written) break;
        if (attempt < kMostAttempts) continue;
        // With `replace_all` there can be far more spans than the report promises to show at most.
        plan.spans.resize(std::min(plan.spans.size(), kMostCandidates));
        throw EditConflict(
            "stale", "write conflict: the file changed since it was read. Re-read it and retry.",
            std::nullopt, plan.spans);
      }
    } catch (const EditConflict& conflict) {
      return report(conflict, path, original);
    }
    // Has to be made before both texts are moved into the change below.
    const UnifiedDiff diff = unified_diff(original, plan.text, path, 2);
    context.changed_file({path,
                          {.exists = true,
                           .mode = found.mode,
                           .content = std::move(original),
                           .changed_at_ms = found.changed_at_ms},
                          {true, found.mode, std::move(plan.text)}});
    // Replacements count places, not hunks: one hunk with `replace_all` that matches three times
    // gives 3 replacements and 1 applied hunk. The text has a shortened diff, the details have the
    // whole one.
    return {.text = "Updated " + path + " (" + std::to_string(plan.spans.size()) +
                    " replacement(s), +" + std::to_string(diff.lines_added) + "/-" +
                    std::to_string(diff.lines_removed) + " lines).\n" +
                    truncate_middle(diff.text, 12'000),
            .structured = Json{{"path", path},
                               {"replacements", plan.spans.size()},
                               {"hunks_applied", hunks.size()},
                               {"lines_added", diff.lines_added},
                               {"lines_removed", diff.lines_removed},
                               {"diff", diff.text}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> edit_tool() { return std::make_shared<EditTool>(); }

}  // namespace brask
