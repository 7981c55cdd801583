#include "changes/worktrees/switched_branch.h"

#include <string>
#include <utility>

#include "base/async/guarded.h"
#include "base/git/linked_tree.h"
#include "base/text/fill_in.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class SwitchedBranch final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-switched-branch"; }

  void on_mount(ExtensionMountCtx& session) override {
    const auto here = session.config.workdir.here();
    tree_ = here ? git_directories(*here) : std::nullopt;
  }

  // The chat may go on in another process, which hasn't seen what happened in between; or in
  // another working tree, whose branch says nothing of this one.
  Json state() const override {
    const std::string branch = seen_.lock()->branch;
    if (!tree_ || branch.empty()) return JsonObject();
    return {{"tree", tree_->top.native()}, {"branch", branch}};
  }
  void restore(const Json& state) override {
    const auto seen = seen_.lock();
    if (!tree_ || !seen->branch.empty() || state["tree"] != tree_->top.native()) return;
    seen->branch = state["branch"].text().value_or("");
  }

  ToolCallDecision before_tool_call(std::string_view, std::string_view, const Json&) override {
    look();
    return {};
  }
  void after_tool_execution(std::string_view, std::string_view, const Json& arguments, bool,
                            const ToolOutput&) override {
    const std::string call = write_json(arguments);
    const auto has = [&](const char* word) { return call.find(word) != call.npos; };
    if (!has("checkout") && !has("switch") && !has("bisect")) return;
    const std::string before = seen_.lock()->way;  // of others
    look();
    seen_.lock()->way = before;
  }

  std::string news() override {
    look();
    const std::string way = std::exchange(seen_.lock()->way, "");
    if (way.empty()) return "";
    return fill_in(
        "Somebody else has switched the branch of this working tree: {}. What was committed here "
        "meanwhile is on the branch of that moment. Look where it is before you commit or push.",
        way);
  }

 private:
  struct Seen {
    std::string branch = {};  // empty before the first look
    std::string way = {};     // "from main to fix, from fix to main"
  };

  void look() {
    // A rebase ends on the branch where it has begun.
    if (!tree_ || tree_->under_way().contains("rebase")) return;
    const auto seen = seen_.lock();
    const std::string now = tree_->branch().value_or("no branch");
    const std::string before = std::exchange(seen->branch, now);
    if (before.empty() || before == now) return;
    seen->way += fill_in("{}from {} to {}", seen->way.empty() ? "" : ", ", before, now);
  }

  std::optional<GitDirectories> tree_;  // nothing outside of any, and on another machine
  Guarded<Seen> seen_;
};

}  // namespace

std::shared_ptr<KernelExtension> switched_branch() { return std::make_shared<SwitchedBranch>(); }

}  // namespace brask
