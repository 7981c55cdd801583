// The notebook of a research: a draft that grows round by round, and the evidence for it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class EvidenceStance { supporting, contradicting, neutral };
constexpr auto words(EvidenceStance) {
  return std::array{"supporting", "contradicting", "neutral"};
}

// What one source says about the question.
struct EvidenceCard {
  std::string id;  // "E1", "E2", … in their order
  std::string topic;
  std::string entity;
  std::string claim;
  std::string source_url;
  std::string source_title;
  std::string locator;
  std::string quote;
  EvidenceStance stance{};
  std::string confidence;
  std::string metric;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("topic", it.topic, required);
    f("entity", it.entity, omit_if(it.entity.empty()));
    f("claim", it.claim, required);
    f("source_url", it.source_url, required);
    f("source_title", it.source_title, omit_if(it.source_title.empty()));
    f("locator", it.locator, omit_if(it.locator.empty()));
    f("quote", it.quote, omit_if(it.quote.empty()));
    f("stance", it.stance, required);
    f("confidence", it.confidence, required);
    f("metric", it.metric, omit_if(it.metric.empty()));
  }
  bool contradicts() const { return stance == EvidenceStance::contradicting; }
};

struct RollingDraft {
  std::uint32_t iteration = 0;
  std::uint32_t max_rounds = 8;
  std::string thesis;
  std::vector<std::string> verified_points;
  std::vector<std::string> counter_evidence;
  std::vector<std::string> open_questions;
  std::uint32_t counter_checks_done = 0;

  static void fields(auto& f, auto& it) {
    f("iteration", it.iteration, required);
    f("max_rounds", it.max_rounds, required);
    f("thesis", it.thesis, required);
    f("verified_points", it.verified_points, required);
    f("counter_evidence", it.counter_evidence, required);
    f("open_questions", it.open_questions, required);
    f("counter_checks_done", it.counter_checks_done, required);
  }
  std::uint32_t rounds() const { return max_rounds == 0 ? 8 : max_rounds; }
};

struct ResearchNotebook {
  std::string title;
  RollingDraft draft;
  std::vector<EvidenceCard> evidence;
  std::vector<std::string> exported_reports;
  std::vector<std::string> earlier_titles;
  std::vector<ResearchNotebook> set_aside;  // of other questions in the session

  static void fields(auto& f, auto& it) {
    f("title", it.title, required);
    f("draft", it.draft, required);
    f("evidence", it.evidence, required);
    f("exported_reports", it.exported_reports, required);
    f("earlier_titles", it.earlier_titles, omit_if(it.earlier_titles.empty()));
    f("set_aside", it.set_aside, omit_if(it.set_aside.empty()));
  }

  std::string shown_title() const { return title.empty() ? "untitled" : title; }

  // Whether anybody has looked for what speaks against the thesis.
  bool is_counter_checked() const;

  // As Markdown. Blank texts don't count.
  std::string report(std::string_view other_title = {}, std::string_view other_summary = {}) const;
  // Subjects in rows, topics in columns.
  std::string comparison_table() const;
};

// A name for a file, of letters, digits and "-".
std::string report_slug(std::string_view title);

}  // namespace brask
