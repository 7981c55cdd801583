/*
 * Reads, measures, copies and installs skill folders, along with the small JSON files in them that
 * tell where a skill is from. Fingerprints and copies both rest on entries_of(), so they keep the
 * same limits and refuse the same names and links. To install, a caller makes a SkillTarget, which
 * checks the directory and holds a lock on the name, and gives it to publish_skill(). That fills a
 * hidden directory within the same directory and then moves the result into place by its name.
 */
#include "extensions/skills/skill_folder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <span>
#include <system_error>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/copy_file.h"
#include "base/files/rename.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "extensions/skills/skill_names.h"

namespace brask {

// Explicit instantiation puts the code for these two records into this translation unit.
template struct RecordCode<SkillReceipt>;
template struct RecordCode<SkillImportOrigin>;

namespace {

namespace fs = std::filesystem;

// A name that is added here belongs in is_reserved_skill_file() too, or a skill could bring such a
// file along and vouch for itself.
constexpr std::string_view kReceipt = ".brask-skill-install.json";
constexpr std::string_view kHubOrigin = ".marivex-skillhub.json";
constexpr std::string_view kImport = ".brask-import.json";
constexpr std::string_view kOlderImport = ".marivex-import.json";

// Sizes are in bytes, so 50 << 20 is 52,428,800. The number of entries includes directories.
constexpr std::size_t kLargestReceipt = 8192, kLargestImport = 16384;
constexpr std::size_t kMostEntries = 1000;
constexpr std::uint64_t kLargestSkill = 50 << 20;

// Looks at a link itself, so one that leads nowhere exists too. If the look fails for another
// reason than absence, the answer is also yes.
bool exists_itself(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type() != fs::file_type::not_found;
}

// Of a file or directory itself. Throws Failure for anything else.
struct stat local_metadata(const fs::path& path) {
  struct stat status {};
  // A link isn't followed, so its own type fails the test below.
  if (::lstat(path.c_str(), &status) != 0) {
    throw Failure(fill_in("Cannot inspect {}: {}", path.string(), os_error(errno)));
  }
  if (!S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) {
    throw Failure("Unsupported link or special file in local Skill: " + path.string());
  }
  return status;
}

// "below" has slashes between its parts, as in "docs/a.md". A directory has a size here too, but
// it isn't added to the total.
struct SkillEntry {
  std::string below;  // its path in the skill
  std::uint64_t size = 0;
  bool is_directory = false;
};

// Gets a single part of a path. As entries_of() calls it at every depth, reserved names are
// refused in subdirectories as well.
void check_entry_name(const std::string& name) {
  if (!is_utf8(name)) throw Failure("Invalid Skill filename");
  if (is_reserved_skill_file(name) || !is_safe_path_component(name)) {
    throw Failure("Unsafe or reserved Skill filename: " + name);
  }
}

// All that is in a skill's folder, each directory before what is in it. A clone's history is not.
std::vector<SkillEntry> entries_of(const fs::path& folder) {
  std::vector<SkillEntry> all;
  // A stack instead of recursion; the empty text is the skill's folder itself. An entry is noted
  // while its parent is read and its content only later, which gives the promised order.
  std::vector<std::string> directories = {""};
  std::uint64_t size = 0;
  while (!directories.empty()) {
    throw_if_cancelled();
    const std::string directory = std::move(directories.back());
    directories.pop_back();
    std::error_code error;
    fs::directory_iterator at(directory.empty() ? folder : folder / directory, error);
    for (; !error && at != fs::directory_iterator(); at.increment(error)) {
      const std::string name = at->path().filename();
      if (directory.empty() && name == ".git") continue;  // else git would commit but a link to it
      check_entry_name(name);
      // Tested before adding: 1000 entries pass, and one more fails.
      if (all.size() == kMostEntries) throw Failure("Skill contains too many entries");
      const struct stat status = local_metadata(at->path());
      SkillEntry entry{directory.empty() ? name : directory + "/" + name,
                       static_cast<std::uint64_t>(status.st_size),
                       static_cast<bool>(S_ISDIR(status.st_mode))};
      if (entry.is_directory) {
        directories.push_back(entry.below);
      } else {
        size += entry.size;
      }
      if (size > kLargestSkill) throw Failure("Skill exceeds the extracted size limit");
      all.push_back(std::move(entry));
    }
    // An error ends the loop just as the last entry does. Without this test a folder read in part
    // would pass for a whole one.
    if (error) {
      throw Failure(fill_in("Cannot read {}: {}", (folder / directory).string(), os_error(error)));
    }
  }
  return all;
}

// Hashes a file piece by piece. One that can't be read has no content.
std::uint64_t add_content(const fs::path& path, std::uint64_t hash) {
  // O_NOFOLLOW refuses a link that has taken the file's place since the walk. O_NONBLOCK keeps a
  // pipe there from blocking the open until somebody writes.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file) return hash;
  std::string block(64 << 10, '\0');
  while (const std::size_t count = read_some(file.get(), block)) {
    // Goes on from the hash so far, so the pieces give the same result as the whole text would.
    hash = fnv1a(std::string_view(block).substr(0, count), hash);
  }
  return hash;
}

// For a skill of a marketplace that has put its own file there.
std::optional<std::string> hub_installation_source(const fs::path& folder) {
  try {
    const Json origin = parse_json(read_regular_text(folder / kHubOrigin, kLargestReceipt));
    const auto source = origin["installationSource"].text();
    // Counts only with version 1 and an id whose item is the folder's present name. After the
    // folder is renamed the file tells nothing.
    if (origin["version"].natural() != 1 || !source) return std::nullopt;
    const auto id = split_market_id(*source);
    if (!id || id->provider != "skillhub" || id->item != folder.filename().native()) {
      return std::nullopt;
    }
    return std::string(*source);
  } catch (const Failure&) {
    return std::nullopt;  // then it tells nothing
  }
}

// Whether the id is that of a skill which would lie in such a folder.
bool names_folder(const std::string& installation_id, std::string_view folder) {
  const auto id = split_market_id(installation_id);
  if (!id) return false;
  const auto coordinate = repository_coordinate(id->item);
  return (id->provider == "skillhub" ? id->item : coordinate->skill) == folder;
}

std::optional<SkillImportOrigin> import_origin_in(const fs::path& folder) {
  for (const std::string_view name : {kImport, kOlderImport}) {
    // Even a link that leads nowhere counts as being there, and so keeps the older file from being
    // read.
    if (!exists_itself(folder / name)) continue;
    try {
      auto origin =
          parse_record<SkillImportOrigin>(read_regular_text(folder / name, kLargestImport));
      const bool is_whole = std::ranges::none_of(
          std::array{&origin.import_id, &origin.source_key, &origin.source_path, &origin.source_id,
                     &origin.fingerprint},
          [](const std::string* text) { return is_blank(*text); });
      if (origin.schema_version == 1 && is_whole) return origin;
    } catch (const Failure&) {
      // A damaged one tells nothing, and the older one isn't about this folder any more.
    }
    return std::nullopt;
  }
  return std::nullopt;
}

// A hidden directory for what isn't finished. It goes with the object.
class PrivateDirectory {
 public:
  // Throws Failure.
  explicit PrivateDirectory(const fs::path& parent)
      : path_(parent / (".skill-stage-" + new_hex_id())) {
    // mkdir() fails when the name is taken, even by a link, so the directory is certainly new. The
    // mode shuts out other users. After a throw there is no object, and so no destructor that
    // would remove what somebody else has made.
    if (::mkdir(path_.c_str(), 0700) != 0) {
      throw Failure("Cannot create private Skill directory: " + os_error(errno));
    }
  }
  ~PrivateDirectory() {
    if (stays_) return;
    // A destructor must not throw, so a failure is only logged and the directory is left.
    std::error_code error;
    fs::remove_all(path_, error);
    if (error) {
      log_warning("skills", fill_in("Cannot remove temporary Skill directory {}: {}",
                                    path_.string(), os_error(error)));
    }
  }
  // A copy would remove the directory while the other object still uses it.
  PrivateDirectory(const PrivateDirectory&) = delete;
  PrivateDirectory& operator=(const PrivateDirectory&) = delete;

  const fs::path& path() const { return path_; }
  // For the user alone: it is none of what he shares with the project.
  void stay() {
    // Set first, so the directory is kept even if the file can't be written. The pattern "*"
    // covers the ".gitignore" itself too.
    stays_ = true;
    try {
      replace_file(path_ / ".gitignore", "*\n");
    } catch (const ReplaceError& error) {
      log_warning("skills", fill_in("Git may see {}: {}", path_.string(), os_error(error.code())));
    }
  }

 private:
  const fs::path path_;
  bool stays_ = false;
};

// Whether files were changed or added since the receipt was written, which is the last of a new
// skill. What programs keep there to be faster doesn't count.
bool was_worked_on(const fs::path& folder) {
  const auto changed = [](const fs::path& path) {
    struct stat status {};
    ::lstat(path.c_str(), &status);
    // The time of the last status change, which programs can't set back as they can the time of
    // modification. Seconds are compared first: (100, 5) is later than (100, 3).
    return std::pair(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
  };
  // Stays at zero when there is no receipt, so that practically any file then counts as changed.
  const auto installed = changed(folder / kReceipt);
  std::error_code error;
  fs::recursive_directory_iterator at(folder, error);
  for (; !error && at != fs::recursive_directory_iterator(); at.increment(error)) {
    const fs::path name = at->path().filename();
    // The times of directories aren't compared: a new "__pycache__" alters that of the directory
    // it is in.
    if (!fs::is_directory(at->symlink_status(error))) {
      if (changed(at->path()) > installed) return true;
    } else if (name == "__pycache__" || name == "node_modules") {
      at.disable_recursion_pending();
    }
  }
  return static_cast<bool>(error);  // then nobody knows
}

// Goes up to the root of the file system and refuses whatever exists but is a link or no
// directory. Parts that don't exist pass, because SkillTarget creates them afterwards.
void ensure_safe_native_root(const fs::path& root) {
  // After a link, ".." leads elsewhere than parent_path() does, so the walk would test the wrong
  // directories.
  if (std::ranges::find(root, "..") != root.end()) throw Failure("Invalid native Skill root");
  for (fs::path place = root;; place = place.parent_path()) {
    if (exists_itself(place) && !is_real_directory(place)) {
      throw Failure("Unsafe native Skill directory: " + place.string());
    }
    if (place == place.parent_path()) return;
  }
}

}  // namespace

std::string read_regular_text(const fs::path& path, std::size_t largest) {
  const struct stat status = local_metadata(path);
  if (!S_ISREG(status.st_mode)) throw Failure("Not a regular file: " + path.string());
  // One byte more than expected. For a file of 100 bytes and a limit of 8192 there are 101, so
  // after 100 bytes the next read still has room and can report the end with 0.
  std::string text(std::min<std::size_t>(static_cast<std::size_t>(status.st_size), largest) + 1,
                   '\0');
  std::size_t length = 0;
  try {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file) throw std::system_error(errno, std::generic_category());
    while (const std::size_t count = read_some(file.get(), std::span(text).subspan(length))) {
      length += count;
      if (length > largest) break;
      // With a full buffer the next read would ask for no bytes and its 0 would look like the end.
      // Beyond the limit a single byte is enough to see that the file is too large.
      if (length == text.size()) text.resize(std::min(2 * length, largest + 1));  // it has grown
    }
  } catch (const std::system_error& error) {
    throw Failure(fill_in("Cannot read {}: {}", path.string(), os_error(error.code())));
  }
  if (length > largest) throw Failure(fill_in("{} exceeds {} bytes", path.string(), largest));
  text.resize(length);
  if (!is_utf8(text)) throw Failure("Invalid UTF-8 in " + path.string());
  return text;
}

// A link to a directory isn't one, nor is anything that can't be looked at.
bool is_real_directory(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(fs::symlink_status(path, error));
}

// Stricter than ensure_safe_native_root(): each part has to exist, and a relative path is refused.
// It answers instead of throwing.
bool is_safe_real_directory_chain(const fs::path& path) {
  if (!path.is_absolute() || std::ranges::find(path, "..") != path.end()) return false;
  for (fs::path place = path;; place = place.parent_path()) {
    if (!is_real_directory(place)) return false;
    if (place == place.parent_path()) return true;
  }
}

bool is_reserved_skill_file(std::string_view name) {
  return std::ranges::any_of(
      std::array{kReceipt, kHubOrigin, kImport, kOlderImport},
      [&](std::string_view reserved) { return equal_ignoring_case(name, reserved); });
}

SkillFingerprint fingerprint_skill_folder(const fs::path& folder) {
  std::vector<SkillEntry> files = entries_of(folder);
  // Directories don't count, so an empty one changes nothing. Sorting makes the result independent
  // of the order in which the file system lists them.
  std::erase_if(files, [](const SkillEntry& entry) { return entry.is_directory; });
  std::ranges::sort(files, {}, &SkillEntry::below);
  std::uint64_t hash = fnv1a("");
  for (const SkillEntry& file : files) {
    // The zero byte can't be in a name and so ends it: "a" with the content "bc" differs from "ab"
    // with "c". Any change to this sequence makes fingerprints taken earlier useless.
    hash = fnv1a(std::string(1, '\0'), fnv1a(file.below, hash));
    hash = fnv1a("\xFF", add_content(folder / file.below, hash));
  }
  return {padded(hash, 16, 16), files.size()};
}

void copy_skill_tree(const fs::path& source, const fs::path& copy) {
  // The order of entries_of() makes each parent before its content. The folder of the copy itself
  // has to exist already.
  for (const SkillEntry& entry : entries_of(source)) {
    throw_if_cancelled();
    const std::string name = fs::path(entry.below).filename();
    try {
      if (entry.is_directory) {
        fs::create_directory(copy / entry.below);
      } else {
        copy_file_like(source / entry.below, copy / entry.below);
      }
    } catch (const std::system_error& failure) {
      throw Failure(fill_in("Cannot stage {}: {}", name, os_error(failure.code())));
    }
    // Compares with the size noted in the walk, so a file that has grown or shrunk since then
    // stops the copy.
    if (!entry.is_directory && fs::file_size(copy / entry.below) != entry.size) {
      throw Failure("Skill file changed during copy: " + name);
    }
  }
}

std::optional<SkillReceipt> installed_skill_receipt(const fs::path& folder, SkillLocation level) {
  const std::string name = folder.filename();
  if (!is_utf8(name) || !is_real_directory(folder)) return std::nullopt;
  // Only when there is no receipt at all may the marketplace's own file replace it. The receipt is
  // then put together from the folder's name, its level and that id.
  if (!exists_itself(folder / kReceipt)) {
    const auto source = hub_installation_source(folder);
    if (!source) return std::nullopt;
    return SkillReceipt{
        .level = std::string(to_word(level)), .dir_name = name, .installation_id = source};
  }
  try {
    validate_slug(name);
    auto receipt =
        parse_record<SkillReceipt>(read_regular_text(folder / kReceipt, kLargestReceipt));
    const auto& id = receipt.installation_id;
    // The receipt has to agree with where the folder lies now, so one that was copied along to
    // another name or level doesn't hold. An installation id excludes a local source and has to
    // fit the folder.
    const bool holds = receipt.version == 1 && receipt.level == to_word(level) &&
                       receipt.dir_name == name &&
                       (!id || (!receipt.local_source && names_folder(*id, name)));
    return holds ? std::optional(std::move(receipt)) : std::nullopt;
  } catch (const Failure&) {
    return std::nullopt;  // whatever it says doesn't hold for this folder
  }
}

// An empty answer means that the origin is unknown, be it for lack of such files or because one of
// them doesn't hold.
SkillProvenance read_skill_provenance(const fs::path& folder, SkillLocation level) {
  if (auto receipt = installed_skill_receipt(folder, level)) return *std::move(receipt);
  // A damaged receipt leaves open whose the folder is.
  if (exists_itself(folder / kReceipt) || exists_itself(folder / kHubOrigin)) return {};
  if (auto origin = import_origin_in(folder)) return *std::move(origin);
  return {};
}

void write_skill_receipt(const fs::path& folder, const SkillReceipt& receipt) {
  validate_slug(receipt.dir_name);
  const std::string text = write_record(receipt);
  // The same limit applies when it is read, so a larger one would be written but never accepted.
  if (text.size() > kLargestReceipt) throw Failure("Skill installation receipt is too large");
  try {
    replace_file(folder / kReceipt, text);
  } catch (const ReplaceError& error) {
    throw Failure("Failed to record Skill installation: " + os_error(error.code()));
  }
}

void write_hub_origin(const fs::path& folder, const std::string& installation_id) {
  try {
    // Version 1 is what hub_installation_source() asks for.
    replace_file(folder / kHubOrigin,
                 write_json({{"installationSource", installation_id}, {"version", 1}}));
  } catch (const ReplaceError& error) {
    throw Failure("Failed to write Skill origin: " + os_error(error.code()));
  }
}

void write_import_origin(const fs::path& folder, const SkillImportOrigin& origin) {
  atomic_write_json(folder / kImport, to_json(origin));
}

// Nothing is created before the name and the path have passed. The lock is taken last, on the
// resolved path, so that two ways to the same directory meet in the same lock.
SkillTarget::SkillTarget(const fs::path& directory, const std::string& name) : name_(name) {
  // Shared by all targets of the process and never destroyed, so a target that is still held at
  // exit keeps a valid mutex.
  static auto& targets = *new KeyedMutex<fs::path>();
  validate_slug(name);
  const fs::path wanted = fs::absolute(directory);
  ensure_safe_native_root(wanted);
  std::error_code error;
  fs::create_directories(wanted, error);
  if (error) throw Failure("Cannot create skills directory: " + os_error(error));
  directory_ = fs::canonical(wanted, error);
  if (error) throw Failure("Cannot resolve skills directory: " + os_error(error));
  // Some file systems take small and capital letters for the same.
  auto turn = targets.try_lock(directory_ / to_lower(name));
  // Doesn't wait for the other operation but fails at once.
  if (!turn) throw Failure("Another Skill operation is already in progress for this target");
  // Held as long as the target lives, and thus throughout publish_skill().
  turn_.emplace(*std::move(turn));
}

// Returns where the replaced skill is kept if it was worked on, and otherwise nothing.
std::optional<fs::path> publish_skill(const SkillTarget& target,
                                      const std::function<void(const fs::path&)>& fill,
                                      const std::function<bool()>& may_replace) {
  // Within the target's directory, hence on the same file system, where a rename needs no copying.
  // On any throw below it is removed along with what "fill" has put there.
  PrivateDirectory staging(target.directory());
  const fs::path folder = staging.path() / target.folder().filename();
  std::error_code error;
  fs::create_directory(folder, error);
  if (error) throw Failure("Cannot create private Skill directory: " + os_error(error));
  fill(folder);
  // Somebody may have put a link there since.
  ensure_safe_native_root(target.directory());
  try {
    if (!exists_itself(target.folder())) {
      rename_to_new(folder, target.folder());
      return std::nullopt;
    }
    // Asked only now, after the filling, so the answer is about what lies there at this moment.
    // Without a callback nothing is replaced.
    if (!may_replace || !may_replace()) {
      throw Failure("Skill already exists and is not owned by this installation");
    }
    exchange_names(folder, target.folder());
  } catch (const std::system_error& refused) {
    throw Failure(fill_in("Cannot atomically install {}: {}", target.folder().string(),
                          os_error(refused.code())));
  }
  // "folder" now names the old skill. Untouched, it goes with the staging directory; with changes
  // in it, both stay and the caller learns the path.
  if (!was_worked_on(folder)) return std::nullopt;
  staging.stay();
  return folder;
}

}  // namespace brask
