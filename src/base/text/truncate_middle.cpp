/*
 * Cuts the middle out of a long text, counting code points so that no character is split.
 */
#include "base/text/truncate_middle.h"

#include "base/text/utf8.h"

namespace brask {

std::string truncate_middle(std::string_view text, std::size_t limit,
                            std::string_view full_output_path) {
  const std::size_t characters = count_characters(text);
  if (limit == 0 || characters <= limit) return std::string(text);
  std::string cut(first_characters(text, limit / 2));
  cut += "\n…[" + std::to_string(characters - limit) + " chars truncated";
  if (!full_output_path.empty()) cut.append("; full output: ").append(full_output_path);
  // With an odd limit the end gets one more: of 5, 2 stay before the mark and 3 behind.
  return cut.append("]…\n").append(last_characters(text, limit - limit / 2));
}

}  // namespace brask
