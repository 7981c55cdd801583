/*
 * Searches stored sessions by title, tags and what was said in them, and offers sessions whose
 * name holds a query. Both start with visible(), which keeps published sessions and one copy of
 * each id. For a content search, threads draw sessions from a shared counter; each has its own
 * ContentSearch and writes only to the slot of the session it drew, so the results need no lock.
 * The raw turn files of a session are scanned first, and its turns are parsed only when one might
 * hold the query. The hits are sorted before the limit cuts them.
 */
#include "sessions/catalog/content_search.h"

#include <algorithm>
#include <atomic>
#include <tuple>
#include <unordered_set>

#include "base/async/cancel.h"
#include "base/async/parallel.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/json/only_filled.h"
#include "base/text/composed.h"
#include "base/text/contains_any.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sessions/store/session_title.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The longest part of a text that stands in JSON as it is.
std::string_view plain_part(std::string_view text) {
  const auto is_plain = [](char c) {
    // The slash is here because JSON allows it to be written as \/ too. Of the parts of `say "hi"
    // now`, "say " and " now" are equally long, and the first one stays.
    return c != '"' && c != '\\' && c != '/' && static_cast<unsigned char>(c) >= 0x20;
  };
  std::string_view longest;
  for (auto begin = text.begin(); begin != text.end();) {
    const auto end = std::find_if_not(begin, text.end(), is_plain);
    if (static_cast<std::size_t>(end - begin) > longest.size()) longest = {begin, end};
    begin = end == text.end() ? end : end + 1;
  }
  return longest;
}

std::string said_by_assistant(const DialogTurnData& turn) {
  std::string all;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const TextItemData& item : round.text_items) {
      const std::string_view text = trim(item.content);
      if (!text.empty()) all.append(all.empty() ? "" : "\n").append(text);
    }
  }
  return all;
}

// The name with which the user sees it.
std::string name_of(const fs::path& directory, const SessionMetadata& session) {
  if (session.session_name != kImageTitle) return session.session_name;
  SessionMetadata shown = session;
  show_title(directory, shown);
  return shown.session_name;
}

// Holds one query and is used for one session after another. search() works in hits_ and hit_, so
// two threads must not share an object.
class ContentSearch {
 public:
  explicit ContentSearch(std::string_view query)
      : query_(folded(query)), query_size_(count_characters(query_)), plain_(plain_part(query_)) {}

  JsonArray search(const fs::path& directory, const SessionMetadata& session) {
    // The last call moved the array out, which leaves its content unspecified.
    hits_.clear();
    const std::string title = name_of(directory, session);
    hit_ = {{"kind", "session"},
            {"sessionId", session.session_id},
            {"sessionTitle", title},
            {"archived", session.status == SessionStatus::archived},
            {"updatedAtMs", session.last_active_at}};
    match("title", title, 95, 80);
    std::string marks;
    // The tags are compared as one text. With the tags "ui" and "api" the query "ui" scores 65,
    // since the whole is "ui, api"; it scores 75 where "ui" is the only tag.
    for (const std::string& tag : session.tags) marks.append(marks.empty() ? "" : ", ").append(tag);
    match("tags", marks, 75, 65);

    if (!may_match(directory, session.session_id)) return std::move(hits_);
    hit_.set("kind", "message");
    std::uint64_t place = 0;  // of the turn in its session
    for (const DialogTurnData& turn : read_all_session_turns(directory, session.session_id)) {
      // match() copies hit_, so the turn has to be set before its texts are matched.
      hit_.set("turnId", turn.turn_id);
      hit_.set("turnIndex", place++);
      match("user_message", turn.user_message.content, 70, 60);
      match("assistant_message", said_by_assistant(turn), 65, 50);
    }
    return std::move(hits_);
  }

 private:
  // To look into the files is much faster than to take them apart.
  bool may_match(const fs::path& directory, const std::string& session_id) const {
    // One file that may hold the query is enough, as match() drops false alarms later, such as
    // words that only a tool has said. The quotes of a query stand escaped in the file, so only
    // its plain part is looked for.
    for (const fs::path& file : entries_in(session_turns_dir(directory, session_id))) {
      throw_if_cancelled();
      if (!parse_turn_file_index(file)) continue;
      const auto text = readable_file(file);  // nobody sees the turn of any other, either
      // Somebody may have escaped more than has to be.
      if (text && (contains_any(*text, {"\\u"}) || contains_any(folded(*text), {plain_})))
        return true;
    }
    return false;
  }

  void match(std::string_view field, std::string_view text, double whole, double part) {
    if (text.empty()) return;
    const std::string in = folded(text);
    if (!contains_any(in, {query_})) return;
    Json& hit = hits_.emplace_back(hit_);
    hit.set("matchedField", field);
    // The query "deploy" scores 95 for the title "Deploy" and 80 for "Deploy tonight".
    hit.set("score", in == query_ ? whole : part);
    hit.set("snippet", snippet(text));
  }

  // What stands around the match.
  std::string snippet(std::string_view text) const {
    constexpr std::size_t kBefore = 40;
    constexpr std::size_t kBehind = 80;
    constexpr std::size_t kWithoutMatch = 160;
    const std::string line = composed(one_line(text));
    // The match is located in the folded line but cut from the readable one. Its place is carried
    // over as a count of characters, because folding may change the number of bytes.
    const std::string in = folded(line);
    const std::size_t found = in.find(query_);
    // match() has searched the text before it was made one line, so the match may not turn up
    // here. The start of the line then has to do.
    if (found == in.npos) return std::string(first_characters(line, kWithoutMatch));
    const std::size_t at = count_characters(std::string_view(in).substr(0, found));
    // The subtraction is unsigned, so it takes off no more than there is: a match at character 10
    // begins at 0 and gets no dots in front.
    const std::size_t begin = at - std::min(at, kBefore);
    std::string_view rest = line;
    rest.remove_prefix(first_characters(rest, begin).size());
    // For a match at character 107 and a query of 9, the snippet begins at 67 and keeps 40 + 9 +
    // 80 = 129 characters.
    return (begin > 0 ? "..." : "") + shortened(rest, at - begin + query_size_ + kBehind, "...");
  }

  const std::string query_;
  const std::size_t query_size_;
  // A view into query_, which must therefore be declared first and stay where it is; a copy of the
  // object would still point into the old one.
  const std::string_view plain_;
  JsonArray hits_;
  Json hit_;  // what those of one session or turn have in common
};

// Both pointers lead into the catalogs given by the caller, which have to outlive it.
struct Place {
  const SessionCatalog* catalog;
  const SessionMetadata* session;
};

// Those that users get to see. One that lies in several directories counts in the first.
std::vector<Place> visible(const std::vector<SessionCatalog>& catalogs) {
  std::vector<Place> sessions;
  std::unordered_set<std::string_view> seen;
  for (const SessionCatalog& catalog : catalogs) {
    for (const SessionRecord& session : catalog.sessions) {
      // The id is noted only for a published session, so an unpublished copy doesn't hide a
      // published one in a later directory.
      if (session->published_in_history() && seen.insert(session->session_id).second) {
        sessions.push_back({&catalog, session.get()});
      }
    }
  }
  return sessions;
}

std::string label_of(std::string_view path, const std::string& otherwise) {
  path = trim(path);
  // Where there is nothing but separators, npos + 1 wraps to 0 and the path becomes empty, so "/"
  // gets the other label. "/home/me/project/" gives "project".
  path = path.substr(0, path.find_last_not_of("/\\") + 1);
  if (path.empty()) return otherwise;
  return std::string(path.substr(path.rfind('/') + 1));
}

}  // namespace

Json search_session_content(const std::vector<SessionCatalog>& catalogs, std::string_view query,
                            std::size_t limit, bool include_archived) {
  query = trim(query);
  if (query.empty()) return {{"hits", JsonArray()}, {"truncated", false}};
  std::vector<Place> sessions = visible(catalogs);
  if (!include_archived) {
    // This comes after visible() has chosen the copies: a session that is archived in its first
    // directory is left out, even if a later one holds it unarchived.
    std::erase_if(sessions,
                  [](const Place& it) { return it.session->status == SessionStatus::archived; });
  }
  // Sized before the threads start, so no slot moves while they write. Each index is handed out
  // once by the atomic increment.
  std::vector<JsonArray> found(sessions.size());
  std::atomic<std::size_t> next = 0;
  in_parallel(std::min(processor_count(), sessions.size()), [&] {
    ContentSearch search(query);
    try {
      for (std::size_t at; (at = next++) < sessions.size();) {
        const auto& [catalog, session] = sessions[at];
        found[at] = search.search(catalog->directory_of(session->session_id), *session);
      }
    } catch (...) {
      // The other threads finish the session they are at and then draw an index past the end.
      next = sessions.size();  // nobody needs the rest
      throw;
    }
  });

  JsonArray all;
  for (JsonArray& hits : found) std::ranges::move(hits, std::back_inserter(all));
  // Score and time are swapped between the sides to put the highest first, while ids go upwards.
  // Hits of one session with the same score compare equal, and the stable sort keeps them in the
  // order of the turns.
  std::ranges::stable_sort(all, [](const Json& a, const Json& b) {
    return std::tuple(b["score"].number(), b["updatedAtMs"].natural(), a["sessionId"].text()) <
           std::tuple(a["score"].number(), a["updatedAtMs"].natural(), b["sessionId"].text());
  });
  const bool is_cut = all.size() > limit;
  if (is_cut) all.resize(limit);
  return {{"hits", std::move(all)}, {"truncated", is_cut}};
}

JsonArray find_referenceable_sessions(const std::vector<SessionCatalog>& catalogs,
                                      const std::optional<std::string>& query, std::size_t limit) {
  // A missing query and a blank one differ: the first becomes an empty text that lets every name
  // pass, the second finds nothing.
  const std::string wanted = folded(trim(query ? *query : std::string_view()));
  if (query && wanted.empty()) return {};
  JsonArray candidates;
  for (const auto& [catalog, session] : visible(catalogs)) {
    if (!session->visible_in_navigation() || session->session_kind != SessionKind::standard) {
      continue;
    }
    std::string name = name_of(catalog->directory_of(session->session_id), *session);
    if (!contains_any(folded(name), {wanted})) continue;
    SessionScope scope = catalog->scope;
    // What the session itself knows goes before what its catalog says, and a value it lacks leaves
    // that of the catalog in place.
    const auto prefer = [](std::optional<std::string>& value, const auto& own) {
      if (own) value = own;
    };
    prefer(scope.workspace_id, session->workspace_id);
    prefer(scope.workspace_path, session->workspace_path);
    prefer(scope.remote_connection_id, session->remote_connection_id);
    prefer(scope.remote_ssh_host, session->remote_ssh_host);
    // Without any workspace id the bucket of the catalog stands in, and it also becomes the label
    // when there is no path.
    const std::string id = scope.workspace_id.value_or(catalog->bucket);
    const std::string path = scope.workspace_path.value_or("");
    candidates.push_back(only_filled({{"sessionId", session->session_id},
                                      {"sessionName", std::move(name)},
                                      {"workspaceId", id},
                                      {"workspacePath", path},
                                      {"remoteConnectionId", scope.remote_connection_id},
                                      {"remoteSshHost", scope.remote_ssh_host},
                                      {"workspaceLabel", label_of(path, id)},
                                      {"lastActivityAt", session->last_active_at}}));
  }
  // The ids are unique after visible(), so they settle every tie and the sort needn't be stable.
  std::ranges::sort(candidates, [](const Json& a, const Json& b) {
    return std::tuple(b["lastActivityAt"].natural(), a["sessionId"].text()) <
           std::tuple(a["lastActivityAt"].natural(), b["sessionId"].text());
  });
  if (candidates.size() > limit) candidates.resize(limit);
  return candidates;
}

}  // namespace brask
