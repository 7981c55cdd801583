/*
 * Checks a manifest of surfaces in one pass: commands, then agent tools, then media domains, each
 * list first by its size and then entry by entry. The first breach ends it with a Failure, so
 * later ones go unreported.
 */
#include "sparks/records/surfaces.h"

#include <set>

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

template struct brask::RecordCode<brask::SparkSurfaceManifest>;

namespace brask {

namespace {

constexpr std::size_t kMostCommands = 32;
constexpr std::size_t kMostTools = 32;
constexpr std::size_t kMostDomains = 64;

void check(bool is_right, const std::string& complaint) {
  if (!is_right) throw Failure(complaint);
}

// Counts characters, not bytes, so accented text gets the full length; blank text fails even
// though it isn't empty.
bool has_length(std::string_view text, std::size_t most) {
  return !is_blank(text) && count_characters(text) <= most;
}

bool is_tool_name(std::string_view name) {
  return has_length(name, 64) && is_plain_word(name, "_-.:");
}

bool is_domain(std::string_view domain) {
  return !domain.empty() && domain.size() <= 253 && domain.find('/') == domain.npos &&
         !has_control_character(domain) && one_line(domain).find(' ') == std::string::npos;
}

}  // namespace

void SparkSurfaceManifest::validate() const {
  check(commands.size() <= kMostCommands,
        fill_in("spark_surfaces.commands exceeds max count ({})", kMostCommands));
  // Holds views into the strings of the manifest, which must not change while this runs.
  std::set<std::string_view> seen;
  for (const SparkCommandSpec& command : commands) {
    // Trimmed for the checks only: the stored id keeps its spaces, so whoever looks it up has to
    // allow for them.
    const std::string_view id = trim(command.id);
    check(has_length(id, 64), "spark_surfaces.commands[].id must be 1..=64 chars");
    check(seen.insert(id).second, fill_in("duplicate spark_surfaces command id: '{}'", id));
    check(has_length(command.title, 120),
          fill_in("spark_surfaces.commands['{}'].title must be 1..=120 chars", id));
    check(has_length(command.action, 64),
          fill_in("spark_surfaces.commands['{}'].action must be 1..={} chars", id, 64));
  }
  check(agent_tools.size() <= kMostTools,
        fill_in("spark_surfaces.agent_tools exceeds max count ({})", kMostTools));
  // Commands and tools are counted apart, so a tool may have the name of a command.
  seen.clear();
  for (const SparkAgentToolSpec& tool : agent_tools) {
    const std::string_view name = trim(tool.name);
    check(is_tool_name(name), fill_in("invalid spark_surfaces.agent_tools[].name: '{}'", name));
    check(seen.insert(name).second,
          fill_in("duplicate spark_surfaces agent_tool name: '{}'", name));
    check(has_length(tool.description, 500),
          fill_in("spark_surfaces.agent_tools['{}'].description must be 1..=500 chars", name));
  }
  check(media_domains.size() <= kMostDomains,
        fill_in("spark_surfaces.media_domains exceeds max count ({})", kMostDomains));
  for (const std::string& domain : media_domains) {
    check(is_domain(trim(domain)),
          fill_in("invalid spark_surfaces.media_domains entry: '{}'", domain));
  }
}

}  // namespace brask
