/*
 * Checks the vocabulary with real files in a temporary directory, the correction of dictated text
 * by plain calls, and the search of a workspace for terms. The correction tests go through pairs
 * of heard and expected text against one small list, so a new case is mostly a new pair.
 */
#include "desktop/voice/vocabulary.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "desktop/voice/workspace_terms.h"

namespace brask {
namespace {

using testing::ElementsAre;

TEST(VoiceVocabulary, KeepsWhatMakesSense) {
  const TemporaryDirectory files;
  std::filesystem::create_directory(files / "voice");
  // Lies where only the older file is looked for. Its version 7 has no effect, as just the terms
  // are taken from it.
  std::ofstream(files / "voice/vocabulary.json") << R"({"version": 7, "terms": [{"term": "Old"}]})";
  VoiceVocabulary vocabulary(files.path());
  // Traces to one added and one merged: "Two Words" is new, "two words" brings it "c", and "old"
  // is known but brings no alias. The line break, the empty term and the 7 are skipped.
  const auto done = vocabulary.add(parse_json(R"([
      {"term": "  Two   Words ", "aliases": ["two words", "a", "A", 5, " ", "b"]},
      {"term": "two words", "aliases": ["c", "a"]}, {"term": "a\nb"}, {"term": ""}, 7,
      {"term": "old", "source": " scan "}])"));
  EXPECT_EQ(done.added, 1u);
  EXPECT_EQ(done.merged, 1u);
  // A second object has to read what the first one saved.
  const auto terms = VoiceVocabulary(files.path()).terms();
  ASSERT_EQ(terms.size(), 2u);
  EXPECT_EQ(terms[0].term, "Old");
  EXPECT_EQ(terms[1].term, "Two Words");
  EXPECT_THAT(terms[1].aliases, ElementsAre("a", "b", "c"));
  EXPECT_EQ(vocabulary.remove("TWO words").size(), 1u);
  // Takes out the term that came from the older file, which is still there and must not bring it
  // back.
  vocabulary.remove("old");
  EXPECT_TRUE(vocabulary.terms().empty()) << "the older file counts no more";
}

TEST(VoiceVocabulary, CorrectsWhatWasHeard) {
  // The empty alias must be passed over, and "net" must not be found inside other words.
  const VoiceTerms terms = {{.term = "Kubernetes", .aliases = {"k8s", ""}},
                            {.term = "NET", .aliases = {"net"}}};
  const auto corrected = correct_dictation("K8S and k8s", terms);
  EXPECT_EQ(corrected.text, "Kubernetes and Kubernetes");
  EXPECT_EQ(corrected.changes.size(), 1u);

  const VoiceTerms longer = {{.term = "Brask Desk", .aliases = {"b. d.", "brask", "desk"}}};
  // In the second pair the first "brask" already stands in the term and stays, while the last one
  // stands alone and is replaced.
  for (const auto& [heard, text] : {std::pair("open b. d.", "open Brask Desk"),
                                    {"brask desk, Brask", "brask desk, Brask Desk"},
                                    {"desk", "Brask Desk"}}) {
    EXPECT_EQ(correct_dictation(heard, longer).text, text);
  }
}

TEST(VoiceVocabulary, CorrectsWholeWords) {
  const VoiceTerms terms = {{.term = "Redis", .aliases = {"red is", "瑞迪斯", "редис"}},
                            {.term = "Tarif AT", .aliases = {"österreich tarif"}},
                            {.term = "Jörg", .aliases = {"york", "örk"}}};
  // Digits continue a word, so "2york" stays. Chinese characters don't, so an alias next to them,
  // or made of them, is replaced without blanks around it.
  for (const auto& [heard, text] :
       {std::pair("I hired issues, red is one", "I hired issues, Redis one"),
        {"the Yorkshire Post, says York.", "the Yorkshire Post, says Jörg."},
        {"Börk 2york york2", "Börk 2york york2"},
        {"用red is缓存，用瑞迪斯缓存", "用Redis缓存，用Redis缓存"},
        {"a瑞迪斯b", "aRedisb"},
        {"редис и редиску", "Redis и редиску"},
        {"Österreich Tarif", "Tarif AT"}}) {
    EXPECT_EQ(correct_dictation(heard, terms).text, text);
  }
}

TEST(WorkspaceTerms, TheMostTellingComeFirst) {
  const TemporaryDirectory files;
  const auto workspace = files / "my-tool";
  for (const char* directory :
       {"src/FooBar", "Node_Modules/hidden-one", "Components", "a/b/c/d/e-1/f-2"}) {
    std::filesystem::create_directories(workspace / directory);
  }
  std::ofstream(workspace / "package.json") << R"({"name": "@us/My-Tool"})";
  std::ofstream(workspace / "Cargo.toml") << "[package]\nname = \"crate_x\"\n";
  for (const char* file : {"src/MainView.ts", "src/Abcd.ts", "src/lower_case.ts"}) {
    std::ofstream(workspace / file) << "";
  }
  // Expects "e-1" but not "f-2" one level deeper, nothing from "Node_Modules" in spite of its
  // capitals, and "my-tool" once although package.json names it in another case.
  EXPECT_THAT(scan_workspace_terms(workspace, 9),
              ElementsAre("my-tool", "crate_x", "FooBar", "e-1", "MainView"));
  // The path ends in a separator here, so its last component is empty, yet the name of the
  // directory is expected.
  EXPECT_THAT(scan_workspace_terms(workspace / "", 1), ElementsAre("my-tool"));
  EXPECT_TRUE(scan_workspace_terms(files / "none", 9).empty());
}

}  // namespace
}  // namespace brask
