/*
 * Finds the text behind the commands of a line by reading the files that they would run, chosen by
 * the name of the program. Each text that isn't empty is returned as a command line of its own,
 * with the directory where it runs. Scripts that these start in turn aren't followed here. The
 * files are read as they are now, so what the line itself would write to them first isn't seen.
 */
#include "agent/permission/scripts_run.h"

#include <set>
#include <span>
#include <string>
#include <string_view>

#include "agent/permission/line_walk.h"
#include "agent/permission/program_table.h"
#include "agent/workspace/written_path.h"
#include "base/files/read_file.h"
#include "base/json/json_or_null.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

constexpr std::size_t kLargest = 256 << 10;

// A file that gives no text is treated like an empty one, and `add` drops both.
std::string text_of(const path& file) { return readable_file(file, kLargest).value_or(""); }

bool is_shell(std::string_view name) {
  for (std::string_view rest = kShells; !rest.empty();) {
    if (take_until(' ', rest) == name) return true;
  }
  return false;
}

// Its words that are no options.
std::vector<std::string> words_of(const ShellCommand& command) {
  std::vector<std::string> words;
  for (const ShellWord& word : std::span(command.words).subspan(1)) {
    if (!word.text.starts_with('-')) words.push_back(word.text);
  }
  return words;
}

// "#!/usr/bin/env bash"
bool is_for_shell(std::string_view script) {
  std::string_view first = take_until('\n', script);
  if (!first.starts_with("#!")) return false;
  first = trim(first);
  // Cuts behind the last slash or blank, so "#!/bin/sh" gives "sh" and "#!/usr/bin/env bash" gives
  // "bash".
  return is_shell(program_name(first.substr(first.find_last_of("/ ") + 1)));
}

// What a makefile has for the targets, and for those that they need.
std::string recipes_of(std::string_view makefile, std::vector<std::string> targets) {
  std::string recipes;
  // The list of targets grows while it is worked off, and `seen` ends the loop when two targets
  // need each other. For "all: lib" the recipe of "all" comes before that of "lib", so the order
  // isn't the one in which make runs them.
  for (std::set<std::string> seen; !targets.empty();) {
    const std::string target = std::move(targets.back());
    targets.pop_back();
    if (!seen.insert(target).second) continue;
    bool is_meant = false;
    for (std::string_view rest = makefile; !rest.empty();) {
      std::string_view line = take_until('\n', rest);
      if (line.starts_with('\t')) {
        // Tabs and the signs for make go away: "@rm -f a" becomes "rm -f a".
        line.remove_prefix(std::min(line.find_first_not_of("\t @-+"), line.size()));
        if (is_meant) recipes.append(line) += '\n';
      } else if (const std::size_t colon = line.find(':');
                 colon != line.npos && !trim(line).starts_with('#')) {
        std::string_view needed = line.substr(colon + 1);
        // A new rule ends the recipe of the one before; blank lines don't.
        is_meant = false;
        // "a b: c" is a rule for both a and b.
        for (std::string_view names = line.substr(0, colon); !names.empty();) {
          is_meant |= take_until(' ', names) == target;
        }
        while (is_meant && !needed.empty()) {
          const std::string_view name = take_until(' ', needed);
          if (!name.empty()) targets.emplace_back(name);
        }
      }
    }
  }
  return recipes;
}

std::string first_target(std::string_view makefile) {
  while (!makefile.empty()) {
    const std::string_view line = take_until('\n', makefile);
    const std::size_t colon = line.find(':');
    // The colon has to come before any of these signs, which passes over ".PHONY: all", "# a: b"
    // and "CC := gcc", and takes "all" from "all: lib".
    if (colon != line.npos && line.find_first_of("\t.#= ") > colon) {
      return std::string(line.substr(0, colon));
    }
  }
  return "";
}

// Where "make" and the like work by one of their options.
path directory_by_option(const ShellCommand& command, const path& place) {
  // Stops before the last word, since an option there has no value behind it.
  for (std::size_t i = 1; i + 1 < command.words.size(); ++i) {
    const std::string& option = command.words[i].text;
    if (option == "-C" || option == "--prefix") {
      return written_path(place, command.words[i + 1].text);
    }
  }
  return place;
}

}  // namespace

std::vector<ExecShellIntent> scripts_run_by(const ShellLine& line, const path& directory) {
  constexpr std::string_view kPackageManagers[] = {"npm", "yarn", "pnpm", "bun"};
  std::vector<ExecShellIntent> scripts;
  const auto add = [&](std::string text, const path& place) {
    if (!text.empty()) scripts.push_back({std::move(text), place.native()});
  };
  LineWalk walk(line, directory, surroundings_here());
  walk.run([&](const ShellCommand& command, const path& place) {
    // `words_of` and the name of the program need a first word.
    if (command.words.empty()) return false;
    const std::string& program = command.words[0].text;
    const std::string name = program_name(program);
    const std::vector<std::string> words = words_of(command);
    if (is_shell(name) || name == "source" || name == ".") {
      // The words behind the first are arguments of the script.
      if (!words.empty()) add(text_of(written_path(place, words[0])), place);
    } else if (name == "make" || name == "gmake") {
      const path folder = directory_by_option(command, place);
      // GNU make looks for them in this order and uses the first, hence the break.
      for (const char* file : {"GNUmakefile", "makefile", "Makefile"}) {
        const std::string makefile = text_of(folder / file);
        if (makefile.empty()) continue;
        add(recipes_of(makefile, words.empty() ? std::vector{first_target(makefile)} : words),
            folder);
        break;
      }
    } else if (contains(kPackageManagers, name)) {
      const path folder = directory_by_option(command, place);
      const Json package = json_or_null(text_of(folder / "package.json"));
      // Every word is tried, since a script can be named with or without "run": "npm run build"
      // looks up "prebuild", "build" and "postbuild", and the same for "run".
      for (const std::string& word : words) {
        for (const char* when : {"pre", "", "post"}) {
          add(std::string(package["scripts"][when + word].text().value_or("")), folder);
        }
      }
    } else if (program.find('/') != program.npos) {
      // Only a program written with a slash is read, as "./build.sh"; others the shell looks up in
      // PATH. Its first line then decides whether it is for a shell.
      std::string text = text_of(written_path(place, program));
      if (is_for_shell(text)) add(std::move(text), place);
    }
    return false;
  });
  return scripts;
}

}  // namespace brask
