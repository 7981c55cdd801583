#include "search/commands/build_command.h"

#include <iostream>

#include "search/commands/file_index.h"
#include "search/index/app_error.h"
#include "search/index/terms.h"

namespace brask::search {

void BuildArgs::list(OptionList& options) {
  options.required("repo", repo);
  options.optional("storage-root", storage_root);
  options.optional("tokenizer", tokenizer);
  options.optional("corpus-mode", corpus_mode);
  options.optional("no-ignore", no_ignore);
  options.optional("hidden", hidden, '.');
  options.optional("max-file-size", max_file_size);
  options.optional("min-sparse-len", min_sparse_len);
  options.optional("max-sparse-len", max_sparse_len);
}

protocol::OpenRepoParams BuildArgs::open_repo_params() const {
  protocol::OpenRepoParams params{.repo_path = repo, .storage_root = storage_root};
  const bool all = no_ignore || corpus_mode == CorpusArg::no_ignore;
  params.config = {.tokenizer = static_cast<protocol::TokenizerModeConfig>(tokenizer),
                   .corpus_mode = all ? protocol::CorpusModeConfig::no_ignore
                                      : protocol::CorpusModeConfig::respect_ignore,
                   .include_hidden = hidden,
                   .max_file_size = max_file_size,
                   .min_sparse_len = min_sparse_len,
                   .max_sparse_len = max_sparse_len};
  return params;
}

namespace {

void build(const BuildArgs& args) {
  const protocol::RepoConfig config = args.open_repo_params().config;
  const TokenizerOptions tokenizer{config.min_sparse_len, config.max_sparse_len,
                                   static_cast<TokenizerMode>(config.tokenizer)};
  // The engine commands know no other, and would find nothing.
  if (tokenizer != TokenizerOptions()) {
    throw AppError(AppError::Kind::protocol, "only the usual tokenizer can be used for now");
  }
  const ScanOptions files{
      .max_file_size = config.max_file_size,
      .respect_ignore = config.corpus_mode == protocol::CorpusModeConfig::respect_ignore,
      .include_hidden = config.include_hidden};
  const std::filesystem::path index = args.storage_root.value_or(default_index(args.repo));
  const std::uint32_t documents = build_file_index(args.repo, index, files);
  std::cout << "built " << index.string() << " with " << documents << " docs" << std::endl;
}

}  // namespace

Command build_command() { return command("build", build); }

}  // namespace brask::search
