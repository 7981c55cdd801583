#include "changes/worktrees/switched_branch.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "base/async/guarded.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class SwitchedBranch final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-switched-branch"; }

  void on_mount(ExtensionMountCtx& session) override {
    const auto here = session.config.workdir.here();
    const auto tree = here ? git_directories(*here) : std::nullopt;
    if (!tree) return;
    tree_ = *tree;
    read();
    seen_.lock()->way.clear();
  }

  // The chat may go on in another process, which hasn't seen what happened in between.
  Json state() const override {
    const std::string branch = seen_.lock()->branch;
    return branch.empty() ? JsonObject() : JsonObject{{"branch", branch}};
  }
  void restore(const Json& state) override {
    const std::string before(state["branch"].text().value_or(""));
    const auto seen = seen_.lock();
    if (!std::exchange(seen->is_new, false) || before.empty() || before == seen->branch) return;
    seen->way = fill_in("from {} to {}", before, seen->branch);
  }

  ToolCallDecision before_tool_call(std::string_view, std::string_view, const Json&) override {
    read();
    return {};
  }
  void after_tool_execution(std::string_view, std::string_view, const Json& arguments, bool,
                            const ToolOutput&) override {
    const std::string call = write_json(arguments);
    const auto has = [&](const char* word) { return call.find(word) != call.npos; };
    if (!has("checkout") && !has("switch") && !has("bisect")) return;
    const std::string before = seen_.lock()->way;  // of others
    read();
    seen_.lock()->way = before;
  }

  std::string news() override {
    read();
    const std::string way = std::exchange(seen_.lock()->way, "");
    if (way.empty()) return "";
    return fill_in(
        "Somebody else has switched the branch of this working tree: {}. What was committed here "
        "meanwhile is on the branch of that moment. Look where it is before you commit or push.",
        way);
  }

 private:
  struct Seen {
    bool is_new = true;
    std::string branch = {};
    std::size_t size = 0;  // of the log
    std::string way = {};  // "from main to fix, from fix to main"
  };

  // "{old} {new} Jo <jo@example.com> 1700000000 +0100\tcheckout: moving from main to fix"
  void read() {
    std::error_code error;
    const auto seen = seen_.lock();
    const auto file = tree_.own / "logs/HEAD";
    if (tree_.top.empty() || std::filesystem::file_size(file, error) == seen->size || error) return;
    const std::string log = readable_file(file).value_or("");
    const std::size_t known = std::min(seen->size, log.size());  // git shortens it at times
    for (const std::string_view line : split_lines(std::string_view(log).substr(known))) {
      constexpr std::string_view kMoving = "\tcheckout: moving ";
      const std::size_t at = line.find(kMoving);
      if (at == line.npos) continue;
      seen->way.append(seen->way.empty() ? "" : ", ").append(line.substr(at + kMoving.size()));
    }
    seen->size = log.size();
    seen->branch = tree_.branch().value_or("no branch");
  }

  GitDirectories tree_;  // empty outside of any, and on another machine
  Guarded<Seen> seen_;
};

}  // namespace

std::shared_ptr<KernelExtension> switched_branch() { return std::make_shared<SwitchedBranch>(); }

}  // namespace brask
