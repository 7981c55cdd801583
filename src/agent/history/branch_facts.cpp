/*
 * Finds the rules and the open or settled decisions in a user's message, and folds such facts,
 * entry by entry, into what holds now. UserFacts::in() first thins a long message, then walks its
 * lines; CodeBlock remembers whether a fence is open, and section() takes lines from the same
 * span, so that they aren't judged again. BranchFacts replaces by key, so entries must come in
 * order, and a check is kept only while its last outcome is a failure.
 */
#include "agent/history/branch_facts.h"

#include <re2/re2.h>

#include <span>

#include "base/json/record_code.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<CompactionManifest>;
template struct RecordCode<CheckOutcome>;

namespace {

// A sentence that allows or rules out something.
bool is_directive(std::string_view line) {
  // The English words count as whole words, so neither "mustard" nor "commonly" matches. "Keep"
  // and "preserve" count only at the start, behind bullets or other signs: "- Keep the API"
  // directs, "please keep it" doesn't.
  static const RE2 kDirective(
      R"((?i)\b(?:must(?:n't)?|never|cannot|can't|may\s+not|do\s+not|don't|only|always|shall|)"
      R"(required|forbidden|prohibited|off[- ]limits|allowed|permitted|no\s+longer|)"
      R"(you\s+may|feel\s+free|you\s+can\b.{0,80}\b(?:now|again))\b)"
      R"(|^\W*(?:no\s|keep\b|preserve\b|leave\b.{0,80}\bunchanged\b))"
      R"(|硬约束|必须|务必|禁止|严禁|不得|不要|不许|只能|仅限|只允许|只编辑|不准|保持不变)"
      R"(|不(?:运行|提交|推送|修改|写入|删除))");
  return RE2::PartialMatch(line, kDirective);
}

// The title of a list of such sentences.
bool is_heading(std::string_view line) {
  // The title must fill the line: "**Rules:**" is one, "Rules for the build" isn't.
  static const RE2 kHeading(
      R"((?i)#*\s*\**\s*(?:(?:strict\s+|hard\s+)?(?:constraints?|requirements?|rules?|)"
      R"(file\s+allowlist|allowed\s+paths|forbidden\s+paths))"
      R"(|(?:严格)?(?:硬约束|约束|文件白名单|禁止路径|限制条件))\s*[:：]?\s*\**)");
  return RE2::FullMatch(line, kHeading);
}

// "TODO: choose a name", "[x] choose a name".
std::optional<DecisionUpdate> decision_in(std::string_view line) {
  static const RE2 kDecision(
      R"((?i)(?:[-*]\s+)?(?:(?:pending|todo|待决|待定|待确认)\s*[:：]|\[ \]|)"
      R"(((?:resolved|done|已决定|已解决|已完成)\s*[:：]|\[x\]))\s*(\S.*))");
  std::string done;
  DecisionUpdate decision;
  if (!RE2::FullMatch(line, kDecision, &done, &decision.item)) return std::nullopt;
  decision.resolved = !done.empty();
  return decision;
}

class CodeBlock {
 public:
  static bool is_mark(std::string_view line) {
    return line.starts_with("```") || line.starts_with("~~~");
  }

  // Whether the line is part of one.
  bool take(std::string_view line) {
    // A mark of the other kind is content: in a block opened by backticks, a line of tildes closes
    // nothing.
    for (const std::string_view mark : {"```", "~~~"}) {
      if (!line.starts_with(mark)) continue;
      if (mark_.empty()) {
        mark_ = mark;
      } else if (mark_ == mark) {
        mark_ = {};
      }
      return true;
    }
    return !mark_.empty();
  }

 private:
  std::string_view mark_;
};

// The heading and what stands below it, up to an empty line or the next heading. Takes the
// lines that belong to it.
std::string section(std::string_view heading, std::span<const std::string_view>& lines) {
  std::string text(heading);
  CodeBlock code;
  // The span is the caller's, who goes on behind the section. The line that ends it is left there
  // to be judged by itself.
  for (; !lines.empty(); lines = lines.subspan(1)) {
    const std::string_view line = trim(lines.front());
    if (!code.take(line)) {
      // Empty lines right below the heading are skipped; after the first line of content, an empty
      // one ends the section.
      if (line.empty() && text.size() == heading.size()) continue;
      if (line.empty() || line.starts_with('#') || line.starts_with('>')) break;
    }
    text.append("\n").append(lines.front());
  }
  return text;
}

// Such as "src/a.c:3: error: cannot convert".
bool is_of_log(std::string_view line) {
  static const RE2 kLogged(
      R"((?i)\b(?:errors?|warnings?|note|info|debug|fatal)\]?:|\.\w+[:(]\d|^\s*\[?\d+[/:%-])");
  return RE2::PartialMatch(line, kLogged);
}

// Nobody writes so much by himself: what is in the middle of a long message was pasted, but for
// lists that rule out or allow something.
std::vector<std::string_view> written_by_hand(std::vector<std::string_view> lines) {
  constexpr std::size_t kMostLines = 40, kParagraph = 12, kFirst = 20, kLast = 10;
  if (lines.size() <= kMostLines) return lines;
  // Must come before rules are counted: fifty errors with "cannot convert" would otherwise pass
  // for a list of rules. UserFacts::in() skips the marks put in their place.
  std::ranges::replace_if(lines, is_of_log, ">");  // as if it was quoted
  std::vector<std::string_view> written;
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    const auto is_blank_line = [](std::string_view line) { return is_blank(line); };
    end = std::find_if(begin, lines.end(), is_blank_line);
    const std::size_t size = end - begin, rules = std::count_if(begin, end, is_directive);
    end = std::find_if_not(end, lines.end(), is_blank_line);
    const bool is_list = std::any_of(begin, end, is_heading) || rules * 2 >= size;
    if (size <= kParagraph || is_list) {
      written.insert(written.end(), begin, end);
    } else {
      // Words may stand right before and behind a paste, which counts as quoted.
      written.insert(written.end(), {*begin, ">"});
      // The fences must stay, or CodeBlock would take text behind the paste for code, or code for
      // text.
      std::copy_if(begin + 1, end, std::back_inserter(written), CodeBlock::is_mark);
      if (end == lines.end()) written.push_back(lines.back());
    }
  }
  if (written.size() <= kMostLines || std::ranges::any_of(written, is_heading)) return written;
  const std::size_t rules = std::ranges::count_if(written, is_directive);
  if (rules * 2 >= written.size()) return written;
  // More than 40 lines are left here, so the two ends can't overlap: of 41, the first 20 and last
  // 10 stay.
  written.erase(written.begin() + kFirst, written.end() - kLast);
  return written;
}

}  // namespace

UserFacts UserFacts::in(std::string_view text) {
  UserFacts facts;
  CodeBlock code;
  const auto all = written_by_hand(split_lines(text));
  for (std::span<const std::string_view> lines = all; !lines.empty();) {
    const std::string_view line = trim(lines.front());
    lines = lines.subspan(1);
    if (code.take(line) || line.starts_with('>')) continue;
    if (auto decision = decision_in(line)) facts.decisions.push_back(*std::move(decision));
    const bool directs = is_directive(line);
    // A rule that ends in a colon is the title of what stands below it.
    if (is_heading(line) || (directs && (line.ends_with(':') || line.ends_with("：")))) {
      facts.hard_constraints.push_back(section(line, lines));
    } else if (directs) {
      facts.hard_constraints.emplace_back(line);
    }
  }
  return facts;
}

void BranchFacts::add(const std::string& entry_id, const UserFacts& facts) {
  for (const DecisionUpdate& decision : facts.decisions) {
    if (decision.resolved) {
      pending_decisions.erase(decision.item);
    } else {
      pending_decisions.insert_or_assign(decision.item, entry_id);
    }
  }
  for (const std::string& constraint : facts.hard_constraints) {
    hard_constraints.insert_or_assign(constraint, entry_id);
  }
}

void BranchFacts::add(const std::string& entry_id, const ToolFacts& facts) {
  // The latest change replaces the former whole: after nothing to "1" and "1" to "2", `before_sha`
  // is "1".
  for (const auto& [path, version] : facts.changed_files) {
    changed_files.insert_or_assign(path, Sourced<FileVersion>{entry_id, version});
  }
  // Without a list the former one stays, but an empty list replaces it.
  if (facts.pending_items) pending_items = {entry_id, *facts.pending_items};
}

void BranchFacts::add_check(const std::string& entry_id, const Json& intent, const Json& result) {
  const Json& data = result["data"];
  const auto says = [](const Json& value) { return !value.text().value_or("").empty(); };
  const bool fits = intent["phase"] == "intent" && result["phase"] == "result" &&
                    (result["tool"] == "bash" || result["tool"] == "ExecCommand") &&
                    intent["tool"] == result["tool"] && says(result["callId"]) &&
                    intent["callId"] == result["callId"] && says(data["checkId"]) &&
                    intent["data"]["command"] == data["checkId"] && says(data["outputRef"]);
  if (!fits) return;
  const std::string check(*data["checkId"].text());
  try {
    // Read before anything is erased, so that an outcome that can't be read leaves the former one
    // standing.
    const auto outcome = from_json<CheckOutcome>(data);
    failed_checks.erase(check);
    // A missing exit code isn't equal to 0, and so counts as failed.
    if (outcome.failed()) failed_checks.emplace(check, Sourced<CheckOutcome>{entry_id, outcome});
  } catch (const JsonError&) {  // then it has told nothing
  }
}

}  // namespace brask
