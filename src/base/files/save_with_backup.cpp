/*
 * Copies the present content of a document into a backup named after the time, removes the backups
 * beyond the wanted number, and then replaces the document. The names in the backup directory are
 * the only record: they are parsed into Made values, sorted newest first, and built again from
 * those. A failure on the way throws before the document is touched, except that an old backup
 * which can't be removed is only logged.
 */
#include "base/files/save_with_backup.h"

#include <algorithm>
#include <compare>
#include <functional>
#include <optional>
#include <regex>
#include <system_error>

#include "base/async/fair_mutex.h"
#include "base/failure.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/log/log.h"
#include "base/text/in_quotes.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// When a backup was made: the second, and a number for those that share it. The
// one after "20250131_235959_a.json" may be "20250131_235959-2_a.json".
struct Made {
  std::string second;
  int number = 1;

  // By second, whose fixed width makes text order the order of time, then by number: 10 comes
  // after 2, which file names in text order would turn round.
  auto operator<=>(const Made&) const = default;

  std::string name_for(const std::string& document) const {
    return second + (number > 1 ? "-" + std::to_string(number) : "") + "_" + document;
  }
};

// Nothing when the file is no backup of that very document.
std::optional<Made> made(const std::string& backup, const std::string& document) {
  // Nine digits at most, so that std::stoi can't overflow an int.
  static const std::regex kMade("([0-9]{8}_[0-9]{6})(?:-([0-9]{1,9}))?_");
  std::smatch match;
  if (!backup.ends_with(document)) return std::nullopt;
  const std::string start = backup.substr(0, backup.size() - document.size());
  // The whole start must match. For "a.json", the file "20250131_235959_b_a.json" leaves
  // "20250131_235959_b_" and is refused, since it belongs to "b_a.json".
  if (!std::regex_match(start, match, kMade)) return std::nullopt;
  return Made{match[1], match[2].matched ? std::stoi(match[2]) : 1};
}

// Does a step, and says which one it was when the system refuses it.
void step(const std::string& failure, const std::function<void()>& work) {
  try {
    work();
  } catch (const std::system_error& error) {
    throw Failure(failure + ": " + error.code().message());
  }
}

// Newest first.
std::vector<Made> all_made(const fs::path& backups, const std::string& document) {
  std::vector<Made> all;
  for (const auto& entry : fs::directory_iterator(backups)) {
    if (auto found = made(entry.path().filename(), document)) all.push_back(*std::move(found));
  }
  std::ranges::sort(all, std::greater());
  return all;
}

// Always newer than the latest, even when the clock was set back.
Made next_after(const std::vector<Made>& all) {
  std::string now = utc_now("%Y%m%d_%H%M%S");
  // When the latest is number 2 of 20250131_235959 and the clock shows that second or an earlier
  // one, the result is number 3 of the same second.
  if (all.empty() || all.front().second < now) return {std::move(now)};
  return {all.front().second, all.front().number + 1};
}

// The new backup is written before an old one goes, so a failure to write it costs none of the
// others.
void back_up(const fs::path& document, const fs::path& backups, std::size_t keep) {
  const std::string name = document.filename();
  std::optional<std::string> content;
  step("Failed to create backup", [&] { content = read_file(document); });
  // Without a document there is nothing to keep, and the backup directory isn't made either.
  if (!content) return;

  std::vector<Made> all;
  step("Failed to create backup directory", [&] { fs::create_directories(backups); });
  step("Failed to read backup directory", [&] { all = all_made(backups, name); });
  step("Failed to create backup", [&] {
    // This is only a first proposal: while create_file refuses the name, the loop below counts the
    // number up.
    Made made = next_after(all);
    // The document may hold secrets, and then its mode says so.
    const auto mode = static_cast<mode_t>(fs::status(document).permissions());
    while (!create_file(backups / made.name_for(name), *content, mode)) ++made.number;
    // At the front, because the loop below takes the list as newest first.
    all.insert(all.begin(), made);
  });
  // With keep 3 and four backups, only index 3, the oldest, goes. With keep 0 even the one just
  // made does.
  for (std::size_t i = keep; i < all.size(); ++i) {
    const fs::path old = backups / all[i].name_for(name);
    std::error_code error;
    fs::remove(old, error);
    if (error) {  // the next save tries again
      log_warning("files", "Failed to remove old backup " + in_quotes(old.native()) + ": " +
                               error.message());
    }
  }
}

}  // namespace

void save_with_backup(const fs::path& directory, const std::string& name, std::string_view text,
                      std::size_t keep) {
  // Never destroyed, so a save that still runs while the process exits can use it.
  static auto& savers = *new KeyedMutex<fs::path>();
  const fs::path document = directory / (name + ".json");
  // The normal form gives "a/./b.json" and "a/b.json" the same lock. It is held to the end, so no
  // other save here comes between backup and replacement.
  const auto turn = savers.lock(document.lexically_normal());

  step("Failed to create directory " + in_quotes(directory.native()),
       [&] { fs::create_directories(directory); });
  back_up(document, directory / "backups", keep);
  try {
    replace_file(document, text);
  } catch (const ReplaceError& error) {
    const bool writing = error.step == ReplaceError::Step::write;
    throw Failure((writing ? "Failed to write temp file: " : "Failed to rename temp file: ") +
                  error.code().message());
  }
}

std::vector<fs::path> backups_of(const fs::path& directory, const std::string& name) {
  const fs::path backups = directory / "backups";
  const std::string document = name + ".json";
  std::vector<fs::path> paths;
  // The iterator in all_made() would throw for a missing directory.
  if (!fs::exists(backups)) return paths;
  for (const Made& made : all_made(backups, document)) {
    paths.push_back(backups / made.name_for(document));
  }
  return paths;
}

}  // namespace brask
