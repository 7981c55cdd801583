/*
 * Tests PathFilter in three ways. Random trees and scopes are compared with what ripgrep lists for
 * the same options. A small fixed tree pins down how roots, globs and types work together, and a
 * list of broken scopes checks the errors. The first test filters the files of a real walk, while
 * the second hands over paths directly.
 */
#include "search/files/path_filter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "search/files/random_tree.h"
#include "search/files/walk_files.h"

namespace brask::search {
namespace {

using std::filesystem::path;

TEST(PathFilter, WantsWhatRipgrepWants) {
  const TemporaryDirectory place;
  for (int number = 0; number < 100; ++number) {
    RandomTree tree(number);
    const path top = place / std::to_string(number);
    tree.make(top);
    const path start = tree.some_directory(top);

    PathScope scope{.roots = {start}};
    // Has to say the same as `scope.type_add` below it. The first two options make ripgrep list
    // hidden and ignored files as well, so that only globs and types narrow the list.
    std::string words = " --hidden --no-ignore --type-add 'mine:*b' --type-add 'mine:include:c'";
    scope.type_add = {"mine:*b", "mine:include:c"};
    // Puts each word both into the scope and on the command line, so the two sides can't drift
    // apart.
    const auto add = [&](const char* option, Names& list, const std::string& word) {
      list.push_back(word);
      words += std::string(" ") + option + " '" + word + "'";
    };
    // Both kinds are drawn in a mixed order, though PathFilter places every iglob after the globs.
    for (int globs = tree.below(4); globs > 0; --globs) {
      if (tree.one_in(3)) {
        add("--iglob", scope.iglobs, tree.rule());
      } else {
        add("-g", scope.globs, tree.rule());
      }
    }
    if (tree.one_in(2)) add("-t", scope.types, tree.one_of({"c", "mine", "all"}));
    if (tree.one_in(3)) add("-T", scope.type_not, tree.one_of({"c", "mine", "rust"}));

    const PathFilter filter(scope, top);
    Names wanted;
    const FileVisitor visitor = [&](const WalkedFile& file) {
      // The filter gets `path`, but `below` is kept, since that is what is compared with ripgrep's
      // list.
      if (filter.matches_file(file.path)) wanted.emplace_back(file.below);
      return true;
    };
    // Ignore files are left out of it here as `--no-ignore` does for ripgrep.
    walk_files(start, {&visitor, 1}, {.respect_ignore = false});
    std::ranges::sort(wanted);
    // Stops at the first tree that differs; the message holds the options and the directory to try
    // by hand.
    ASSERT_EQ(wanted, listed_by_ripgrep(start, words)) << "rg --files" << words << " in " << start;
  }
}

TEST(PathFilter, KnowsItsRoots) {
  const TemporaryDirectory place;
  const std::string top = place.path();
  for (const char* name : {"a/x/1.rs", "a/x/2.rs", "a/y/1.rs", "a/1.rs", "b/1.rs"}) {
    write(place / name);
  }
  struct Case {
    PathScope scope;
    Names wanted;
  };
  const Case cases[] = {
      {{}, {"a/1.rs", "a/x/1.rs", "a/x/2.rs", "a/y/1.rs", "b/1.rs"}},
      {{.roots = {"a/x/1.rs"}}, {"a/x/1.rs"}},
      {{.roots = {"a/x/1.rs"}, .globs = {"/1.rs"}}, {"a/x/1.rs"}},
      {{.roots = {"./b/../a", "gone"}}, {"a/1.rs", "a/x/1.rs", "a/x/2.rs", "a/y/1.rs"}},
      // Globs are seen from "a", and say nothing against a root.
      {{.roots = {"a/x", "a/y"}, .globs = {"/x/1.rs"}}, {"a/x/1.rs"}},
      {{.roots = {"a/x", "a/y"}, .globs = {"!x"}}, {"a/x/1.rs", "a/x/2.rs", "a/y/1.rs"}},
      {{.roots = {"a"}, .globs = {"!x"}}, {"a/1.rs", "a/y/1.rs"}},
      {{.globs = {"/a/**"}, .type_not = {"rust"}}, {"a/1.rs", "a/x/1.rs", "a/x/2.rs", "a/y/1.rs"}},
      {{.type_add = {"rust:2.*"}, .type_clear = {"rust"}, .types = {"rust"}}, {"a/x/2.rs"}},
  };
  for (const Case& it : cases) {
    const PathFilter filter(it.scope, top);
    Names wanted;
    // In the order that the rows above use, since the lists are compared element by element.
    for (const char* name : {"a/1.rs", "a/x/1.rs", "a/x/2.rs", "a/y/1.rs", "b/1.rs"}) {
      if (filter.matches_file(top + "/" + name)) wanted.emplace_back(name);
    }
    // The distance from the start of the array is the number of the row, counted from 0.
    EXPECT_EQ(wanted, it.wanted) << "case " << &it - cases;
  }
}

TEST(PathFilter, RefusesWhatItDoesNotUnderstand) {
  // Broken globs, unknown types and bad definitions. The last one names a type that exists until
  // the same scope clears it. None has roots, so "/" will do as the repository.
  const PathScope scopes[] = {
      {.globs = {"*.{rs"}},        {.iglobs = {"[z-a]"}},
      {.types = {"nothing"}},      {.type_not = {"nothing"}},
      {.type_add = {"x"}},         {.type_add = {"x-y:*.x"}},
      {.type_add = {"x:"}},        {.type_add = {"x:*.{x"}},
      {.type_add = {"all:*.x"}},   {.type_add = {"x:include:rust,nothing"}},
      {.type_add = {"x:*.x:*.y"}}, {.type_clear = {"rust"}, .types = {"rust"}},
  };
  for (const PathScope& scope : scopes) {
    try {
      PathFilter(scope, "/");
      // Reached only if the constructor didn't throw. An exception that is no Failure isn't caught
      // below and fails the test too.
      ADD_FAILURE() << "scope " << &scope - scopes;
    } catch (const Failure& failure) {
      EXPECT_THAT(failure.what(), testing::StartsWith("ignore error: "));
    }
  }
}

}  // namespace
}  // namespace brask::search
