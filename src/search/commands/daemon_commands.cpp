/*
 * Defines the commands that run a server, bridge standard input and output to a managed one, or
 * send a single request to a daemon and print its answer. The argument types build on one another,
 * and their options are bound straight to the fields of the protocol's parameter structs. ask()
 * then takes params() from any such type, wraps it in a request and prints the reply. Search and
 * status have functions of their own because their replies are printed in other ways.
 */
#include "search/commands/daemon_commands.h"

#include <unistd.h>

#include "base/text/escaped.h"
#include "search/client/bridge.h"
#include "search/client/daemon_client.h"
#include "search/commands/build_command.h"
#include "search/commands/print_response.h"
#include "search/index/app_error.h"
#include "search/protocol/requests.h"
#include "search/server/serve.h"

namespace brask::search {

namespace {

namespace request = protocol::request;

// Derives from the server's options, so the filled object can be handed to serve() as it is.
struct ServeArgs : ServerOptions {
  void list(OptionList& options) {
    options.optional("bind", bind);
    options.optional("state-file", state_file);
    options.optional("stdio", stdio);
  }
};

void run_server(const ServeArgs& args) { serve(args); }

// Most options are read right into what is sent.
struct ConnectArgs {
  // Used, and shown in the help, when --addr is not given.
  std::string addr = "127.0.0.1:4597";

  void list(OptionList& options) { options.optional("addr", addr); }
};

// The refresh options are bound inside others, which OpenArgs::params() copies whole, so they
// reach the request without further code.
struct DaemonOpenArgs : ConnectArgs, OpenArgs {
  void list(OptionList& options) {
    ConnectArgs::list(options);
    OpenArgs::list(options);
    protocol::RefreshPolicyConfig& refresh = others.refresh;
    options.optional("base-delta-max-segments", refresh.base_delta_max_segments);
    options.optional("base-delta-max-delete-segments", refresh.base_delta_max_delete_segments);
    options.optional("base-delta-max-bytes-ratio", refresh.base_delta_max_bytes_ratio);
    options.optional("base-head-cache-entries", refresh.base_head_cache_entries);
    options.optional("overlay-auto-checkpoint-max-uncommitted-ops",
                     refresh.overlay_auto_checkpoint_max_uncommitted_ops);
    options.optional("overlay-merge-min-delay-ms", refresh.overlay_merge_min_delay_ms);
    options.optional("overlay-merge-retry-delay-ms", refresh.overlay_merge_retry_delay_ms);
  }
};

void run_bridge(const DaemonOpenArgs& args) {
  with_io_errors([&] { serve_managed_stdio_bridge(args.params(), STDIN_FILENO, STDOUT_FILENO); });
}

// The base of requests about a repository that is already known by its id. command() calls list()
// on the concrete type and the function isn't virtual, so a derived type has to call this one or
// it loses --addr and --repo-id.
template <class Params>
struct RepoArgs : ConnectArgs {
  Params sent;

  void list(OptionList& options) {
    ConnectArgs::list(options);
    options.required("repo-id", sent.repo_id);
  }
  const Params& params() const { return sent; }
};

struct RefreshArgs : RepoArgs<protocol::RefreshRepoParams> {
  void list(OptionList& options) {
    RepoArgs::list(options);
    options.optional("force", sent.force);
  }
};

// Shared by glob and search. The value names replace those made from the option names, so
// --type-not shows <TYPE> and not <TYPE_NOT>. PATH takes all remaining values that stand alone, so
// any other such argument must be listed before this call.
void list_scope(OptionList& options, protocol::PathScope& scope) {
  options.optional("glob", scope.globs, 'g').value_name = "GLOB";
  options.optional("iglob", scope.iglobs).value_name = "GLOB";
  options.optional("type", scope.types, 't');
  options.optional("type-not", scope.type_not, 'T').value_name = "TYPE";
  options.optional("type-add", scope.type_add).value_name = "TYPE_SPEC";
  options.optional("type-clear", scope.type_clear).value_name = "TYPE";
  options.argument("PATH", scope.roots);
}

struct GlobArgs : RepoArgs<protocol::GlobParams> {
  void list(OptionList& options) {
    RepoArgs::list(options);
    list_scope(options, sent.scope);
  }
};

// A regular expression that matches nothing but the text.
std::string pattern_of(std::string_view text) { return escaped(text, "\\.+*?()|[]{}^$#&-~"); }

struct SearchArgs : RepoArgs<protocol::SearchParams> {
  std::string pattern;
  std::vector<std::string> more_patterns;
  bool count = false;
  bool count_matches = false;

  void list(OptionList& options) {
    RepoArgs::list(options);
    protocol::QuerySpec& query = sent.query;
    // Comes before list_scope(), whose PATH list would otherwise take the pattern as well.
    options.argument("PATTERN", pattern);
    // The reference points into the option list's vector and may dangle once another option is
    // added, so it is used up right here.
    auto& regexp = options.optional("regexp", more_patterns, 'e');
    regexp.value_name = "PATTERN";
    regexp.takes_hyphens = true;
    options.optional("fixed-strings", query.fixed_strings, 'F');
    options.optional("ignore-case", query.case_insensitive, 'i');
    options.optional("multiline", query.multiline, 'U');
    options.optional("multiline-dotall", query.dot_matches_new_line);
    options.optional("word-regexp", query.word_regexp, 'w');
    options.optional("line-regexp", query.line_regexp, 'x');
    options.optional("max-count", query.max_count, 'm');
    options.optional("count", count, 'c');
    options.optional("count-matches", count_matches);
    list_scope(options, sent.scope);
  }

  protocol::SearchParams params() const {
    using Mode = protocol::SearchModeConfig;
    // Works on a copy: the arguments are const, and the pattern is built by appending.
    protocol::SearchParams params = sent;
    protocol::QuerySpec& query = params.query;
    // PATTERN always comes first and the -e patterns follow in their order. This list keeps the
    // texts as typed, while query.pattern gets the combined expression.
    query.patterns = {pattern};
    query.patterns.insert(query.patterns.end(), more_patterns.begin(), more_patterns.end());
    for (const std::string& each : query.patterns) {
      // Compares addresses and not texts, so a later pattern equal to the first one still gets its
      // '|'.
      if (&each != &query.patterns.front()) query.pattern += '|';
      query.pattern += query.fixed_strings ? pattern_of(each) : each;
    }
    // "foo -e -b" gives (?:foo|-b). The group holds the alternatives together, should something be
    // put around them; a single pattern needs none.
    if (!more_patterns.empty()) query.pattern = "(?:" + query.pattern + ")";
    // --count-matches wins if both switches are given.
    query.search_mode = count_matches ? Mode::count_matches
                        : count       ? Mode::count_only
                                      : Mode::line_matches;
    return params;
  }
};

// Counting and listing lines are different requests with different replies. Both replies are
// passed on as raw lines, and each print function expects its own kind.
void search(const SearchArgs& args) {
  DaemonClient daemon(args.addr);
  if (args.count || args.count_matches) {
    print_daemon_counts(daemon.send_raw_json_line(request::Search{args.params()}));
  } else {
    print_daemon_compact_line_matches(
        daemon.send_raw_json_line(request::SearchLineMatchesCompact{args.params()}));
  }
}

template <class Request, class Args>
void ask(const Args& args) {
  Request request;
  // Shutdown has no params, so the test is made at compile time and the assignment is left out for
  // it.
  if constexpr (requires { request.params; }) request.params = {args.params()};
  print_daemon_response(DaemonClient(args.addr).send(std::move(request)));
}

// Prints named lines for people, where ask() would use the general printer.
void status(const RepoArgs<protocol::RepoRef>& args) {
  print_daemon_status_response(DaemonClient(args.addr).send(request::GetRepoStatus{args.params()}));
}

}  // namespace

Command serve_command() { return command("serve", run_server); }

Command mcp_bridge_command() { return command("mcp-bridge", run_bridge); }

// A pure group: it has commands but no prepare, so run_command must always find a further name
// below it. Each ask<> is a separate function, from whose parameter command() learns which
// argument type to create.
Command daemon_commands() {
  using Repo = RepoArgs<protocol::RepoRef>;
  return {.name = "daemon",
          .commands = {command("open", ask<request::OpenRepo, DaemonOpenArgs>),
                       command("ensure", ask<request::EnsureRepo, DaemonOpenArgs>),
                       command("status", status),
                       command("refresh", ask<request::RefreshRepo, RefreshArgs>),
                       command("build", ask<request::BuildBaseSnapshot, Repo>),
                       command("rebuild", ask<request::RebuildBaseSnapshot, Repo>),
                       command("search", search), command("glob", ask<request::Glob, GlobArgs>),
                       command("close", ask<request::CloseRepo, Repo>),
                       command("shutdown", ask<request::Shutdown, ConnectArgs>)}};
}

}  // namespace brask::search
