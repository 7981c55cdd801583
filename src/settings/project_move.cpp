/*
 * Rewrites paths that begin with the old place of a project to its new one, in JSON values, JSON
 * files and columns of a database. A single rule, `follow`, decides for one path and gives nothing
 * when it doesn't apply, and the callers write only where it gave something. Applying the same
 * move again leaves paths alone that have already followed.
 */
#include "settings/project_move.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/files/json_file.h"
#include "base/log/attempt.h"
#include "base/sqlite/database.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

// Judges by the end of the name in lower case, so "workspaceRoot" counts because of "root".
bool names_path(std::string_view member) {
  constexpr std::array<std::string_view, 9> kEnds = {"path",      "paths",      "root",
                                                     "directory", "repository", "repositories",
                                                     "store",     "cwd",        "resource"};
  const std::string name = to_lower(member);
  return std::ranges::any_of(kEnds, [&](std::string_view end) { return name.ends_with(end); });
}

// Items of an array inherit `is_path` from the member that holds the array, while each member of
// an object is judged by its own name. Text elsewhere, such as a message that begins with the
// path, stays as it is.
bool follow_below(const ProjectMove& move, Json& value, bool is_path) {
  bool changed = false;
  if (JsonArray* const items = value.array()) {
    for (Json& item : *items) changed |= follow_below(move, item, is_path);
  } else if (JsonObject* const members = value.object()) {
    // Some documents keep things by the paths of files.
    std::vector<JsonMember> renamed;
    bool has_renamed = false;
    for (auto& [name, member] : *members) {
      changed |= follow_below(move, member, names_path(name));
      has_renamed |= move.follow(name).has_value();
    }
    // Names can't be changed in place here, so the object is built anew in the same order. This
    // happens after the values have been followed, as they are moved out.
    if (!has_renamed) return changed;
    for (auto& [name, member] : *members) {
      const auto now = move.follow(name);
      renamed.push_back({now ? JsonName(*now) : name, std::move(member)});
    }
    value = JsonObject::of(std::move(renamed));
    return true;
  } else if (const auto text = value.text(); text && is_path) {
    if (const auto now = move.follow(*text)) {
      value = *now;
      return true;
    }
  }
  return changed;
}

}  // namespace

// With `before` "/a/app" and `now` "/a/new", "/a/app/src" becomes "/a/new/src". "/a/apple" is left
// alone, because the rest "le" doesn't begin with a slash.
std::optional<std::string> ProjectMove::follow(std::string_view path) const {
  if (!path.starts_with(before)) return std::nullopt;
  const std::string_view rest = path.substr(before.size());
  if (!rest.empty() && rest[0] != '/') return std::nullopt;
  // A project may have moved into a folder of its old name.
  if (now.starts_with(before + "/") && (path == now || path.starts_with(now + "/"))) {
    return std::nullopt;
  }
  return now + std::string(rest);
}

bool ProjectMove::follow_in(Json& document) const { return follow_below(*this, document, false); }

void ProjectMove::follow_in(const std::filesystem::path& file) const {
  attempt<Failure>("storage", "Paths stay out of date", [&] {
    // Most of many files have nothing to do with the project.
    const std::string written = write_json(before);
    // The last quote is cut off, so that `"/a/app` is also found at the beginning of
    // `"/a/app/src"`. It may find too much, such as "/a/apple", and follow_in then changes
    // nothing.
    const auto names_project = [&](const std::optional<std::string>& text) {
      return text && text->find(written.substr(0, written.size() - 1)) != text->npos;
    };
    if (!names_project(read_json_text(file))) return;
    const auto lock = lock_json_file(file);
    // Read again under the lock, since somebody may have written the file after the first look.
    auto document = read_json_file(file);
    if (document && follow_in(*document)) write_json_text(file, write_json_pretty(*document));
  });
}

void ProjectMove::follow_in(Database& database, const std::string& table,
                            const std::string& column) const {
  // The values are collected first, so that the query is finished before the updates change its
  // table.
  std::vector<std::string> known;
  for (Query rows(database, "SELECT DISTINCT " + column + " FROM " + table + " WHERE " + column +
                                " IS NOT NULL");
       rows.next();) {
    known.push_back(rows.text(0));
  }
  // One update reaches all rows with the same value, which is why distinct ones are enough.
  for (const std::string& path : known) {
    const auto today = follow(path);
    if (!today) continue;
    database.run("UPDATE " + table + " SET " + column + " = ? WHERE " + column + " = ?", *today,
                 path);
  }
}

}  // namespace brask
