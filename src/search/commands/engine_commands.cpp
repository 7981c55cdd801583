/*
 * Builds the `engine` command, whose subcommands open the index of a repository in this process,
 * do one thing and print one line of `name=value` pairs. Commands that may change the index go
 * through `ChangingEngine`, which refuses one that names a source. `search` and `status` go
 * through `look_at_index`, which opens the engine while the manifest store holds the current
 * index. Each command has an engine of its own, so only what was written to the index reaches the
 * next command.
 */
#include "search/commands/engine_commands.h"

#include <algorithm>
#include <functional>

#include "base/files/link_target.h"
#include "search/commands/file_documents.h"
#include "search/commands/print_response.h"
#include "search/index/app_error.h"
#include "search/index/index_engine.h"
#include "search/query/index_snapshot_reader.h"
#include "search/repositories/keep_out_of_git.h"
#include "search/workspace/base_snapshot.h"

namespace brask::search {

namespace {

// What all commands here take. `list` isn't virtual: a derived struct calls that of its base first
// and then adds its own options, so leaving out that call would lose `--repo`.
struct RepoArgs {
  std::filesystem::path repo;
  std::optional<std::filesystem::path> index_root;

  void list(OptionList& options) {
    options.required("repo", repo);
    options.optional("index-root", index_root);
  }
};

struct DeleteArgs : RepoArgs {
  std::filesystem::path path;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.required("path", path);
  }
};

struct UpsertArgs : DeleteArgs {
  std::optional<std::string> language;

  void list(OptionList& options) {
    DeleteArgs::list(options);
    // For scripts that give it: texts are searched in the same way whatever their language.
    options.optional("language", language);
  }
};

// The pattern is given by its place, everything else by name. Without `--committed` the search
// reads the refreshed snapshot.
struct SearchArgs : RepoArgs {
  std::string pattern;
  bool ignore_case = false;
  bool committed = false;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.argument("PATTERN", pattern);
    options.optional("ignore-case", ignore_case, 'i');
    options.optional("committed", committed);
  }
};

struct MergeArgs : RepoArgs {
  // A merge that is told nothing asks for a single segment.
  std::size_t max_segments = 1;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.optional("max-segments", max_segments);
  }
};

// `default_index` is worked out even when `index_root` is given, since the argument of `value_or`
// is evaluated before the call.
std::filesystem::path index_of(const RepoArgs& args) {
  return args.index_root.value_or(default_index(args.repo));
}

struct Engine : IndexEngine {
  explicit Engine(const RepoArgs& args) : IndexEngine({.index_dir = index_of(args)}) {}
};

// For commands that may change the index. Those of a server have a source; what we did there
// would undo what it is doing.
struct ChangingEngine : Engine {
  explicit ChangingEngine(const RepoArgs& args) : Engine(args) {
    with_io_errors([&] { keep_out_of_git(args.repo, index_of(args)); });
    // Checked in the constructor, so that no command gets a writer for such an index: the throw
    // comes before the body of the command goes on.
    if (snapshots().committed()->manifest.source) {
      throw AppError(AppError::Kind::protocol,
                     index_of(args).string() + " can only be changed by its daemon");
    }
  }
};

// Gives `look` the index, which a server may be replacing at this moment.
void look_at_index(const RepoArgs& args, const std::function<void(Engine&)>& look) {
  // The engine is made and destroyed inside the callback, so `look` must not keep the engine or
  // references into it.
  ManifestStore(index_of(args)).with_current([&](const Manifest&) {
    Engine engine(args);
    look(engine);
  });
}

// How the terms of an index were made. It says so only by the name of its configuration.
TokenizerOptions tokenizer_of(const Manifest& manifest) {
  const GitBase* const base = git_base_of(manifest);
  // The fingerprint can only be compared. Without a git base, or when it is that of default
  // options, default options are right; any other leaves the lengths of the terms unknown.
  if (!base || base->config_fingerprint == base_snapshot_config_fingerprint({})) return {};
  // No literal is long enough for these: a search looks into every document, and misses none.
  constexpr std::uint64_t kNever = 1 << 30;
  return {.min_sparse_len = kNever, .max_sparse_len = kNever};
}

// Writes a line such as "flushed segments=1".
void report(std::string_view what,
            const std::vector<std::pair<const char*, std::uint64_t>>& values) {
  std::string line(what);
  for (const auto& [name, value] : values) {
    // With an empty `what` the first pair gets no space before it: "" with a=1 and b=2 becomes
    // "a=1 b=2", while "flushed" with a=1 becomes "flushed a=1".
    line += (line.empty() ? "" : " ") + std::string(name) + "=" + std::to_string(value);
  }
  print(line + "\n");
}

void upsert(const UpsertArgs& args) {
  ChangingEngine engine(args);
  // A relative path is taken from the repository and not from the working directory. An absolute
  // one replaces `root` when they are joined, and `key_of` then checks that it lies inside.
  const std::filesystem::path root = link_target(args.repo);
  report("upserted",
         {{"seq_no", engine.writer().add_document(read_document(root, root / args.path))}});
}

void remove(const DeleteArgs& args) {
  ChangingEngine engine(args);
  // Only the key is needed, so the text of the file isn't read.
  report("deleted", {{"seq_no", engine.writer().delete_document(key_of(args.repo, args.path))}});
}

void refresh(const RepoArgs& args) {
  // The engine is a temporary that lives until the end of the statement, so it is still open while
  // the number is printed.
  report("refreshed", {{"seq_no", ChangingEngine(args).writer().refresh()}});
}

void flush(const RepoArgs& args) {
  // This temporary engine is gone after the line, which is why the result is kept as a value of
  // its own.
  const FlushResult flushed = ChangingEngine(args).writer().flush();
  report("flushed", {{"max_seq_no", flushed.max_seq_no},
                     {"segments", flushed.segment_ids.size()},
                     {"delete_segments", flushed.delete_segment_ids.size()}});
}

void commit(const RepoArgs& args) {
  report("committed", {{"seq_no", ChangingEngine(args).writer().commit()}});
}

void search(const SearchArgs& args) {
  QueryRequest request;
  request.pattern = args.pattern;
  request.case_insensitive = args.ignore_case;
  look_at_index(args, [&](Engine& engine) {
    // Must live as long as the reader and `manifest`, which is a reference into it.
    const auto snapshot =
        args.committed ? engine.snapshots().committed() : engine.snapshots().refreshed();
    const Manifest& manifest = snapshot->manifest;
    // The pattern has to be cut into terms as those of the index were, so the options come from
    // the manifest of the same snapshot that is searched.
    const IndexSnapshotReader reader(snapshot, engine.segments(), engine.deletes(),
                                     tokenizer_of(manifest),
                                     texts_of(manifest, link_target(args.repo)));
    const SearchResults results = reader.search(request);
    report("", {{"candidate_docs", results.candidate_docs},
                {"searches_with_match", results.searches_with_match},
                {"matched_lines", results.matched_lines},
                {"matched_occurrences", results.matched_occurrences}});
  });
}

void merge(const MergeArgs& args) {
  ChangingEngine engine(args);
  // The manifest is fetched after the merge, so that the numbers printed are those of its result.
  engine.force_merge(args.max_segments);
  const Manifest& manifest = engine.snapshots().committed()->manifest;
  report("merged", {{"generation", manifest.generation},
                    {"active_segments", manifest.active_segments.size()},
                    {"active_delete_segments", manifest.active_delete_segments.size()}});
}

void vacuum(const RepoArgs& args) {
  report("vacuumed", {{"files", ChangingEngine(args).vacuum()}});
}

void status(const RepoArgs& args) {
  look_at_index(args, [](Engine& engine) {
    const auto snapshot = engine.snapshots().refreshed();
    const Manifest& manifest = snapshot->manifest;
    const std::uint64_t last = engine.writer().last_seq_no();
    // `std::min` keeps the unsigned difference from wrapping. With last 5 and committed 3 there
    // are 2 uncommitted operations; with last 2 and committed 3 there are 0.
    report("", {{"generation", manifest.generation},
                {"committed_seq_no", manifest.committed_seq_no},
                {"manifest_refreshed_seq_no", manifest.refreshed_seq_no},
                {"writer_last_seq_no", last},
                {"uncommitted_ops", last - std::min(last, manifest.committed_seq_no)},
                {"pending_docs", snapshot->pending_documents.size()},
                {"active_segments", manifest.active_segments.size()},
                {"active_delete_segments", manifest.active_delete_segments.size()}});
  });
}

}  // namespace

// The names typed by users are those in the strings. `delete` is a keyword of C++, hence `remove`
// for its function.
Command engine_commands() {
  return {.name = "engine",
          .commands = {
              command("upsert", upsert), command("delete", remove), command("refresh", refresh),
              command("flush", flush), command("commit", commit), command("search", search),
              command("merge", merge), command("vacuum", vacuum), command("status", status)}};
}

}  // namespace brask::search
