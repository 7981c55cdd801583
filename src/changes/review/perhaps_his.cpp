#include "changes/review/perhaps_his.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <map>

#include "agent/permission/shown_files.h"
#include "agent/tool_effects.h"

namespace brask {

namespace fs = std::filesystem;

bool is_unseen(const ToolItemData& tool) {
  const ToolEffect effect = effect_of(tool.tool_name);
  const auto line = tool.tool_call.input["cmd"].text();
  if (effect == ToolEffect::runs_commands && line) return !only_reads(*line);
  return effect != ToolEffect::edits && !changes_no_files(effect);
}

void NamedByCommands::add(const DialogTurnData& turn) {
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const ToolItemData& tool : round.tool_items) {
      if (!is_unseen(tool)) continue;
      add(write_json(tool.tool_call.input));
      commands_.push_back({tool.start_time, tool.end_time.value_or(now_ms())});
    }
  }
}

bool NamedByCommands::ran_at(std::uint64_t moment) const {
  return std::ranges::any_of(commands_,
                             [&](const AtWork& it) { return it.on({}, moment, moment); });
}

// Takes the arguments of a tool, as JSON: so a backslash stands before what ends a line.
void NamedByCommands::add(std::string_view said) {
  constexpr std::string_view kInNames = "_-+@~./";
  const auto is_in_name = [&](unsigned char c) {
    return std::isalnum(c) != 0 || c >= 0x80 || kInNames.find(c) != kInNames.npos;
  };
  while (!said.empty()) {
    const std::size_t size = std::ranges::find_if_not(said, is_in_name) - said.begin();
    if (size > 0) files_.insert(fs::path(said.substr(0, size)).filename());
    said.remove_prefix(size > 0 ? size : said.front() == '\\' ? 2 : 1);
  }
}

std::vector<std::string> NamedByCommands::leave_out(std::vector<std::string> files) const {
  constexpr std::size_t kMany = 20;
  std::erase_if(files, [&](const fs::path& file) { return files_.contains(file.filename()); });
  std::map<fs::path, std::size_t> alike;  // by their outermost folders, and by what they are
  const auto kinds_of = [](const fs::path& file) {
    return std::array{*file.begin() / "", "*" / file.extension()};
  };
  for (const std::string& it : files) {
    for (const fs::path& kind : kinds_of(it)) ++alike[kind];
  }
  std::erase_if(files, [&](const std::string& it) {
    return std::ranges::any_of(kinds_of(it),
                               [&](const fs::path& kind) { return alike[kind] > kMany; });
  });
  return files;
}

}  // namespace brask
