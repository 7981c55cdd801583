/*
 * Decides the name of an assistant and notes in its metadata where that name came from: "custom",
 * "identity" or "default". That note steers the next call: a custom name is kept, the others are
 * worked out again. Each assistant also gets a lasting number from a sequence in the catalogue,
 * which default names are built from.
 */
#include "workspaces/catalog/assistant_names.h"

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

constexpr const char* kNumber = "assistantNameNumber";
constexpr const char* kSource = "assistantNameSource";

std::optional<std::uint64_t> number_of(const WorkspaceInfoDto& record) {
  // Zero counts as no number.
  const auto number = record.metadata.value_or(Json())[kNumber].natural();
  return number == 0 ? std::nullopt : number;
}

// Older versions named assistants after their ids, and noted nothing of it.
bool has_old_default_name(const WorkspaceInfoDto& record) {
  const std::string id = record.assistant_id.value_or("");
  return std::ranges::any_of(std::array{"Assistant", "Dazi"}, [&](const std::string& word) {
    return record.name == word || record.name == word + " " + id;
  });
}

}  // namespace

std::string default_assistant_name(std::uint64_t number, std::string_view language) {
  const std::string word = to_lower(language).starts_with("zh") ? "助理" : "Assistant";
  // 0 and 1 give the bare word, 2 gives "Assistant 2".
  return number < 2 ? word : word + " " + std::to_string(number);
}

void name_assistant(WorkspaceCatalog& catalog, WorkspaceInfoDto& record,
                    std::string_view language) {
  // The record needs metadata before it gets here.
  Json& metadata = *record.metadata;
  if (!number_of(record)) {
    std::uint64_t& last = catalog.assistant_name_sequence;
    // The sequence may lag behind the records. At 0, with assistants numbered 1 and 4, it is
    // raised to 4 and the new one gets 5.
    for (const auto& [id, other] : catalog.workspaces) {
      last = std::max(last, number_of(other).value_or(0));
    }
    metadata.set(kNumber, ++last);
  }
  const auto source = metadata[kSource].text();
  // Without a note of the source, a name that doesn't look like an old default is taken for the
  // user's choice.
  if (source ? source == "custom" : !has_old_default_name(record)) {
    metadata.set(kSource, "custom");
  } else if (const auto name = trimmed_text(record.identity.value_or(Json())["name"])) {
    record.name = *name;
    metadata.set(kSource, "identity");
  } else {
    record.name = default_assistant_name(*number_of(record), language);
    metadata.set(kSource, "default");
  }
}

void note_chosen_name(WorkspaceInfoDto& record) {
  if (record.is_assistant()) record.metadata->set(kSource, "custom");
}

}  // namespace brask
