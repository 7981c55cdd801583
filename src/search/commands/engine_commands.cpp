#include "search/commands/engine_commands.h"

#include <unistd.h>

#include <system_error>

#include "base/async/descriptor.h"
#include "search/commands/file_index.h"
#include "search/index/app_error.h"
#include "search/index/index_engine.h"
#include "search/query/index_snapshot_reader.h"

namespace brask::search {

namespace {

struct RepoArgs {
  std::filesystem::path repo;
  std::optional<std::filesystem::path> index_root;

  void list(OptionList& options) {
    options.required("repo", repo);
    options.optional("index-root", index_root);
  }
};

struct UpsertArgs : RepoArgs {
  std::filesystem::path path;
  std::optional<std::string> language;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.required("path", path);
    // The index tells the language from the name.
    options.optional("language", language);
  }
};

struct DeleteArgs : RepoArgs {
  std::filesystem::path path;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.required("path", path);
  }
};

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
  std::size_t max_segments = 1;

  void list(OptionList& options) {
    RepoArgs::list(options);
    options.optional("max-segments", max_segments);
  }
};

struct Engine : IndexEngine {
  explicit Engine(const RepoArgs& args)
      : IndexEngine({.index_dir = args.index_root.value_or(default_index(args.repo))},
                    RestoreMode::documents) {}
};

// Writes a line such as "flushed segments=1".
void print(std::string_view what,
           const std::vector<std::pair<const char*, std::uint64_t>>& values) {
  std::string line(what);
  for (const auto& [name, value] : values) {
    line += (line.empty() ? "" : " ") + std::string(name) + "=" + std::to_string(value);
  }
  with_io_errors([&] { write_all(STDOUT_FILENO, line + "\n"); });
}

void upsert(const UpsertArgs& args) {
  Engine engine(args);
  const std::filesystem::path root = canonical_or_same(args.repo);
  print("upserted",
        {{"seq_no", engine.writer().add_document(read_document(root, root / args.path))}});
}

void remove(const DeleteArgs& args) {
  Engine engine(args);
  print("deleted", {{"seq_no", engine.writer().delete_document(key_of(args.repo, args.path))}});
}

void refresh(const RepoArgs& args) {
  print("refreshed", {{"seq_no", Engine(args).writer().refresh()}});
}

void flush(const RepoArgs& args) {
  const FlushResult flushed = Engine(args).writer().flush();
  print("flushed", {{"max_seq_no", flushed.max_seq_no},
                    {"segments", flushed.segment_ids.size()},
                    {"delete_segments", flushed.delete_segment_ids.size()}});
}

void commit(const RepoArgs& args) {
  print("committed", {{"seq_no", Engine(args).writer().commit()}});
}

void search(const SearchArgs& args) {
  Engine engine(args);
  IndexReaderFactory readers(engine.segments(), engine.deletes(), engine.snapshots(), {});
  QueryRequest request;
  request.pattern = args.pattern;
  request.case_insensitive = args.ignore_case;
  const SearchResults results =
      (args.committed ? readers.open_committed() : readers.open_snapshot()).search(request);
  print("", {{"candidate_docs", results.candidate_docs},
             {"searches_with_match", results.searches_with_match},
             {"matched_lines", results.matched_lines},
             {"matched_occurrences", results.matched_occurrences}});
}

void merge(const MergeArgs& args) {
  Engine engine(args);
  engine.force_merge(args.max_segments);
  const Manifest& manifest = engine.snapshots().committed()->manifest;
  print("merged", {{"generation", manifest.generation},
                   {"active_segments", manifest.active_segments.size()},
                   {"active_delete_segments", manifest.active_delete_segments.size()}});
}

void vacuum(const RepoArgs& args) { print("vacuumed", {{"files", Engine(args).vacuum()}}); }

void status(const RepoArgs& args) {
  Engine engine(args);
  const auto snapshot = engine.snapshots().refreshed();
  const Manifest& manifest = snapshot->manifest;
  const std::uint64_t last = engine.writer().last_seq_no();
  print("", {{"generation", manifest.generation},
             {"committed_seq_no", manifest.committed_seq_no},
             {"manifest_refreshed_seq_no", manifest.refreshed_seq_no},
             {"writer_last_seq_no", last},
             {"uncommitted_ops", last - std::min(last, manifest.committed_seq_no)},
             {"pending_docs", snapshot->pending_documents.size()},
             {"active_segments", manifest.active_segments.size()},
             {"active_delete_segments", manifest.active_delete_segments.size()}});
}

}  // namespace

Command engine_commands() {
  return {.name = "engine",
          .commands = {
              command("upsert", upsert), command("delete", remove), command("refresh", refresh),
              command("flush", flush), command("commit", commit), command("search", search),
              command("merge", merge), command("vacuum", vacuum), command("status", status)}};
}

}  // namespace brask::search
