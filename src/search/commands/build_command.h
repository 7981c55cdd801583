// The command that indexes a repository, and the options that others share with it.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <optional>

#include "search/commands/command_line.h"
#include "search/protocol/requests.h"

namespace brask::search {

// In the order of the protocol's own words for them.
enum class TokenizerArg { trigram, sparse_ngram };
constexpr auto words(TokenizerArg) { return std::array{"trigram", "sparse-ngram"}; }

enum class CorpusArg { ignore, no_ignore };
constexpr auto words(CorpusArg) { return std::array{"ignore", "no-ignore"}; }

struct BuildArgs {
  std::filesystem::path repo;
  std::optional<std::filesystem::path> storage_root;
  TokenizerArg tokenizer = TokenizerArg::sparse_ngram;
  std::optional<CorpusArg> corpus_mode;
  bool no_ignore = false;  // wins over corpus_mode
  bool hidden = false;
  std::uint64_t max_file_size = 8 << 20;
  std::size_t min_sparse_len = 3;
  std::size_t max_sparse_len = 8;

  void list(OptionList& options);
  protocol::OpenRepoParams open_repo_params() const;
};

Command build_command();

}  // namespace brask::search
