/*
 * Stores each turn as a JSON file of its own and reads a session back as an ordered list. The
 * number in a file's name serves to find and preselect files, while the index and ids inside
 * decide about order and identity, because several names can stand for one index. Writing prepares
 * the turn, looks for a file under another name, puts the new file in place and only then removes
 * the other. When a session is read, a broken file costs a warning and that one turn, but a
 * directory that can't be listed throws.
 */
#include "sessions/store/turn_files.h"

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <tuple>

#include "base/files/atomic_write_json.h"
#include "base/files/directory_tree.h"
#include "base/files/json_file.h"
#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "sessions/records/exec_command_input.h"
#include "sessions/store/tool_result_limits.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

struct TurnFile {
  std::uint64_t index;
  std::string name;
};

// Leading zeros don't count, so "turn-0007.json" and "turn_7.json" both give 7. The beginning and
// the end of a name can't overlap, so at least five characters are left for substr().
std::optional<std::uint64_t> turn_file_index(std::string_view name) {
  constexpr std::string_view kEnd = ".json";
  if (!(name.starts_with("turn-") || name.starts_with("turn_")) || !name.ends_with(kEnd)) {
    return std::nullopt;
  }
  name.remove_suffix(kEnd.size());
  return parse_number<std::uint64_t>(name.substr(5));
}

// By index. A missing directory has none.
std::vector<TurnFile> list_turn_files(const fs::path& directory) {
  std::vector<TurnFile> files;
  const bool listed = list_directory(directory, [&](std::string_view name, bool) {
    if (const auto index = turn_file_index(name)) files.push_back({*index, std::string(name)});
  });
  // errno is that of the listing, so nothing may come between the two. A session without turns may
  // have no directory yet.
  if (!listed && errno != ENOENT && errno != ENOTDIR) {
    throw Failure("Failed to read turns directory '" + directory.string() +
                  "': " + std::generic_category().message(errno));
  }
  std::ranges::stable_sort(files, {}, &TurnFile::index);
  return files;
}

}  // namespace

fs::path session_turns_dir(const fs::path& sessions, const std::string& session_id) {
  return sessions / session_id / "turns";
}

fs::path session_turn_path(const fs::path& sessions, const std::string& session_id,
                           std::uint64_t turn_index) {
  std::string number = std::to_string(turn_index);
  // 7 becomes "0007", while 12345 stays as it is. Sorted as text, "turn-12345" would come before
  // "turn-9999", which is why files are sorted by number.
  if (number.size() < 4) number.insert(0, 4 - number.size(), '0');
  return session_turns_dir(sessions, session_id) / ("turn-" + number + ".json");
}

std::optional<std::uint64_t> parse_turn_file_index(const fs::path& file) {
  return turn_file_index(file.filename().native());
}

void write_session_turn(const fs::path& sessions, DialogTurnData& turn,
                        std::optional<std::string> writer, bool is_draft) {
  // These belong to the file.
  for (const char* name : {"persistenceWriter", "isDraft", "schema_version", "schemaVersion"}) {
    turn.others.erase(name);
  }
  for (ModelRoundData& round : turn.model_rounds) {
    for (ToolItemData& item : round.tool_items) {
      normalize_exec_command_input(item.tool_name, item.tool_call.input);
      if (item.tool_result && item.tool_result->duration_ms) {
        // The time measured with the result takes precedence over that of the item.
        item.duration_ms = item.tool_result->duration_ms;
      }
    }
  }
  cap_turn_tool_results(turn);
  const fs::path path = session_turn_path(sessions, turn.session_id, turn.turn_index);
  // An older version has given it another name.
  std::optional<ViewTurn> older;
  // This has to happen before the write, since find_stored_turn() tries the usual path first and
  // would then find the new file. When that path exists, the search is spared.
  if (!fs::exists(path)) {
    older = find_stored_turn(sessions, turn.session_id, turn.turn_id, turn.turn_index);
  }
  StoredDialogTurnFile file{
      .persistence_writer = std::move(writer), .is_draft = is_draft, .turn = std::move(turn)};
  std::string text = write_record(file);
  // The turn was only lent to the file to avoid a copy. It goes back before the write, so that the
  // caller still has it when that throws.
  turn = std::move(file.turn);
  // All that was said and read, keys among it.
  atomic_write_serialized(path, std::move(text), {.mode = kOwnerOnly});
  std::error_code ignored;
  // Only now is the new file in place; removed earlier, the turn would be lost if the write
  // failed.
  if (older) fs::remove(older->file, ignored);
}

std::optional<StoredDialogTurnFile> read_turn_file(const fs::path& file) {
  return read_json_file<StoredDialogTurnFile>(file);
}

std::vector<std::string> session_turn_files(const fs::path& sessions, const std::string& session_id,
                                            std::uint64_t end) {
  std::vector<std::string> names;
  for (TurnFile& file : list_turn_files(session_turns_dir(sessions, session_id))) {
    // kEveryTurn is the largest index there is, and a file with just that index would fail the
    // first comparison.
    if (file.index < end || end == kEveryTurn) names.push_back(std::move(file.name));
  }
  return names;
}

std::optional<ViewTurn> read_view_turn(const fs::path& path) {
  try {
    // A missing file gives nothing without a warning, as it may have gone since the listing.
    if (auto file = read_turn_file(path)) {
      return ViewTurn{std::move(file->turn), path, std::move(file->persistence_writer),
                      file->is_draft};
    }
  } catch (const Failure& failure) {
    log_line("warning: failed to read turn file '" + path.string() + "': " + failure.what() +
             "; skipping");
  }
  return std::nullopt;
}

fs::path revert_journal(const fs::path& session) { return session / "session-revert.json"; }

std::optional<std::uint64_t> staged_revert_boundary(const fs::path& session) {
  try {
    const Json journal = read_json_file(revert_journal(session)).value_or(Json());
    const Json& version = first_member(journal, {"schemaVersion", "schema_version"});
    // A version that is missing or isn't a natural number counts as 1. Under another version the
    // members might mean something else, so no turn is hidden.
    if (version.natural().value_or(1) != 1) return std::nullopt;
    if (!equal_ignoring_case(journal["phase"].text().value_or(""), "staged")) return std::nullopt;
    return first_member(journal, {"boundaryTurn", "boundary_turn"}).natural();
  } catch (const Failure& failure) {
    log_warning("sessions", failure.what());
    return std::nullopt;
  }
}

void arrange_turns(std::vector<ViewTurn>& turns, std::optional<std::uint64_t> boundary) {
  if (boundary) {
    // The boundary itself is taken back too: with 2, only turns 0 and 1 stay.
    std::erase_if(turns, [&](const ViewTurn& it) { return it.turn.turn_index >= *boundary; });
  }
  const auto place = [](const ViewTurn& view) {
    return std::tuple(view.turn.turn_index, view.turn.timestamp);
  };
  // Most are in order, and moving thousands of them takes its time.
  if (!std::ranges::is_sorted(turns, {}, place)) std::ranges::stable_sort(turns, {}, place);
}

std::vector<ViewTurn> read_session_turn_files(const fs::path& sessions,
                                              const std::string& session_id, std::uint64_t end) {
  std::vector<ViewTurn> turns;
  const fs::path directory = session_turns_dir(sessions, session_id);
  // `end` is compared with the number in the name, the boundary below with the index in the turn.
  for (const std::string& name : session_turn_files(sessions, session_id, end)) {
    if (auto turn = read_view_turn(directory / name)) turns.push_back(*std::move(turn));
  }
  arrange_turns(turns, staged_revert_boundary(sessions / session_id));
  return turns;
}

std::vector<DialogTurnData> read_all_session_turns(const fs::path& sessions,
                                                   const std::string& session_id) {
  std::vector<DialogTurnData> turns;
  for (ViewTurn& view : read_session_turn_files(sessions, session_id)) {
    turns.push_back(std::move(view.turn));
  }
  return turns;
}

std::optional<ViewTurn> find_stored_turn(const fs::path& sessions, const std::string& session_id,
                                         const std::string& turn_id, std::uint64_t turn_index) {
  const auto read_same = [&](const fs::path& path) {
    auto view = read_view_turn(path);
    // A name proves nothing: the file may hold another turn of the same index, or one of no
    // session.
    if (view && (view->turn.session_id != session_id || view->turn.turn_id != turn_id ||
                 view->turn.turn_index != turn_index)) {
      view.reset();
    }
    return view;
  };
  const fs::path usual = session_turn_path(sessions, session_id, turn_index);
  if (auto view = read_same(usual)) return view;
  for (const TurnFile& file : list_turn_files(usual.parent_path())) {
    // Files with another number aren't opened, and the usual one has been read already.
    if (file.index != turn_index || file.name == usual.filename()) continue;
    if (auto view = read_same(usual.parent_path() / file.name)) return view;
  }
  return std::nullopt;
}

}  // namespace brask
