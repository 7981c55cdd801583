/*
 * Builds the text that the Chief gets as part of his system prompt and keeps him informed
 * afterwards. On mount the extension first records how the work stands and then appends the full
 * context. Before each turn it renders the work again and passes on only the lines that the
 * remembered text didn't have. In a session of anybody else nothing is remembered, and its turns
 * are left alone.
 */
#include "work/chief/chief_context.h"

#include <algorithm>

#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "models/engine_settings.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/overview_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/chief_prompt.h"
#include "work/chief/runs/assistants.h"

namespace brask {

namespace {

constexpr std::string_view kRules =
    R"(### Chief-of-Staff Orchestration Rules
- You are operating in the Chief-of-Staff (L2) workspace. Coordinate work across L1 assistants rather than duplicating specialist effort.
- Check prior assistant sessions (`super_agent_list_sessions`) before delegating so ongoing threads can be continued when relevant.
- Use `super_agent_dispatch` for direct delegation, `super_agent_propose_workflow` for multi-step plans needing visual review, and `super_agent_overview` to inspect active missions, workers, and pending approvals.)";

std::string work_now(ChiefStore& store) {
  return store.look([](Database& database) {
    return build_chief_orchestration_prompt(
        ledger::list_assistant_profiles(database), ledger::read_pool_stats(database),
        ledger::list_missions(database, false),
        ledger::list_approvals(database, ApprovalStatus::pending),
        ledger::list_alerts(database, ProactiveAlertStatus::active).size());
  });
}

std::string assistants_now(const WorkspaceStore& workspaces) {
  std::vector<std::string> lines;
  const auto catalog = workspaces.catalog_snapshot();
  for (const WorkspaceInfoDto* const it : catalog->assistants()) {
    if (it->is_chief()) continue;
    // An assistant without an id of its own goes by the id of its workspace.
    lines.push_back(
        fill_in("- `{}` ({}): {}; workspace: `{}`", it->name, it->assistant_id.value_or(it->id),
                filled(it->description).value_or("General assistant workspace"), it->root_path));
  }
  // Sorted, so that the text doesn't hang on the order of the catalog. Without assistants the
  // heading goes too, and chief_context() drops the blank part.
  std::ranges::sort(lines);
  return lines.empty() ? "" : "### Available L1 Assistants\n" + joined(lines, "\n");
}

class ChiefIntroduction final : public KernelExtension {
 public:
  explicit ChiefIntroduction(const ChiefDesk& desk) : desk_(desk) {}

  std::string_view id() const override { return "brask-super-agent"; }

  void on_mount(ExtensionMountCtx& session) override {
    if (!session.config.place.is_chief) return;
    // Taken before the context is built: what changes in between is told twice rather than missed.
    told_ = work_now(desk_.chief.store());
    session.append_system_prompt(chief_context(desk_));
  }

  // The instructions stay as they were, or each turn would pay for the whole context anew.
  void before_turn(BeforeTurnCtx& turn) override {
    if (!told_) return;
    const std::string now = work_now(desk_.chief.store());
    const auto before = split_lines(*told_);
    std::string news;
    for (const std::string_view line : split_lines(now)) {
      // Whole lines are compared. If "a, b" has become "a, c", only "c" is news: a line with a
      // changed number counts as new, and one that has gone isn't mentioned.
      if (std::ranges::find(before, line) == before.end()) news.append(line) += '\n';
    }
    if (!news.empty())
      turn.extra_context.push_back("What has changed in the work under you:\n" + news);
    // Replaced even without news, so that a line which goes away and comes back later is told
    // again.
    told_ = now;
  }

 private:
  const ChiefDesk& desk_;
  std::optional<std::string> told_;  // to the Chief, of the work
};

}  // namespace

std::string chief_context(const ChiefDesk& desk) {
  // Has to come first, since work_now() reads the profiles from the store.
  desk.sync_profiles();  // there may be an assistant whom nobody has looked at yet
  std::vector<std::string> parts;
  const auto add = [&](const auto& part) {
    // Each part is tried by itself, so that a failure in one doesn't cost the Chief the other.
    attempt<Failure>("chief", "The Chief isn't told of all", [&] {
      if (std::string text = part(); !is_blank(text)) parts.push_back(std::move(text));
    });
  };
  add([&] { return work_now(desk.chief.store()); });
  add([&] { return assistants_now(desk.sessions.workspaces()); });
  // Depends on nothing that is read, so the context has at least the rules.
  parts.emplace_back(kRules);
  return joined(parts, "\n\n");
}

std::shared_ptr<KernelExtension> chief_introduction(const ChiefDesk& desk) {
  return std::make_shared<ChiefIntroduction>(desk);
}

}  // namespace brask
