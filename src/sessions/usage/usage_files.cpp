/*
 * Keeps usage records in JSON files and holds an index of them in memory that follows the files. A
 * refresh has to come first: it loads the reset keys, compares the stamps of files, reads what is
 * new or changed in parallel, and then either adds the new entries to the index or builds it
 * again. Appending writes a record to a page of our own directory and enters it into the index
 * without another read. A reset only adds keys to a file and drops the index, so another refresh
 * is due before the index is used again.
 */
#include "sessions/usage/usage_files.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "base/async/parallel.h"
#include "base/async/wait.h"
#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "sessions/usage/short_pages.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Each append writes its page as a whole, so this bounds the work for one record.
constexpr std::size_t kMostRecordsOfPage = 512;
constexpr std::string_view kJson = ".json";

// "2025-01-31", if there is such a day.
bool is_day(std::string_view text) {
  // The length is checked first, so that the places below exist. The last check is for the
  // calendar: 2025-02-30 has the right form but is no day.
  if (text.size() != 10 || text[4] != '-' || text[7] != '-') return false;
  const auto year = parse_number<int>(text.substr(0, 4));
  const auto month = parse_number<unsigned>(text.substr(5, 2));
  const auto day = parse_number<unsigned>(text.substr(8, 2));
  return year && month && day &&
         std::chrono::year_month_day(std::chrono::year(*year), std::chrono::month(*month),
                                     std::chrono::day(*day))
             .ok();
}

// 10 for the day, 1 for the dot, 8 digits and 5 for ".json" make 24. With a fixed width, names
// sort by day and then by number.
bool is_page(std::string_view name) {  // 2025-01-31.00000000.json
  return name.size() == 24 && name[10] == '.' && name.ends_with(kJson) &&
         std::ranges::all_of(name.substr(11, 8), is_digit) && is_day(name.substr(0, 10));
}

bool is_file_of_day(std::string_view name) {
  return name.size() == 15 && name.ends_with(kJson) && is_day(name.substr(0, 10));
}

bool is_single_file(std::string_view name) { return name == "token_usage.json"; }

std::string page_name(std::string_view day, std::uint32_t number) {
  return std::string(day) + "." + padded(number, 8) + std::string(kJson);
}

}  // namespace

// Gives no records for a file without text or with malformed JSON, and leaves out single entries
// that can't be parsed. Only errors of the system become a Failure, through the try around the
// whole body.
std::vector<StoredTokenUsageRecord> UsageFiles::read_records(const fs::path& path) try {
  const bool may_be_short = is_page(path.filename().native());
  if (auto known = may_be_short ? read_short_form(path) : std::nullopt) return *std::move(known);
  Json content;
  const auto text = read_file(path);
  try {
    if (text) content = parse_json(*text);
  } catch (const JsonError& error) {
    log_warning("sessions",
                fill_in("Skipping malformed token usage file {}: {}", path.string(), error.what()));
  }
  std::vector<StoredTokenUsageRecord> records;
  std::size_t malformed = 0;
  // The entries may be the whole content or stand under "records", as write_page() puts them.
  JsonArray* items = content.array();
  if (!items) items = content.array("records");
  if (items) {
    records.reserve(items->size());
    for (Json& item : *items) {
      if (auto record = StoredTokenUsageRecord::parse(std::move(item))) {
        records.push_back(*std::move(record));
      } else {
        ++malformed;
      }
    }
  }
  if (malformed > 0) {
    log_warning("sessions", fill_in("Skipped {} malformed token usage entries in {}", malformed,
                                    path.string()));
  }
  // The short form is read instead of the page from then on, so it is kept only when it lacks
  // nothing. Otherwise the skipped entries would no longer be noticed.
  if (items && may_be_short && malformed == 0) keep_short_form(path, records);
  return records;
} catch (const std::system_error& error) {
  throw Failure(fill_in("Cannot read {}: {}", path.string(), error.code().message()));
}

UsageFiles::UsageFiles(const StorageRoots& roots)
    : reset_path_(roots.user_data_dir / "token_usage/daemon-records/reset.json") {
  // The order counts. The first directory is own(), where pages are written, and on a rebuild its
  // records come first, so that later repeats only fill their gaps. The reset file lies there too,
  // but is_page() turns its name down.
  directories_.push_back({reset_path_.parent_path(), is_page, {}});
  directories_.push_back({roots.user_data_dir / "token_usage/records", is_file_of_day, {}});
  directories_.push_back({roots.user_root / "token_usage/records", is_file_of_day, {}});
  directories_.push_back({roots.user_root, is_single_file, {}});
}

// Times of files stand still for some milliseconds. Nothing when another change could still get
// the same time as the last.
std::optional<std::int64_t> UsageFiles::settled_change(const fs::path& directory) {
  timespec now;
  ::clock_gettime(CLOCK_REALTIME_COARSE, &now);  // files have their times from there
  const auto stamp = json_file_stamp(directory);
  const std::int64_t reached = now.tv_sec * std::int64_t{1'000'000'000} + now.tv_nsec;
  // If the directory changed at 100 and the clock still shows 100, another change could get 100
  // too, so there is no answer. Once the clock shows 104, the answer is 100.
  return stamp && stamp->modified < reached ? std::optional(stamp->modified) : std::nullopt;
}

FileLock UsageFiles::lock_writers() const {
  // The lock file lies in this directory, so the directory has to exist first.
  fs::create_directories(directories_.front().path);
  try {
    return FileLock::acquire(directories_.front().path / ".writer.lock");
  } catch (const std::system_error& error) {
    throw Failure("Cannot lock token usage ledger: " + error.code().message());
  }
}

bool UsageFiles::refresh() {
  fault_.clear();
  // Comes before the files, because new reset keys drop the index, and take() already leaves out
  // records by them.
  refresh_reset_keys();
  std::vector<Stale> stale;
  try {
    stale = look_for_changes();
    read(stale);
  } catch (...) {
    own().changed.reset();  // nobody has read yet what has changed there
    throw;
  }
  // Goes on through all files even when the index is dropped on the way, since rebuild() needs the
  // new blocks of each.
  for (Stale& it : stale) {
    if (!take(it)) index_.reset();
  }
  if (index_) return !stale.empty();
  rebuild();
  return true;
}

void UsageFiles::check() const {
  if (!fault_.empty()) throw Failure(fault_);
}

void UsageFiles::refresh_reset_keys() {
  try {
    const auto stamp = json_file_stamp(reset_path_);
    if (stamp == reset_stamp_) return;
    // Read before the old keys are cleared: after a Failure here they stay in force, and as the
    // stamp stays old too, the next refresh tries again.
    const auto text = read_json_text(reset_path_);
    reset_keys_.clear();
    try {
      const Json keys = text ? parse_json(*text) : Json(JsonArray());
      const auto is_text = [](const Json& key) { return key.text().has_value(); };
      if (!keys.array() || !std::ranges::all_of(*keys.array(), is_text)) {
        throw JsonError("expected an array of texts");
      }
      for (const Json& key : *keys.array()) reset_keys_.insert(UsageKeys::of(*key.text()));
      // UsageKeys::are_in() also looks up strong keys that are zero, so a zero in here would leave
      // out every record that lacks an id or an attempt.
      reset_keys_.erase(0);  // which many records have instead of a key
    } catch (const JsonError& error) {
      set_aside(reset_path_, std::string("Unreadable token usage reset index: ") + error.what());
    }
    reset_stamp_ = stamp;
    // The index was built with the old keys and can't drop single records, so it has to be built
    // again.
    index_.reset();
  } catch (const Failure& failure) {
    fault_ = failure.what();
  }
}

// Drops the files that are gone, and gives those that are new or have changed.
std::vector<UsageFiles::Stale> UsageFiles::look_for_changes() {
  std::vector<Stale> stale;
  for (Directory& directory : directories_) {
    if (&directory == &own()) {
      // Taken before the listing, so a change during the listing shows up as a later time at the
      // next refresh. A time that hasn't settled is neither compared nor stored, and the directory
      // is listed.
      const auto changed = settled_change(directory.path);
      if (changed && changed == std::exchange(directory.changed, changed)) continue;
    }
    std::vector<std::string> names;
    std::error_code error;
    if (directory.holds == is_single_file) {
      // Needs no listing, as the stamp below tells whether the file is there.
      names = {"token_usage.json"};
    } else {
      for (fs::directory_iterator entry(directory.path, error), end; !error && entry != end;
           entry.increment(error)) {
        std::string name = entry->path().filename();
        std::error_code ignored;
        if (directory.holds(name) && entry->is_regular_file(ignored)) {
          names.push_back(std::move(name));
        }
      }
      // The walk below compares these names with the map's, which are sorted too.
      std::ranges::sort(names);
    }
    if (error && error != std::errc::no_such_file_or_directory) {
      const std::string fault = "Cannot list " + directory.path.string() + ": " + error.message();
      // Who doesn't know the pages would write over one.
      if (&directory == &own()) throw Failure(fault);
      // What was read from this directory earlier stays in use, and check() reports the fault.
      fault_ = fault;
      continue;
    }
    std::string path = directory.path.native() + "/";
    const std::size_t parent = path.size();
    // Walks along the known files beside the names. With "a" and "c" known and "b" and "c" found,
    // "a" is dropped, "b" goes in before "c", and "c" only has its stamp compared.
    auto known = directory.files.begin();
    const auto drop = [&] {
      known = directory.files.erase(known);
      index_.reset();
    };
    for (std::string& name : names) {
      path.replace(parent, path.npos, name);
      const auto stamp = json_file_stamp(path);
      // Gone since the listing. As `known` doesn't move on, the file is dropped by a later step
      // like any other that is gone.
      if (!stamp) continue;
      while (known != directory.files.end() && known->first < name) drop();
      if (known == directory.files.end() || known->first != name) {
        // A new file has no stamp yet, so it differs from the one found and counts as stale.
        known = directory.files.emplace_hint(known, std::move(name), File());
      }
      // The pointer stays valid while other files come and go, because a map doesn't move its
      // elements.
      if (known->second.stamp != stamp) stale.push_back({&known->second, path, *stamp, {}});
      ++known;
    }
    while (known != directory.files.end()) drop();
  }
  return stale;
}

void UsageFiles::read(std::vector<Stale>& stale) {
  if (stale.empty()) return;
  Guarded<std::string> fault;
  // Each task writes only to its own element; the origins and the fault are shared. If several
  // files fail, one fault remains.
  each_in_parallel(processor_count(), stale, [&](Stale& it) {
    try {
      it.records = usage_block(read_records(it.path), *origins_);
    } catch (const Failure& unreadable) {
      *fault.lock() = unreadable.what();
    }
  });
  if (fault.lock()->empty()) return;
  fault_ = *fault.lock();
  own().changed.reset();  // another look may find them readable
}

// False when the index no longer fits. Most files only grow; it takes what is new then.
bool UsageFiles::take(Stale& stale) {
  File& file = *stale.file;
  auto& records = stale.records;
  // The old stamp stays, so the file counts as stale at the next look. Until then its earlier
  // entries remain in use.
  if (!records) return true;
  const UsageBlock& entries = *records;
  std::size_t same = 0;
  for (const auto& block : file.blocks) {
    for (const UsageEntry& entry : *block) {
      // With 3 entries known and 5 read, three equal ones leave the last two as new. If one
      // differs or the file has become shorter, all of its entries are replaced and the index must
      // go.
      if (same == entries.size() || !(entries[same] == entry)) {
        file = {stale.stamp, {std::move(records)}};
        return false;
      }
      ++same;
    }
  }
  file.stamp = stale.stamp;
  if (same == entries.size()) return true;
  // Copies just the new entries into a block of their own. A file read for the first time keeps
  // its block as it is.
  if (same > 0) {
    const auto first_new = entries.begin() + static_cast<std::ptrdiff_t>(same);
    records = std::make_shared<const UsageBlock>(first_new, entries.end());
  }
  file.blocks.push_back(records);
  // If another file has already dropped the index, rebuild() finds this block among the file's.
  if (index_) index_->insert(std::move(records), reset_keys_);
  return true;
}

void UsageFiles::rebuild() {
  index_.emplace(*origins_);
  std::size_t size = 0;
  const auto for_each_block = [&](auto visit) {
    for (const Directory& directory : directories_) {
      for (const auto& [name, file] : directory.files) std::ranges::for_each(file.blocks, visit);
    }
  };
  // Counts repeated and reset records too, so the index gets room for at least as many as it will
  // hold.
  for_each_block([&](const auto& block) { size += block->size(); });
  index_->reserve(size);
  for_each_block([&](const auto& block) { index_->insert(block, reset_keys_); });
}

// Needs the lock of writers and a refresh under it, since the page is chosen from the files known
// here.
void UsageFiles::append(const StoredTokenUsageRecord& record) {
  // The page on disk, what is known of it and the index have to change together, which a cancel
  // halfway would prevent.
  const CancelShield shield;
  const std::string name = write_page(record);
  File& file = own().files[name];
  // With the stamp of our own write, the next look doesn't read the page again.
  file.stamp = json_file_stamp(own().path / name);
  // Nobody else writes yet. Once the clock has gone on, we know the pages without another look.
  for (int tries = 0; tries < 10 && !(own().changed = settled_change(own().path)); ++tries) {
    // After ten tries `changed` may still be empty, and then the next refresh lists the directory
    // as usual.
    sleep_for(std::chrono::milliseconds(1));
  }
  file.blocks.push_back(usage_block(std::span(&record, 1), *origins_));
  // Applies no reset keys, unlike rebuild(), so both agree only on records that is_reset() doesn't
  // know.
  index_->insert(file.blocks.back(), {});
}

// Gives the name of the page.
std::string UsageFiles::write_page(const StoredTokenUsageRecord& record) {
  const std::string day = to_rfc3339(record.timestamp).substr(0, 10);
  const auto& pages = own().files;
  auto last = pages.lower_bound(day + "/");  // comes right behind the "." of its pages
  Json page = {{"records", JsonArray()}, {"version", 1}};
  std::string name = page_name(day, 0);
  // One step back from there is the day's page with the highest number. If that belongs to another
  // day, this day has no page yet and starts with number 0.
  if (last != pages.begin() && (--last)->first.starts_with(day)) {
    name = last->first;
    Json stored;
    try {
      stored = read_json_file(own().path / name).value_or(Json());
    } catch (const Failure&) {
      // It's left as it is, like any that is full.
    }
    const JsonArray* records = stored["records"].array();
    // Only a readable page of this version with room left is continued. With 512 records in
    // 00000003, the next record opens 00000004.
    if (stored["version"] == 1 && records && records->size() < kMostRecordsOfPage) {
      page = std::move(stored);
    } else {
      name = page_name(day, *parse_number<std::uint32_t>(name.substr(11, 8)) + 1);
    }
  }
  page.array("records")->push_back(to_json(record));
  atomic_write_json(own().path / name, page);
  return name;
}

// Mostly one of the last.
std::optional<StoredTokenUsageRecord> UsageFiles::stored(const UsageEntry& wanted) const {
  const auto is_wanted = [&](const UsageEntry& entry) {
    // Without an id or attempt, only full equality counts. Below, zeros are excluded, or two
    // entries that both lack an id would match.
    if (entry.id == 0 && entry.attempt == 0) return entry == wanted;
    return (entry.id != 0 && entry.id == wanted.id) ||
           (entry.attempt != 0 && entry.attempt == wanted.attempt);
  };
  for (const Directory& directory : directories_) {
    for (const auto& [name, file] : directory.files | std::views::reverse) {
      for (const auto& block : file.blocks | std::views::reverse) {
        // The entries in memory tell which file is worth reading, so files without a match aren't
        // opened.
        if (std::ranges::none_of(*block, is_wanted)) continue;
        for (StoredTokenUsageRecord& record : read_records(directory.path / name)) {
          if (is_wanted({record, wanted.from})) return std::move(record);
        }
      }
    }
  }
  return std::nullopt;
}

void UsageFiles::reset(const std::function<bool(const UsageEntry&)>& matches) {
  std::set<std::string> keys;
  // Starts from the keys already there, so that earlier resets stay in force.
  const Json known = read_json_file(reset_path_).value_or(JsonArray());
  for (const Json& key : *known.array()) keys.emplace(*key.text());
  // Asks `matches` about the merged record in the index, so all reports of one request are reset
  // together. Entries reset before aren't in the index and are passed over.
  const auto is_meant = [&](const UsageEntry& entry) {
    const auto place = index_->find(entry);
    return place && matches(*index_->records()[*place]);
  };
  for (const Directory& directory : directories_) {
    for (const auto& [name, file] : directory.files) {
      const bool has_any = std::ranges::any_of(
          file.blocks, [&](const auto& block) { return std::ranges::any_of(*block, is_meant); });
      if (!has_any) continue;
      // Entries have only hashes of the ids, while the reset file needs their texts, so the
      // records are read again.
      for (const StoredTokenUsageRecord& record : read_records(directory.path / name)) {
        if (!is_meant({record, origins_->keep(record)})) continue;
        auto strong = record.strong_keys();
        if (strong.empty()) strong.push_back(record.scalar_identity());
        keys.insert(std::make_move_iterator(strong.begin()), std::make_move_iterator(strong.end()));
      }
    }
  }
  atomic_write_json(reset_path_, JsonArray(keys.begin(), keys.end()));
  // Sees the new stamp, takes over the keys and drops the index.
  refresh_reset_keys();
}

}  // namespace brask
