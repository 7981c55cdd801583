/*
 * Turns requests into FileSearch values, runs the searches for names and contents, and shapes
 * their hits as JSON. An answered command searches within the call and returns the hits. A
 * streamed one answers with an id and leaves the search to a background task, which sends events
 * under that id. Both hold an entry in FileSearches::running while they search; the search watches
 * the flag of that entry, and cancel_search reaches it by the id.
 */
#include "workspaces/search/file_search_commands.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/crypto/random.h"
#include "base/json/required_text.h"
#include "workspaces/search/file_search.h"

namespace brask {

namespace {

using Search = FileHits (*)(const FileSearch&, const std::atomic<bool>&);

constexpr std::size_t kUsualNames = 512, kUsualLines = 1000, kMostHits = 2000;

// Keeps the limit between 1 and kMostHits: a request for 0 gets 1, one for 5000 gets 2000, and one
// without a limit gets `usual`. The answers report this number, not the one asked for.
std::size_t limit_of(const Json& params, MemberNames names, std::size_t usual) {
  return std::clamp<std::uint64_t>(first_natural(params, names).value_or(usual), 1, kMostHits);
}

MatchRules rules_of(const Json& params) {
  // A missing member gives an empty optional, which is not equal to true, so each rule is off
  // unless it is asked for.
  const auto is_set = [&](MemberNames names) { return first_boolean(params, names) == true; };
  return {.case_sensitive = is_set({"caseSensitive", "case_sensitive"}),
          .is_regex = is_set({"useRegex", "use_regex"}),
          .whole_word = is_set({"wholeWord", "whole_word"})};
}

bool wants_directories(const Json& params) {
  return first_boolean(params, {"includeDirectories", "include_directories"}).value_or(true);
}

// Leaves `form` at its default, SearchForm::answered; start_stream() fills its own FileSearch for
// the other form.
FileSearch answered_search(const Json& params, std::size_t usual_limit) {
  FileSearch search{.root = required_local_path(params, {"rootPath", "root_path", "workspacePath",
                                                         "workspace_path", "path"})};
  const auto pattern = deciding_text(params, {"pattern", "query"});
  if (!pattern) throw Failure("Missing 'pattern' parameter");
  search.pattern = *pattern;
  search.rules = rules_of(params);
  search.limit = limit_of(params, {"maxResults", "max_results", "limit"}, usual_limit);
  search.with_directories = wants_directories(params);
  return search;
}

// One object for each hit.
JsonArray flat(const FileHits& hits) {
  JsonArray all;
  // Binds by position, so the order of the members of FileHit matters here and in by_file().
  for (const auto& [path, name, is_directory, lines] : hits.files) {
    const auto add = [&](std::string_view type, const Json& number, const Json& content,
                         const Json& before, const Json& inside, const Json& after) {
      all.push_back({{"path", path},
                     {"name", name},
                     {"isDirectory", is_directory},
                     {"matchType", type},
                     {"lineNumber", number},
                     {"matchedContent", content},
                     {"previewBefore", before},
                     {"previewInside", inside},
                     {"previewAfter", after}});
    };
    // A hit without lines comes from a search for names. It still gets an object with the same
    // members, those about a line being left empty.
    if (lines.empty()) add("fileName", {}, {}, {}, {}, {});
    for (const LineHit& line : lines) {
      add("content", line.number, line.text, line.before, line.inside, line.after);
    }
  }
  return all;
}

// Gives an empty id when the request has none. The answered commands and cancel_search both read
// the id through this, so blanks around it make no difference between them.
std::string search_id(const Json& params) {
  return std::string(trim(deciding_text(params, {"searchId", "search_id"}).value_or("")));
}

std::unique_ptr<RunningSearches::Entry> enter(const Json& params, FileSearches& searches) {
  return searches.running.begin(search_id(params), true);
}

// The member is absent, rather than zero, when nothing was passed over.
void tell_passed_over(const FileHits& hits, Json& answer) {
  if (hits.passed_over == 0) return;
  answer.set("filesNotSearched", {{"count", hits.passed_over}, {"first", hits.first_passed_over}});
}

Json answer(const Json& params, FileSearches& searches, Search find, std::size_t usual_limit) {
  const FileSearch search = answered_search(params, usual_limit);
  // Entered only after the parameters were accepted, so a bad request leaves no entry. The entry
  // has to live until `find` returns, since the search reads its stop flag.
  const auto running = enter(params, searches);
  const FileHits hits = find(search, running->stop());
  Json answer{{"results", flat(hits)}, {"limit", search.limit}, {"truncated", hits.is_cut_off}};
  tell_passed_over(hits, answer);
  return answer;
}

// Looks for names first and spends what is left of the limit on lines: with a limit of 1000 and 40
// names found, up to 960 lines follow. A file can thus appear for its name and again for its
// lines. The answer is the bare array, without word of a cut-off or of files passed over.
Json search_files(const Json& params, FileSearches& searches) {
  const bool with_contents =
      first_boolean(params, {"searchContent", "search_content"}).value_or(true);
  FileSearch search = answered_search(params, with_contents ? kUsualLines : kUsualNames);
  // One entry covers both searches, so a cancel during the first also prevents the second.
  const auto running = enter(params, searches);
  JsonArray hits = flat(search_names(search, running->stop()));
  // With the limit used up, the subtraction below would leave 0 for the second search, so that one
  // is skipped.
  if (with_contents && hits.size() < search.limit && !running->stop()) {
    search.limit -= hits.size();
    std::ranges::move(flat(search_contents(search, running->stop())), std::back_inserter(hits));
  }
  return hits;
}

// One object for each file.
JsonArray by_file(const FileHits& hits) {
  JsonArray all;
  for (const auto& [path, name, is_directory, lines] : hits.files) {
    Json file{{"path", path}, {"name", name}, {"isDirectory", is_directory}};
    JsonArray matches;
    for (const LineHit& line : lines) {
      // Copies `file` while it holds just the path, the name and the directory flag; the matches
      // are added to it only after the loop.
      Json match = file;
      match.set("matchType", "content");
      match.set("lineNumber", line.number);
      match.set("matchedContent", line.text);
      match.set("previewBefore", line.before);
      match.set("previewInside", line.inside);
      match.set("previewAfter", line.after);
      matches.push_back(std::move(match));
    }
    // For a name hit, contentMatches is still set below, as an empty array.
    if (lines.empty()) {
      Json match = file;
      match.set("matchType", "fileName");
      file.set("fileNameMatch", std::move(match));
    }
    file.set("contentMatches", std::move(matches));
    all.push_back(std::move(file));
  }
  return all;
}

// How an index would tell of its search. The application shows it in the same way.
Json metadata_of(const FileHits& hits) {
  // Counts lines, not files. A line is one LineHit however often the pattern occurs in it, so both
  // numbers of matches below are the same.
  std::size_t lines = 0;
  for (const FileHit& file : hits.files) lines += file.lines.size();
  return {{"backend", "scan_fallback"},       {"repoPhase", "ready"},
          {"baseAdvanceInProgress", false},   {"workspaceProbePending", false},
          {"candidateDocs", hits.files_read}, {"matchedLines", lines},
          {"matchedOccurrences", lines}};
}

// What sets the two streamed commands apart. It is copied into handlers and background tasks, so
// its text members must point to literals, as they do below.
struct StreamedKind {
  const char* command;
  std::string_view name;
  Search find;
  std::size_t usual_limit;
  bool has_metadata;
};

// Runs in the background and ends with exactly one closing event: "error" when the search throws,
// otherwise "complete". At most one "progress" comes before it, with all the hits.
void stream(const StreamedKind& kind, const FileSearch& search, const std::string& id,
            std::unique_ptr<RunningSearches::Entry> running, const EventBus& events) {
  const auto tell = [&](std::string_view event, Json payload) {
    payload.set("searchId", id);
    payload.set("searchKind", kind.name);
    events.emit("file-search://" + std::string(event), std::move(payload));
  };
  FileHits hits;
  try {
    hits = kind.find(search, running->stop());
  } catch (const std::exception& error) {
    // The entry goes before the event is sent, here and below, so whoever hears of the end no
    // longer finds the search among the running ones.
    running.reset();
    return tell("error", {{"error", error.what()}});
  }
  // Has to be read before the reset, which leaves `running` null.
  const bool was_stopped = running->stop();
  running.reset();
  // What was found until the stop is dropped: the event reports 0 results and no cut-off.
  if (was_stopped) {
    return tell(
        "complete",
        {{"limit", search.limit}, {"truncated", false}, {"cancelled", true}, {"totalResults", 0}});
  }
  if (!hits.files.empty()) tell("progress", {{"results", by_file(hits)}});
  // totalResults counts files even where the limit counts lines: three lines found in one file
  // make 1.
  Json end{
      {"limit", search.limit}, {"truncated", hits.is_cut_off}, {"totalResults", hits.files.size()}};
  tell_passed_over(hits, end);
  if (kind.has_metadata) end.set("searchMetadata", metadata_of(hits));
  tell("complete", std::move(end));
}

// Whatever is wrong with the parameters throws here, before the task starts, and so fails the
// command itself. Failures of the search come later, as an "error" event.
Json start_stream(const Call& call, const StreamedKind& kind, FileSearches& searches,
                  const FileRouting& routing) {
  const Json params = unwrap_file_request(call.raw_params());
  std::string pattern = required_text(params, {"pattern"});
  FileSearch search{.root = routing.local_root(kind.command, params,
                                               {"rootPath", "root_path", "workspacePath", "path"}),
                    .pattern = std::move(pattern),
                    .rules = rules_of(params),
                    .limit = limit_of(params, {"maxResults", "max_results"}, kind.usual_limit),
                    .with_directories = wants_directories(params),
                    .form = SearchForm::streamed};
  // Without an id from the caller, one is made such as "content-stream-" or "filenames-stream-"
  // followed by a UUID. The caller learns it from the answer.
  const std::string id =
      first_text(params, {"searchId", "search_id"})
          .value_or(std::string(kind.name == "content" ? "content" : "filenames") + "-stream-" +
                    new_uuid());
  Json answer{{"searchId", id}, {"limit", search.limit}};
  // Entered before the task is started rather than inside it, so a cancel that follows the answer
  // finds the search even if the task hasn't begun.
  auto running = searches.running.begin(id, false);
  // The task owns all it needs, since this call returns before the search is over. It is mutable
  // because it gives the entry away to stream().
  searches.streamed.start(
      [kind, search = std::move(search), id, running = std::move(running),
       events = call.events()]() mutable { stream(kind, search, id, std::move(running), events); });
  return answer;
}

}  // namespace

// The handlers keep references to `searches` and `routing`, so both must outlive the router's use
// of them.
void add_file_search_commands(Router& router, FileSearches& searches, const FileRouting& routing) {
  const auto add = [&](std::initializer_list<const char*> names, Search find, std::size_t limit) {
    routing.add(router, names, [&searches, find, limit](const Json& params, const EventBus&) {
      return answer(params, searches, find, limit);
    });
  };
  add({"search_filenames", "search_files_by_name"}, search_names, kUsualNames);
  add({"search_file_contents", "search_files_content"}, search_contents, kUsualLines);
  routing.add(router, {"search_files"}, [&searches](const Json& params, const EventBus&) {
    return search_files(params, searches);
  });
  router.add("cancel_search", urgent(), [&](Call& call) {
    searches.running.stop(search_id(call.params()));
    return Json();
  });
  for (const StreamedKind& kind :
       {StreamedKind{"start_search_filenames_stream", "filenames", search_names, kUsualNames,
                     false},
        {"start_search_file_contents_stream", "content", search_contents, kUsualLines, true}}) {
    // `kind` is captured by value, since the list it comes from is gone after the loop.
    router.add(kind.command, [&searches, &routing, kind](Call& call) {
      return start_stream(call, kind, searches, routing);
    });
  }
}

}  // namespace brask
