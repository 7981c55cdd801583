/*
 * Manages character packs, directories or .zip files, in two directories beneath the data
 * directory. describe() turns a pack into the JSON that the application sees; listing, importing
 * and removing all use it, so they agree on what a pack is and which id it has. An import takes a
 * free name first, fills it, and is finished only when the result can be described. Removing and
 * loading get paths from the caller, which managed_path() resolves and confines to those two
 * directories before anything else happens.
 */
#include "desktop/character_packs.h"

#include <fcntl.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <set>
#include <system_error>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/confined.h"
#include "base/files/copy_file.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/readable_json.h"
#include "base/files/replace_file.h"
#include "base/files/unfinished_path.h"
#include "base/json/as_list.h"
#include "base/json/elements.h"
#include "base/json/required_text.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "workspaces/files/copy_tree.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The first is where packs are imported to; others may have put some into the second.
constexpr std::array kDirectories = {"character_packs", "character-packs"};
// In order of precedence. An import without either gets a new one under the first name.
constexpr std::array kManifests = {"manifest.json", "pack.json"};
constexpr std::size_t kMegabyte = 1 << 20;
// 16,777,216 bytes. Import and load share the limit, so a directory with a file too large to load
// is turned away at once.
constexpr std::size_t kLargestAsset = 16 * kMegabyte;  // its bytes travel as numbers

const JsonArray& usual_states() {
  static const JsonArray states = {"idle", "thinking", "working", "happy", "error"};
  return states;
}

Json manifest_of(const fs::path& pack) {
  for (const char* const name : kManifests) {
    // When one isn't sound, perhaps the other is.
    if (Json manifest = readable_json(pack / name); !manifest.is_null()) return manifest;
  }
  return {};
}

// Without an exception: a directory that is missing or can't be asked about counts as having none.
bool has_textures(const fs::path& pack) {
  std::error_code error;
  return fs::is_directory(pack / "textures", error);
}

// How the application hears of a pack; null when there is none.
Json describe(const fs::path& pack) {
  const std::string name = pack.filename();
  std::error_code error;
  const bool is_directory = fs::is_directory(pack, error);
  const bool is_archive = !is_directory && to_lower(pack.extension().native()) == ".zip";
  // A name that isn't UTF-8 can't be given out as JSON text, so such an entry is no pack.
  if (!is_utf8(name) || is_blank(name) || !(is_directory || is_archive)) return {};
  // Archives aren't opened. "cat.zip" is described by defaults alone: id and name "cat", one
  // character, the usual states, no textures.
  const Json manifest = is_directory ? manifest_of(pack) : Json();
  const auto text = [&](const char* member) {
    const auto found = manifest[member].text();
    return found && !is_blank(*found) ? std::optional(std::string(*found)) : std::nullopt;
  };
  const std::string id = text("id").value_or(pack.stem());
  // A displayName that is there but blank isn't replaced by `name`: the id is shown then.
  const auto shown = manifest.find("displayName") ? text("displayName") : text("name");
  JsonArray states;
  for (const Json& state : elements(manifest["states"])) {
    if (state.text()) states.push_back(state);
  }
  // The count is the manifest's own number, else the length of this array, which may be 0, else 1.
  const JsonArray* const characters = manifest["characters"].array();
  return {{"id", id},
          {"displayName", shown.value_or(id)},
          {"description", manifest["description"].text()},
          {"source", "user"},
          {"packagePath", to_utf8(pack.native())},
          {"characterCount",
           manifest["characterCount"].natural().value_or(characters ? characters->size() : 1)},
          {"states", states.empty() ? usual_states() : states},
          {"hasTextures", manifest["hasTextures"].boolean().value_or(has_textures(pack))},
          {"encoding", manifest["encoding"].text().value_or("json")}};
}

// Files and directories only: a link could lead to anything of the user's. A pack that can't be
// shown isn't worth having, either.
void copy_plain(const fs::path& source, const fs::path& target) {
  const auto fail = [](const char* what, const fs::path& path, const std::error_code& error) {
    throw Failure(std::string("Failed to ") + what + " '" + path.string() +
                  "': " + os_error(error));
  };
  std::error_code error;
  fs::create_directories(target, error);
  if (error) fail("create directory", target, error);
  // An error in opening or advancing ends the loop and is reported after it, so a directory read
  // only in part doesn't pass for a whole one.
  for (fs::directory_iterator entry(source, error), end; !error && entry != end;
       entry.increment(error)) {
    throw_if_cancelled();
    const fs::path& from = entry->path();
    // Doesn't follow links, so a link is neither directory nor regular file below and is left out,
    // without a message.
    const fs::file_status status = entry->symlink_status(error);
    if (error) fail("inspect", from, error);
    if (fs::is_directory(status)) {
      copy_plain(from, target / from.filename());
    } else if (fs::is_regular_file(status)) {
      // On an error file_size() returns the largest number there is, which would look like a file
      // that is too large. Such a file goes on to the copy, which reports its own failure.
      if (entry->file_size(error) > kLargestAsset && !error) {
        // Rounded up, so that a file one byte over the limit is said to have 17 MB and not 16.
        throw Failure(fill_in(
            "The application can't load '{}': it has {} MB, and {} MB are the most", from.string(),
            (entry->file_size() + kMegabyte - 1) / kMegabyte, kLargestAsset / kMegabyte));
      }
      try {
        copy_file_like(from, target / from.filename());
      } catch (const std::system_error& failure) {
        fail("copy", from, failure.code());
      }
    }
  }
  if (error) fail("read directory", source, error);
}

void remove_pack(const fs::path& path) {
  // The wording is chosen before the deletion, as there is nothing left to ask afterwards.
  // remove_all() deletes a link itself, not what it leads to.
  std::error_code ignored;
  or_os_error(fs::is_directory(path, ignored) ? "Failed to delete character pack directory"
                                              : "Failed to delete character pack file",
              [&] { fs::remove_all(path); });
}

// Makes an empty one at the place, or beside it when there is something: nobody else gets that.
fs::path take_place(const fs::path& wanted, bool is_directory) {
  return put_under_free_name(wanted, [&](const fs::path& place) {
    // Creating the place is also the test whether it is free, so two imports at the same time
    // can't both get it.
    return is_directory ? fs::create_directory(place) : create_file(place, "");
  });
}

}  // namespace

JsonArray CharacterPacks::list() const {
  JsonArray packs;
  // Shared by both directories: an id found in the first hides the same id in the second, even a
  // newer one.
  std::set<std::string> ids;
  for (const char* const name : kDirectories) {
    std::vector<std::pair<fs::file_time_type, fs::path>> entries;
    std::error_code error;
    // With `error` given, a directory that doesn't exist is simply empty.
    for (const auto& entry : fs::directory_iterator(data_ / name, error)) {
      entries.emplace_back(entry.last_write_time(error), entry.path());
    }
    // Of several with one id the newest counts.
    std::ranges::sort(entries, std::greater());
    // Ordered by path again, so the age decides which pack is listed but not where it stands in
    // the list.
    std::map<fs::path, Json> found;
    for (const auto& [imported, path] : entries) {
      Json pack = describe(path);
      // The order of the tests matters: only something that is a pack may claim an id.
      if (pack.is_null() || !ids.emplace(*pack["id"].text()).second) continue;
      found.emplace(path, std::move(pack));
    }
    for (auto& [path, pack] : found) packs.push_back(std::move(pack));
  }
  return packs;
}

fs::path CharacterPacks::managed_path(const std::string& pack) const {
  // Resolves links and ".." and requires that the path exists, so the comparison below is between
  // real places.
  const fs::path path = or_os_error(fill_in("Character pack path does not exist '{}'", pack),
                                    [&] { return fs::canonical(pack); });
  for (const char* const name : kDirectories) {
    std::error_code error;
    const fs::path directory = fs::canonical(data_ / name, error);
    // The directory itself is refused, or a deletion could take all packs with it. A path deep
    // inside of a pack passes, which load_asset() and remove() have to reckon with.
    if (!error && path != directory && is_within(path, directory)) return path;
  }
  throw Failure("Character pack path is outside the managed character_packs directory");
}

Json CharacterPacks::import(const fs::path& source) const {
  std::error_code error;
  // Follows links, so a source may be a link to a pack, though links inside of the pack aren't
  // copied.
  const fs::file_status status = fs::status(source, error);
  if (!fs::exists(status)) {
    throw Failure("Character pack source does not exist: '" + source.string() + "'");
  }
  const bool is_directory = fs::is_directory(status);
  if (!is_directory && !fs::is_regular_file(status)) {
    throw Failure("Character pack source must be a directory or archive file");
  }
  const fs::path directory = data_ / kDirectories[0];
  fs::create_directories(directory, error);
  if (error) throw Failure("Failed to create character_packs directory: " + os_error(error));
  // Such a copy would lie within its own source and could meet itself over and over. Both paths
  // are resolved, so that a link can't hide this.
  if (is_directory && is_within(fs::canonical(directory), fs::canonical(source))) {
    throw Failure("A directory that holds the character packs can't become one of them");
  }

  // "/x/cat/" ends in an empty file name; its parent path "/x/cat" has the name that is wanted.
  const fs::path named = source.has_filename() ? source : source.parent_path();
  const std::string stem = named.stem();
  // The id becomes a file name and may end up in JSON, so a stem that isn't UTF-8 gives way to a
  // random one.
  std::string id = is_utf8(stem) ? sanitize_identifier(stem) : "pack-" + new_hex_id();
  if (id.empty()) id = "item";
  std::string extension = is_directory ? "" : named.extension().string();
  // A file "cat" becomes "cat.zip". Another extension is kept, so "cat.txt" is copied but then
  // refused by describe().
  if (!is_directory && (extension.size() < 2 || !is_utf8(extension))) extension = ".zip";
  UnfinishedPath target(take_place(directory / (id + extension), is_directory));
  if (is_directory) {
    copy_plain(source, target.path());
    // Either manifest will do, and the pack keeps the id in it. Importing it twice thus makes two
    // packs with one id, which remove() deletes together.
    const bool has_manifest = std::ranges::any_of(
        kManifests, [&](const char* name) { return fs::exists(target.path() / name, error); });
    if (!has_manifest) {
      // Of packs with the same id only one is listed.
      const std::string name = target.path().filename();
      atomic_write_json(target.path() / kManifests[0],
                        {{"id", name},
                         {"displayName", name},
                         {"characterCount", 1},
                         {"states", usual_states()},
                         {"hasTextures", has_textures(target.path())},
                         {"encoding", "json"}});
    }
  } else {
    or_os_error("Failed to import character pack file", [&] {
      // The empty file has kept the name until now and makes way for the copy.
      fs::remove(target.path());
      copy_file_like(source, target.path());
    });
  }
  // Checks the copy and not the source, and must come before finish(): a pack that can't be
  // described isn't to stay.
  Json pack = describe(target.path());
  if (pack.is_null()) {
    throw Failure("Failed to load imported character pack '" + target.path().string() + "'");
  }
  target.finish();
  return pack;
}

// With all that was imported of it before: only the newest of them is listed.
void CharacterPacks::remove(const std::string& pack) const {
  const fs::path path = managed_path(pack);
  // What lies inside of a pack is none, whatever its name.
  const bool is_pack = std::ranges::any_of(kDirectories, [&](const char* name) {
    std::error_code error;
    // Compares the directories themselves and not their spelling, as the resolved path may look
    // different from data_.
    return fs::equivalent(path.parent_path(), data_ / name, error);
  });
  // Read before anything is deleted. It is null for a path inside of a pack or an entry that is no
  // pack; then nothing but the path itself is removed.
  const Json id = is_pack ? describe(path)["id"] : Json();
  for (const char* const name : kDirectories) {
    // All are found first: one may be a link to another.
    std::vector<fs::path> same = entries_in(data_ / name);
    std::erase_if(same,
                  [&](const fs::path& it) { return id.is_null() || describe(it)["id"] != id; });
    for (const fs::path& other : same) {
      std::error_code error;
      // The pack that was asked for goes last: if deleting another one fails, it is still there
      // and the call can be repeated. One already gone by way of a link is no failure for
      // remove_all().
      if (!fs::equivalent(other, path, error)) remove_pack(other);
    }
  }
  remove_pack(path);
}

std::string CharacterPacks::load_asset(const std::string& pack, const std::string& file) const {
  const fs::path root = managed_path(pack);
  std::string_view wanted = trim(file);
  // A leading slash means the pack's root: "/textures/a.png" becomes "textures/a.png". For "//"
  // nothing is found, and min() turns that into the whole length, so nothing remains.
  wanted.remove_prefix(std::min(wanted.size(), wanted.find_first_not_of("/\\")));
  if (wanted.empty()) throw Failure("Relative path must not be empty");
  fs::path path;
  // Rebuilt name by name: "a/./b/" becomes "a/b". Only a whole name ".." is refused, so "a..b" may
  // be used.
  for (const fs::path& name : fs::path(wanted)) {
    if (name == "..") throw Failure("Path traversal is not allowed: '" + file + "'");
    if (name != "." && !name.empty()) path /= name;
  }
  if (path.empty()) throw Failure("Relative path resolved to empty");
  const auto fail = [&](const std::string& why) {
    return Failure(
        fill_in("Failed to read character pack asset '{}': {}", (root / path).string(), why));
  };
  try {
    // Opened through the confined directory instead of by the joined path; what it forbids is
    // reported like other read errors.
    const Descriptor asset =
        confined::Directory::open(root).entry(path).open_regular_file(O_RDONLY);
    std::string bytes;
    std::array<char, 64 * 1024> buffer;
    while (const std::size_t count = read_some(asset.get(), buffer)) {
      bytes.append(buffer.data(), count);
      // Tested after each piece, so no more than 64 KiB beyond the limit are held in memory,
      // however long the file is.
      if (bytes.size() > kLargestAsset) throw fail("it is too large");
    }
    return bytes;
  } catch (const confined::Forbidden& forbidden) {
    throw fail(forbidden.what());
  } catch (const std::system_error& error) {
    throw fail(os_error(error.code()));
  }
}

void add_character_pack_commands(Router& router, const CharacterPacks& packs) {
  // The handlers refer to the caller's `packs`, which has to outlive the router.
  router.add("list_character_packs", [&](Call&) { return Json(packs.list()); });
  router.add("import_character_pack",
             [&](Call& call) { return packs.import(required_text(call.params(), {"path"})); });
  router.add("delete_character_pack", [&](Call& call) {
    packs.remove(required_text(call.params(), {"packagePath", "package_path", "path"}));
    return Json();
  });
  router.add("load_character_pack_asset", [&](Call& call) {
    const std::string bytes =
        packs.load_asset(required_text(call.params(), {"packagePath", "package_path"}),
                         required_text(call.params(), {"relativePath", "relative_path"}));
    // Read as unsigned, so that a byte 0xFF becomes 255 and not -1.
    return as_list(std::span(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
  });
}

}  // namespace brask
