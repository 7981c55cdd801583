/*
 * Keeps a shortened copy of each turn file of a session in memory, and reads the long form again
 * only for the turns that need it. A reading compares the stamp of each file with the one
 * remembered, opens in parallel those that differ, and hands out copies, so that callers can alter
 * their turns without touching the shared ones. Filling in the whole turns later goes back to the
 * files, but keeps what callers have meanwhile corrected in the outlines.
 */
#include "sessions/store/turn_outlines.h"

#include <algorithm>

#include "base/async/cancel.h"
#include "base/async/parallel.h"
#include "base/files/json_stamps.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "sessions/store/compaction_cards.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// On several threads when there are many.
void for_each_turn(auto& turns, const auto& action) {
  constexpr std::size_t kWorthAThread = 8;
  // The division drops the rest: 7 turns get one thread, 20 get three, and never more than there
  // are processors.
  each_in_parallel(std::min(processor_count(), 1 + turns.size() / kWorthAThread), turns,
                   [&](auto& turn) {
                     throw_if_cancelled();
                     action(turn);
                   });
}

void make_outline(DialogTurnData& turn) {
  constexpr std::size_t kKept = 400;  // more than anybody shows in a list
  UserMessageData& message = turn.user_message;
  message.content = shortened(trim(message.content), kKept);
  message.others = {};
  // It tells who is at work on the turn.
  if (turn.status != TurnStatus::inprogress) message.metadata.reset();
  for (ModelRoundData& round : turn.model_rounds) {
    std::erase_if(round.tool_items, [](const auto& item) { return !is_compaction_card(item); });
    // Whatever isn't named here is emptied, so a new field of a round is missing from outlines
    // until it is added.
    round = {.id = std::move(round.id),
             .turn_id = std::move(round.turn_id),
             .timestamp = round.timestamp,
             .tool_items = std::move(round.tool_items),
             .start_time = round.start_time,
             .end_time = round.end_time,
             .status = std::move(round.status)};
  }
  std::erase_if(turn.model_rounds, [](const auto& round) { return round.tool_items.empty(); });
  turn.others = {};
}

}  // namespace

std::vector<ViewTurn> TurnOutlines::read(const fs::path& sessions, const std::string& session_id) {
  const fs::path session = sessions / session_id;
  std::shared_ptr<const Turns> before;
  {
    // Held for the lookup only, not while files are read. The shared pointer keeps the old map
    // alive if another task replaces it meanwhile.
    const auto known = known_.lock();
    if (const auto* turns = known->find(session)) before = *turns;
    known->touch(session);
  }
  struct File {
    std::string name;
    Known known;
  };
  std::vector<File> files;
  std::vector<File*> changed;
  const fs::path directory = session_turns_dir(sessions, session_id);
  const JsonStamps stamps(directory);
  for (std::string& name : session_turn_files(sessions, session_id)) {
    const auto stamp = stamps.of(name);
    if (!stamp) continue;
    File& file = files.emplace_back(std::move(name), Known{*stamp, nullptr});
    if (!before) continue;
    const auto found = before->find(file.name);
    if (found != before->end() && found->second.stamp == *stamp) file.known = found->second;
  }
  // A loop of its own, since pointers taken while `files` still grows could dangle. A file that
  // couldn't be read has no turn, and so is tried again even with the same stamp.
  for (File& file : files) {
    if (!file.known.turn) changed.push_back(&file);
  }
  for_each_turn(changed, [&](File* file) {
    auto turn = read_view_turn(directory / file->name);
    if (!turn) return;
    make_outline(turn->turn);
    file->known.turn = std::make_shared<const ViewTurn>(*std::move(turn));
  });

  std::vector<ViewTurn> turns;
  turns.reserve(files.size());
  for (const File& file : files) {
    if (file.known.turn) turns.push_back(*file.known.turn);
  }
  // The sizes tell of removed files: with five known and four left, nothing has changed, yet the
  // fifth must be forgotten.
  if (!before || !changed.empty() || before->size() != files.size()) {
    auto now = std::make_shared<Turns>(files.size());
    // This empties `files`, so the turns have to be copied out before.
    for (File& file : files) now->emplace(std::move(file.name), std::move(file.known));
    known_.lock()->put(session, std::move(now));
  }
  // Done after storing, on the copies: the boundary is asked for at each call, and the remembered
  // outlines don't depend on it.
  arrange_turns(turns, staged_revert_boundary(session));
  return turns;
}

void read_whole_turns(std::vector<ViewTurn>& outlines) {
  for_each_turn(outlines, [](ViewTurn& outline) {
    // A turn that is only shown, such as an unsent one, has no file to read.
    if (outline.file.empty()) return;
    auto whole = read_view_turn(outline.file);
    if (!whole) return;
    DialogTurnData& turn = whole->turn;
    const DialogTurnData& known = outline.turn;
    if (turn.status == TurnStatus::inprogress && known.status == TurnStatus::cancelled) {
      settle_interrupted_turn(turn, std::nullopt);  // which couldn't be written
    }
    const bool is_compaction = known.kind == DialogTurnKind::manual_compaction;
    if (turn.kind != known.kind || (is_compaction && known.status == TurnStatus::completed)) {
      // The engine knew better.
      turn.kind = known.kind;
      turn.status = known.status;
      turn.end_time = known.end_time;
      turn.finish_reason = known.finish_reason;
    }
    // Has to come before the assignment, which replaces the outline that the cards come from.
    take_over_cards(whole->turn, outline.turn);
    outline = *std::move(whole);
  });
}

}  // namespace brask
