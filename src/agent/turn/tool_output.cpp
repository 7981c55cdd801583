/*
 * Holds a tool's text to a limit counted in characters, first putting the whole text into a file
 * of the session if it can, and tells failed calls from others by flag, structured result or the
 * start of the text.
 */
#include "agent/turn/tool_output.h"

#include <system_error>

#include "agent/engine_session.h"
#include "agent/truncate_middle.h"
#include "base/crypto/random.h"
#include "base/files/replace_file.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

std::optional<CutOutput> bound_tool_output(ToolOutput& output, std::size_t limit,
                                           const std::optional<std::filesystem::path>& session) {
  // Zero means no limit. A text has no more characters than bytes, so one that fits by bytes
  // needn't be counted.
  if (limit == 0 || output.text.size() <= limit) return std::nullopt;
  const std::size_t characters = count_characters(output.text);
  if (characters <= limit) return std::nullopt;
  if (!output.full_output_path && session) {
    try {
      const auto directory = EngineSession(*session).outputs();
      std::filesystem::create_directories(directory);
      const auto path = directory / ("tool_" + new_hex_id() + ".txt");
      replace_file(path, output.text, {.mode = kOwnerOnly});
      // Set only once the file is written: if that fails with a system error, the text is cut all
      // the same, without a new path to name.
      output.full_output_path = path;
    } catch (const std::system_error& error) {
      log_warning("agent", std::string("Can't keep the whole output of a tool: ") + error.what());
    }
  }
  output.text = truncate_middle_smart(output.text, limit, output.full_output_path.value_or(""));
  return CutOutput{characters, count_characters(output.text)};
}

bool is_failure(const ToolOutput& output) {
  if (output.is_error) return true;
  if (output.structured && std::as_const(*output.structured)["ok"].boolean() == false) return true;
  const std::string_view text = trim_start(output.text);
  return text.starts_with(R"({"ok":false)") || text.starts_with(R"({"ok": false)");
}

}  // namespace brask
