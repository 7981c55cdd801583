/*
 * Carries out the file methods that a Spark asks for, within the folders that its policy grants.
 * call_files finds the operation in kMethods and runs it on a FileCalls made for that one call.
 * There place_of splits a path into a granted scope and a place, and entry or changed_entry
 * refuses secrets, other Sparks and, for changes, what the store keeps. The work is then done
 * through a confined::Entry or a descriptor opened from it. Errors of the system and of confined
 * leave as Failure.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <optional>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/files/confined.h"
#include "base/files/file_lock.h"
#include "base/files/is_within.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "settings/secret_places.h"
#include "sparks/host_calls/host_call.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// One answer has to fit into memory, several times.
constexpr std::size_t kLargestFile = 256 * 1024 * 1024;

enum class Access { read, write };

// What the store keeps in a Spark's directory. A Spark that could write it would choose its own
// code and rights.
constexpr auto kOfTheStore = std::to_array<std::string_view>(
    {"spark.json", "meta.json", "manifest.json", "package.json", "compiled.html", "source",
     "versions", "drafts", "draft.json", "snapshots", "customization.json", ".customization.json",
     ".builtin-manifest.json"});
// How the names of others begin: of those that are being written, of the jobs with their lock, and
// of the database. SQLite has a part of that in our memory: whoever cuts it off ends the daemon.
constexpr std::string_view kInUse[] = {".brask-json-", "schedules.json", "spark.db"};

std::string text_param(const Json& params, std::string_view name) {
  const auto text = params[name].text();
  if (!text) throw Failure(fill_in("missing param: {}", name));
  return std::string(*text);
}

// "path" wins if both names are sent, even if it holds no text: then the call fails and "p" isn't
// tried.
std::string path_param(const Json& params) {
  const Json& path = params.find("path") ? params["path"] : params["p"];
  if (!path.text()) throw Failure("missing path");
  return std::string(*path.text());
}

bool flag(const Json& params, std::string_view name) { return params[name].boolean() == true; }

// Any encoding but "base64" takes the text itself as the bytes. Missing data counts as empty, so a
// writeFile without it leaves an empty file.
std::string data_in(const Json& params) {
  const std::string_view data = params["data"].text().value_or("");
  if (params["encoding"].text() != "base64") return std::string(data);
  auto bytes = from_base64(data);
  if (!bytes) throw Failure("The data isn't base64");
  return *std::move(bytes);
}

class FileCalls {
 public:
  // The policy is kept by reference and has to outlive this object. weakly_canonical also takes
  // paths whose end doesn't exist yet.
  FileCalls(const HostCaller& caller, const HostPolicy& policy)
      : policy_(policy),
        own_(caller.directory),
        home_(fs::weakly_canonical(caller.directory)),
        sparks_(fs::weakly_canonical(caller.sparks_root)) {}

  // Each takes what the Spark has sent with its call.

  Json read(const Json& params) const {
    // Without "base64" the bytes pass through to_utf8, because the answer is a JSON text. Whoever
    // needs the exact bytes of a picture has to ask for base64.
    const std::string bytes = read_all(entry(path_param(params)).open_regular_file(O_RDONLY));
    return params["encoding"].text() == "base64" ? to_base64(bytes) : to_utf8(bytes);
  }

  Json write(const Json& params) const {
    // Both are read before the file is opened. Data that isn't base64 thus fails while an old file
    // still has its content, and no new one is made.
    const std::string path = path_param(params), bytes = data_in(params);
    // There is no O_TRUNC, as it would empty the file before its turn has come and before there is
    // room. The order is turn, room, bytes from the start, then the cut: "m" over "mine" is "mine"
    // again until the cut leaves "m".
    const Descriptor file = changed_entry(path).open_regular_file(O_RDWR | O_CREAT);
    const auto turn = wait_for_turn(file);
    make_room(file, bytes.size());
    write_all(file.get(), bytes);
    cut(file, bytes.size());
    return {};
  }

  Json append(const Json& params) const {
    const std::string path = path_param(params), bytes = data_in(params);
    // O_APPEND puts the bytes at the end as it is when they are written, so text that another call
    // has added in the meantime isn't written over.
    const Descriptor file = changed_entry(path).open_regular_file(O_WRONLY | O_CREAT | O_APPEND);
    const auto turn = wait_for_turn(file);
    write_all(file.get(), bytes);
    return {};
  }

  Json list(const Json& params) const {
    const std::string path = path_param(params);
    JsonArray found;
    // The paths in the answer are built on the path as it was sent, not on the place behind the
    // links. Sent back in a later call, they match the same grant.
    for (const auto& [name, is_directory] : entry(path).list()) {
      found.push_back({{"name", name},
                       {"path", (fs::path(path) / name).string()},
                       {"isDirectory", is_directory}});
    }
    return found;
  }

  Json describe(const Json& params) const {
    const struct stat found = entry(path_param(params)).metadata();
    return {{"size", found.st_size},
            {"isDirectory", bool(S_ISDIR(found.st_mode))},
            {"isFile", bool(S_ISREG(found.st_mode))}};
  }

  Json access(const Json& params) const {
    // The description is dropped. What counts is that metadata fails for an entry that doesn't
    // exist; read or write modes aren't looked at.
    describe(params);
    return {};
  }

  Json make_directory(const Json& params) const {
    const bool recursive = flag(params, "recursive");
    // This can't use changed_entry, which refuses the Spark's own directory along with the rest of
    // the sparks root.
    const auto [scope, place] = place_of(path_param(params), Access::write);
    // Many make sure of their own directory before they write there.
    if (place != home_) refuse_if_kept(place);
    // Parents are made from the scope downwards, so the scope itself has to exist. With scope /s
    // and place /s/a/b, mkdir_all gets "a/b". A place equal to its scope has nothing below it and
    // takes the plain mkdir.
    if (recursive && place != scope) {
      confined::Directory::open(scope).mkdir_all(place.lexically_relative(scope));
      return {};
    }
    const auto entry = confined::Entry::authorized(scope, place);
    try {
      entry.mkdir();
    } catch (const std::system_error& error) {
      // A recursive call is content with a directory that is there already. A file of that name,
      // any other error, or a call that isn't recursive still fails.
      if (error.code() != std::errc::file_exists || !recursive) throw;
      if (!S_ISDIR(entry.metadata().st_mode)) throw;
    }
    return {};
  }

  Json remove(const Json& params) const {
    try {
      changed_entry(path_param(params)).remove(flag(params, "recursive"));
    } catch (const std::system_error& error) {
      // "force" forgives a missing entry and nothing else: a directory that isn't empty still
      // needs "recursive".
      const bool is_gone = error.code() == std::errc::no_such_file_or_directory;
      if (!is_gone || !flag(params, "force")) throw;
    }
    return {};
  }

  Json copy(const Json& params) const {
    const std::string from = text_param(params, "src"), to = text_param(params, "dst");
    const Descriptor source = entry(from).open_regular_file(O_RDONLY);
    const Descriptor target = changed_entry(to).open_regular_file(O_RDWR | O_CREAT);
    // Compared by device and inode, so two names of one file are found too. It has to come before
    // the target is written to or cut, as that would change the source under the reading.
    if (is_same_file(source, target)) return {};
    const auto turn = wait_for_turn(target);
    make_room(target, size_of(source));
    std::array<char, 64 * 1024> piece;
    std::size_t copied = 0;
    while (const std::size_t length = read_some(source.get(), piece)) {
      write_all(target.get(), {piece.data(), length});
      copied += length;
    }
    // Cut to what was really read. The size that make_room got may be outdated if the source has
    // changed during the copy.
    cut(target, copied);
    return {};
  }

  Json rename(const Json& params) const {
    const std::string from = text_param(params, "oldPath"), to = text_param(params, "newPath");
    // The source has to pass the rules for changes as well, since it disappears from its old
    // place. Both ends are checked before anything moves.
    const auto source = changed_entry(from);
    source.rename(changed_entry(to));
    return {};
  }

 private:
  [[noreturn]] static void refuse() { throw Failure("Filesystem path not allowed"); }

  // A folder that the Spark may use, as the user has it behind his links, and what is named there.
  struct Place {
    fs::path scope, path;
  };

  // Finds the deepest granted folder that holds the path. With grants /a and /a/b, the path /a/b/c
  // gets the scope /a/b and "c" below it. The comparison goes by the names as written, so ".." has
  // to be refused afterwards: it would lead out of the folder again.
  Place place_of(const std::string& path, Access access) const {
    fs::path deepest;
    for (const std::string& scope : access == Access::read ? policy_.read : policy_.write) {
      if (!scope.starts_with('/') || !is_within(path, scope)) continue;
      if (deepest.empty() || is_within(scope, deepest)) deepest = scope;
    }
    // It could have made a link in its own directory.
    if (is_within(deepest, own_)) deepest = own_;
    const fs::path below = deepest.empty() ? "." : fs::path(path).lexically_relative(deepest);
    try {
      // A malformed path is reported as invalid even if no folder fits; a proper one without a
      // grant reaches refuse.
      if (deepest.empty()) confined::validate_absolute(path);
      if (below != ".") confined::validate_relative(below);
    } catch (const confined::Forbidden&) {
      throw Failure("Invalid filesystem path");
    }
    if (deepest.empty()) refuse();
    // Links that lead to the granted folder are resolved here. Names below it are appended as they
    // are, and confined::Entry deals with links among them.
    const fs::path scope = fs::weakly_canonical(deepest);
    return {scope, below == "." ? scope : scope / below};
  }

  confined::Entry entry(const std::string& path) const {
    const auto [scope, place] = place_of(path, Access::read);
    // Checked on the place behind the links of the scope, so a granted link to the sparks root
    // opens no other Spark.
    refuse_if_of_others(place);
    if (SecretPlaces().hold(place)) refuse();
    return confined::Entry::authorized(scope, place);
  }
  confined::Entry changed_entry(const std::string& path) const {
    const auto [scope, place] = place_of(path, Access::write);
    refuse_if_kept(place);
    // Moved elsewhere, they could be read.
    const SecretPlaces secrets;
    // lie_below matters for directories: renaming one would take the secrets in it along.
    if (secrets.hold(place) || secrets.lie_below(place)) refuse();
    return confined::Entry::authorized(scope, place);
  }

  // Refuses what the store keeps, every directory that holds it, and all other Sparks. Some disks
  // take "SPARK.json" for the same.
  void refuse_if_kept(const fs::path& path) const {
    const fs::path target = to_lower(path.string());
    const fs::path home = to_lower(home_.string());
    const fs::path root = to_lower(sparks_.string());
    // Both directions count: what lies under the sparks root, and each directory above it, whose
    // removal or renaming would take the Sparks with it.
    bool is_kept = is_within(target, root) || is_within(root, target);
    // Inside the Spark's own directory the first name decides instead: "Source/worker.js" gives
    // "source" and is kept, "notes/spark.json" gives "notes" and is free. is_within gets the path
    // in its real case here, so a neighbour "Mine" isn't taken for "mine".
    if (target != home && is_within(path, home_)) {
      const std::string first = *target.lexically_relative(home).begin();
      is_kept = std::ranges::find(kOfTheStore, first) != kOfTheStore.end() ||
                std::ranges::any_of(kInUse, [&](auto start) { return first.starts_with(start); });
    }
    if (is_kept) refuse();
  }
  void refuse_if_of_others(const fs::path& path) const {
    const fs::path target = to_lower(path.string());
    // The root is compared in lower case and the Spark's directory exactly. A doubtful spelling is
    // thus refused and not let through.
    if (is_within(target, to_lower(sparks_.string())) && !is_within(path, home_)) refuse();
  }

  // A page may write a file twice at once, and one of both has to be whole.
  [[nodiscard]] static std::optional<FileLock> wait_for_turn(const Descriptor& file) {
    // FileLock takes over the descriptor that it gets. It gets a duplicate, so the caller can go
    // on writing through its own.
    Descriptor same(::fcntl(file.get(), F_DUPFD_CLOEXEC, 0));
    if (!same) throw std::system_error(errno, std::generic_category());
    try {
      // The lock lasts as long as the returned value, so callers keep it in a variable until they
      // are done. Without a lock the write goes ahead all the same.
      return FileLock::acquire(std::move(same), FileLockMode::exclusive);
    } catch (const std::system_error&) {
      return std::nullopt;  // some disks have no locks
    }
  }
  static std::size_t size_of(const Descriptor& file) {
    struct stat found;
    if (::fstat(file.get(), &found) != 0) throw std::system_error(errno, std::generic_category());
    return static_cast<std::size_t>(found.st_size);
  }
  static void cut(const Descriptor& file, std::size_t size) {
    if (::ftruncate(file.get(), static_cast<off_t>(size)) != 0) {
      throw std::system_error(errno, std::generic_category());
    }
  }
  // Before anything is written over: on a full disk the file stays what it was.
  static void make_room(const Descriptor& file, std::size_t size) {
    const std::size_t before = size_of(file);
    if (size <= before) return;
    // posix_fallocate returns its error and doesn't set errno, hence the check of the result. The
    // file may have grown in part by then, so it is cut back to its old size before the error is
    // thrown.
    const int error = ::posix_fallocate(file.get(), 0, static_cast<off_t>(size));
    if (error == 0) return;
    cut(file, before);
    throw std::system_error(error, std::generic_category());
  }

  static bool is_same_file(const Descriptor& one, const Descriptor& other) {
    // If either file can't be examined, they count as different.
    struct stat first, second;
    return ::fstat(one.get(), &first) == 0 && ::fstat(other.get(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
  }

  static std::string read_all(const Descriptor& file) {
    std::string bytes;
    std::array<char, 64 * 1024> piece;
    while (const std::size_t length = read_some(file.get(), piece)) {
      // Counted while reading, because a file can grow after its size was asked for. Exactly
      // 268,435,456 bytes still pass; one more fails with EFBIG.
      if (bytes.size() + length > kLargestFile) {
        throw std::system_error(EFBIG, std::generic_category());
      }
      bytes.append(piece.data(), length);
    }
    return bytes;
  }

  const HostPolicy& policy_;
  const fs::path own_;   // the Spark's directory
  const fs::path home_;  // the same, and where all Sparks lie, behind their links
  const fs::path sparks_;
};

constexpr std::pair<std::string_view, Json (FileCalls::*)(const Json& params) const> kMethods[] = {
    {"readFile", &FileCalls::read},        {"writeFile", &FileCalls::write},
    {"appendFile", &FileCalls::append},    {"readdir", &FileCalls::list},
    {"stat", &FileCalls::describe},        {"access", &FileCalls::access},
    {"mkdir", &FileCalls::make_directory}, {"rm", &FileCalls::remove},
    {"copyFile", &FileCalls::copy},        {"rename", &FileCalls::rename}};

}  // namespace

Json call_files(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params) {
  const auto method =
      std::ranges::find(kMethods, operation, [](const auto& it) { return it.first; });
  if (method == std::end(kMethods)) throw Failure(fill_in("unknown fs method: {}", operation));
  try {
    // A new object for each call resolves the links as they are now, not as they were at an
    // earlier call.
    return (FileCalls(caller, policy).*method->second)(params);
  } catch (const std::system_error& error) {
    throw Failure("Filesystem operation failed: " + os_error(error.code()));
  } catch (const confined::Forbidden& error) {
    throw Failure(fill_in("Filesystem operation failed: {}", error.what()));
  }
}

}  // namespace brask
