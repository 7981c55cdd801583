// The turns of a session on disk: "turns/turn-0007.json" in the directory of the
// session, which lies in a directory of sessions. Ids of sessions have been checked by
// the caller.
#pragma once

#include <cstdint>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "sessions/records/dialog_turn.h"

namespace brask {

std::filesystem::path session_turns_dir(const std::filesystem::path& sessions,
                                        const std::string& session_id);
std::filesystem::path session_turn_path(const std::filesystem::path& sessions,
                                        const std::string& session_id, std::uint64_t turn_index);

// The index of the turn in a file of that name, which may be an old one such as
// "turn_7.json". Nothing for every other file.
std::optional<std::uint64_t> parse_turn_file_index(const std::filesystem::path& file);

// Replaces the file of the turn, and makes the directories that are missing. What is
// written is what `turn` is afterwards: inputs of shell calls are normalized, and large
// results of tools cut. `writer` and `is_draft` are for the file, as StoredDialogTurnFile has them.
// Throws Failure; the file is then as it was.
void write_session_turn(const std::filesystem::path& sessions, DialogTurnData& turn,
                        std::optional<std::string> writer = {}, bool is_draft = false);

// Nothing when there is no such file. Throws Failure.
std::optional<StoredDialogTurnFile> read_turn_file(const std::filesystem::path& file);

inline constexpr std::uint64_t kEveryTurn = std::numeric_limits<std::uint64_t>::max();

// A turn and where it came from.
struct ViewTurn {
  DialogTurnData turn;
  std::filesystem::path file;  // empty for a turn that isn't on disk
  std::optional<std::string> persistence_writer;
  bool is_draft = false;
};

// The names of the files of the turns before that index, in the order of their indices. A missing
// directory has none. Throws Failure when it can't be listed.
std::vector<std::string> session_turn_files(const std::filesystem::path& sessions,
                                            const std::string& session_id,
                                            std::uint64_t end = kEveryTurn);

// Nothing, and a warning, when the file can't be read.
std::optional<ViewTurn> read_view_turn(const std::filesystem::path& file);

// Is there while the user takes turns of a session back. `session` is its directory.
std::filesystem::path revert_journal(const std::filesystem::path& session);
// The first of these turns, once that is under way.
std::optional<std::uint64_t> staged_revert_boundary(const std::filesystem::path& session);

// Leaves out the turns that are being taken back, and puts the others in order.
void arrange_turns(std::vector<ViewTurn>& turns, std::optional<std::uint64_t> boundary);

// The turns before that index in their order, without those that the user is about to take
// back. A file that can't be read is passed over, with a warning. Throws Failure when the
// directory is there but can't be listed.
std::vector<ViewTurn> read_session_turn_files(const std::filesystem::path& sessions,
                                              const std::string& session_id,
                                              std::uint64_t end = kEveryTurn);
std::vector<DialogTurnData> read_all_session_turns(const std::filesystem::path& sessions,
                                                   const std::string& session_id);

// The turn with exactly these ids, whatever its file is called.
std::optional<ViewTurn> find_stored_turn(const std::filesystem::path& sessions,
                                         const std::string& session_id, const std::string& turn_id,
                                         std::uint64_t turn_index);

}  // namespace brask
