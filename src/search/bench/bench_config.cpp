/*
 * Ties the command line of the benchmarks to the members of BenchConfig, refuses options that
 * contradict each other, and turns the rest into settings for an index. check() has to run after
 * the options are filled in, as it compares their final values, defaults included.
 */
#include "search/bench/bench_config.h"

#include "base/text/fill_in.h"
#include "search/index/app_error.h"

namespace brask::search {

void BenchConfig::list(OptionList& options) {
  options.required("suite-dir", suite_dir);
  options.optional("filter", filter);
  options.optional("repo", repo);
  options.optional("pattern", patterns).value_name = "PATTERNS";
  options.optional("name", name);
  options.optional("case-insensitive", case_insensitive, 'i');
  options.optional("tokenizer", tokenizer);
  options.optional("corpus-mode", corpus_mode);
  options.optional("cache-mode", cache_mode);
  options.optional("query-mode", query_mode);
  options.optional("warmup-iter", warmup_iter);
  options.optional("bench-iter", bench_iter);
  options.optional("top-k-tokens", top_k_tokens);
  options.optional("compare-rg", compare_rg);
  options.optional("compare-worktree", compare_worktree);
  options.optional("worktree-sample-files", worktree_sample_files);
  options.optional("worktree-dirty-files", worktree_dirty_files);
  options.optional("rebuild", rebuild);
  options.optional("raw-output", raw_output);
  options.optional("cold-hook", cold_hook);
}

void BenchConfig::check() const {
  const auto refuse_if = [](bool is_wrong, const std::string& why) {
    if (is_wrong) throw AppError(AppError::Kind::invalid_pattern, why);
  };
  // The cache mode is warm by default, so a hook is refused unless cold is asked for as well.
  refuse_if(cold_hook && cache_mode == BenchCacheArg::warm,
            "--cold-hook requires --cache-mode cold");
  refuse_if(repo && patterns.empty(), "--repo requires at least one --pattern");
  refuse_if(!repo && !patterns.empty(), "--pattern requires --repo for ad-hoc benchmarks");
  // An absent optional equals no number, so leaving the option out passes, and 0 doesn't.
  refuse_if(worktree_sample_files == 0u, "--worktree-sample-files must be greater than zero");
  refuse_if(worktree_dirty_files == 0, "--worktree-dirty-files must be greater than zero");
  // Without a sample size the copy has all files, and there is no number to compare. A sample of 5
  // with 8 changed files is refused, one of 5 with 5 is fine.
  if (compare_worktree && worktree_sample_files) {
    refuse_if(*worktree_sample_files < worktree_dirty_files,
              fill_in("--worktree-sample-files ({}) must be >= --worktree-dirty-files ({})",
                      *worktree_sample_files, worktree_dirty_files));
  }
}

BuildConfig BenchConfig::build_config(const std::filesystem::path& repo,
                                      const std::filesystem::path& storage_root) const {
  BuildConfig config;
  // The casts go by number, so these enums have to keep their values in step with those of the
  // protocol.
  config.tokenizer = static_cast<protocol::TokenizerModeConfig>(tokenizer);
  config.corpus_mode = static_cast<protocol::CorpusModeConfig>(corpus_mode);
  // This is 536870912 bytes, which still fits an int.
  config.max_file_size = 512 << 20;  // single texts of the corpora are that large
  config.repo_path = repo;
  config.storage_root = storage_root;
  return config.normalized();
}

}  // namespace brask::search
