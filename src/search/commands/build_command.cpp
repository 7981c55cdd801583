/*
 * Turns command-line options into the parameters for opening a repository, and uses them for a
 * command that has a daemon make the base snapshot. OpenArgs::list binds most options to members
 * of the request itself; params() then fills in the two that have words of their own. build() adds
 * its own switch last and reports what ensure_managed_repo gives back.
 */
#include "search/commands/build_command.h"

#include "base/text/fill_in.h"
#include "search/client/managed_daemon.h"
#include "search/commands/print_response.h"

namespace brask::search {

void OpenArgs::list(OptionList& options) {
  options.required("repo", others.repo_path);
  options.optional("storage-root", others.storage_root);
  options.optional("tokenizer", tokenizer);
  options.optional("corpus-mode", corpus_mode);
  options.optional("hidden", others.config.include_hidden, '.');
  options.optional("max-file-size", others.config.max_file_size);
  options.optional("min-sparse-len", others.config.min_sparse_len);
  options.optional("max-sparse-len", others.config.max_sparse_len);
}

protocol::OpenRepoParams OpenArgs::params() const {
  protocol::OpenRepoParams params = others;
  // These casts go by position, so TokenizerArg and CorpusArg must keep the order of the
  // protocol's enums: a reordering would still compile but ask for another mode.
  params.config.tokenizer = static_cast<protocol::TokenizerModeConfig>(tokenizer);
  params.config.corpus_mode = static_cast<protocol::CorpusModeConfig>(corpus_mode);
  return params;
}

namespace {

struct BuildArgs : OpenArgs {
  bool no_ignore = false;  // the same as that corpus mode, and wins over the other

  void list(OptionList& options) {
    OpenArgs::list(options);
    options.optional("no-ignore", no_ignore);
  }
};

void build(const BuildArgs& args) {
  protocol::OpenRepoParams params = args.params();
  // Comes after params(), which has just written --corpus-mode into the same field.
  if (args.no_ignore) params.config.corpus_mode = protocol::CorpusModeConfig::no_ignore;
  const ManagedRepo repo = ensure_managed_repo(params);
  print("ensured repo via daemon at " + repo.addr + ": " +
        (repo.indexed_docs ? fill_in("built base snapshot with {} docs\n", *repo.indexed_docs)
                           : "base snapshot already available\n"));
  // Set only when files were left out; the limit shown is the one that was sent.
  if (const auto& files = repo.status.too_large_files) {
    print(fill_in("left out {} files of more than {} bytes: the first is {}\n", files->count,
                  params.config.max_file_size, files->first));
  }
}

}  // namespace

Command build_command() { return command("build", build); }

}  // namespace brask::search
