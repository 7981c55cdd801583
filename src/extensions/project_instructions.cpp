#include "extensions/project_instructions.h"

#include <filesystem>
#include <optional>
#include <string>
#include <utility>

#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "settings/project_files.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

constexpr std::string_view kHeading = "## Instructions of the project (AGENTS.md)";
constexpr std::string_view kIntroduction =
    "\n\nThe project brings these along for agents that work in it. What the user says goes before "
    "them.\n\n";

// Whole lines, as far as they fit.
std::string shortened(std::string text, const std::filesystem::path& file) {
  constexpr std::size_t kMost = 32 * 1024;
  if (text.size() <= kMost) return text;
  const std::size_t end = text.rfind('\n', kMost);
  text.resize(end == text.npos ? 0 : end);
  return text + fill_in("\n\n[This is the beginning. Read {} for the rest.]", file.native());
}

std::optional<std::string> read_instructions(const std::filesystem::path& directory) {
  const ProjectFiles files;
  // A working tree may lack a file that nobody has committed.
  for (const auto& place : {directory, main_directory(directory)}) {
    const auto file = place / "AGENTS.md";
    const auto text = files.read(file);
    if (text && !is_blank(*text)) return shortened(std::string(trim(*text)), file);
  }
  return std::nullopt;
}

class ProjectInstructions final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-project-instructions"; }

  void on_mount(ExtensionMountCtx& session) override { directory_ = session.config.workdir.here(); }

  void before_turn(BeforeTurnCtx& turn) override {
    if (!directory_ || (turn.holds ? turn.holds(kHeading) : was_told_)) return;
    was_told_ = true;
    if (const auto text = read_instructions(*directory_)) {
      turn.extra_context.push_back(std::string(kHeading) + std::string(kIntroduction) + *text);
    }
  }

 private:
  std::optional<std::filesystem::path> directory_;
  bool was_told_ = false;
};

}  // namespace

std::shared_ptr<KernelExtension> project_instructions() {
  return std::make_shared<ProjectInstructions>();
}

}  // namespace brask
