// The command that indexes a repository, and the options that others share with it.
#pragma once

#include <array>

#include "search/commands/command_line.h"
#include "search/protocol/requests.h"

namespace brask::search {

// In the order of the protocol's own words for them.
enum class TokenizerArg { trigram, sparse_ngram };
constexpr auto words(TokenizerArg) { return std::array{"trigram", "sparse-ngram"}; }

enum class CorpusArg { ignore, no_ignore };
constexpr auto words(CorpusArg) { return std::array{"ignore", "no-ignore"}; }

// Which repository to open, and how it is indexed.
struct OpenArgs {
  TokenizerArg tokenizer = TokenizerArg::sparse_ngram;
  CorpusArg corpus_mode = CorpusArg::ignore;
  protocol::OpenRepoParams others;

  void list(OptionList& options);
  protocol::OpenRepoParams params() const;
};

Command build_command();

}  // namespace brask::search
