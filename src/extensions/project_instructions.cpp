#include "extensions/project_instructions.h"

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <utility>

#include "agent/workspace_port.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "settings/project_files.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

constexpr const char* kFile = "AGENTS.md";
constexpr std::string_view kHeading = "## Instructions of the project (AGENTS.md)";
constexpr std::string_view kAnew =
    "\n\nThey have changed: what was told of them earlier doesn't count any more.";
constexpr std::string_view kNone = "\n\nThere are none now.";

// Whole lines, as far as they fit.
std::string shortened(std::string text, const std::string& file) {
  constexpr std::size_t kMost = 32 * 1024;
  if (text.size() <= kMost) return text;
  const std::size_t end = text.rfind('\n', kMost);
  text.resize(end == text.npos ? 0 : end);
  return text + fill_in("\n\n[This is the beginning. Read {} for the rest.]", file);
}

// The user has written them for agents, and believes that they are read.
std::string in_other_encoding(const std::string& file) {
  return fill_in(
      "[{} is in another encoding than UTF-8, so its instructions reach no agent. Tell the user "
      "that he has to save it as UTF-8.]",
      file);
}

// Whoever has packed the project may have linked it to any document of the user's. What he keeps in
// one place for all his projects is called like what it is.
bool is_for_agents(const std::filesystem::path& real, const std::filesystem::path& project) {
  std::error_code error;
  return real.filename() == kFile || real.filename() == "CLAUDE.md" ||
         is_within(real, std::filesystem::canonical(project, error));
}

std::string is_elsewhere(const std::string& file) {
  return fill_in(
      "[{} is a link to a document outside of the project, so what it says reaches no agent. Tell "
      "the user that instructions for all his projects have to be in a file called AGENTS.md.]",
      file);
}

std::string read_here(const std::filesystem::path& directory) {
  // A working tree may lack a file that nobody has committed.
  for (const auto& place : {directory, main_directory(directory)}) {
    const auto file = place / kFile;
    std::error_code error;
    const auto real = std::filesystem::canonical(file, error);
    if (error) continue;
    if (!is_for_agents(real, place)) return is_elsewhere(file.native());
    bool is_in_other_encoding = false;
    const auto text = ProjectFiles(place).read(file, &is_in_other_encoding);
    if (is_in_other_encoding) return in_other_encoding(file.native());
    if (text && !is_blank(*text)) return shortened(std::string(trim(*text)), file.native());
  }
  return "";
}

// The file on another machine, each look at which takes a while.
class FileElsewhere {
 public:
  std::string read(WorkspacePort& workspace) {
    const WorkspaceStat stat = workspace.stat(kFile);
    if (!stat.is_file || stat.size_bytes > ProjectFiles::kLargest) return "";
    const std::pair now(stat.size_bytes, stat.changed_at_ms);
    if (now == seen_ && stat.changed_at_ms != 0) return text_;
    const auto real = workspace.real_paths({kFile, "."});
    std::string text;
    // It may be a link to what is none of the project's.
    if (is_within(real.at(0), real.at(1))) text = workspace.read_file(kFile);
    text_ = is_utf8(text) ? shortened(std::string(trim(text)), kFile) : in_other_encoding(kFile);
    seen_ = now;
    return text_;
  }

 private:
  std::pair<std::uint64_t, std::uint64_t> seen_;
  std::string text_;
};

class ProjectInstructions final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-project-instructions"; }

  void on_mount(ExtensionMountCtx& session) override {
    directory_ = session.config.workdir.here();
    workspace_ = session.ports.workspace;
  }

  // Which of them the conversation has heard last.
  Json state() const override { return told_.empty() ? JsonObject() : JsonObject{{"told", told_}}; }
  void restore(const Json& state) override { told_ = state["told"].text().value_or(""); }

  void before_turn(BeforeTurnCtx& turn) override {
    is_wanted_ = turn.wants_instructions;
    std::string told = tell(turn.holds);
    if (!told.empty()) turn.extra_context.push_back(std::move(told));
  }
  std::string after_compaction(const HoldsText& holds) override { return tell(holds); }

 private:
  std::string tell(const HoldsText& holds) {
    if (!is_wanted_) return "";
    std::string text;
    try {
      text = directory_ ? read_here(*directory_) : elsewhere_.read(*workspace_);
    } catch (const WorkspaceError& error) {  // the agent will hear of that soon enough
      log_warning("extensions", std::string("AGENTS.md can't be read: ") + error.what());
      return "";
    }
    const bool is_held = holds && holds(kHeading);
    const std::string version = sha256_hex(text);
    const bool is_new = told_ != version;
    // A summary may have the heading, and not the text.
    if (is_held ? !is_new && holds(text) : text.empty()) return "";
    told_ = version;
    std::string told(kHeading);
    if (is_held && is_new) told += text.empty() ? kNone : kAnew;
    if (!text.empty()) told.append("\n\n").append(kBroughtByProject).append("\n\n").append(text);
    return told;
  }

  bool is_wanted_ = false;
  std::optional<std::filesystem::path> directory_;  // on this machine
  std::shared_ptr<WorkspacePort> workspace_;
  FileElsewhere elsewhere_;
  std::string told_;
};

}  // namespace

std::shared_ptr<KernelExtension> project_instructions() {
  return std::make_shared<ProjectInstructions>();
}

}  // namespace brask
