#include "agent/truncate_middle.h"

#include "base/text/utf8.h"

namespace brask {

std::string truncate_middle(std::string_view text, std::size_t characters,
                            std::string_view full_output) {
  const std::size_t all = count_characters(text);
  if (characters == 0 || all <= characters) return std::string(text);
  const std::size_t first = characters / 2;
  std::string cut(first_characters(text, first));
  cut += "\n…[" + std::to_string(all - characters) + " chars truncated";
  if (!full_output.empty()) cut.append("; full output: ").append(full_output);
  cut += "]…\n";
  cut += last_characters(text, characters - first);
  return cut;
}

}  // namespace brask
