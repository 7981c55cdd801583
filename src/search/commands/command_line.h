// Commands that a program knows, with their options, and the reading of its arguments.
//
//   struct SearchArgs {
//     std::string pattern;
//     bool ignore_case = false;
//     std::vector<std::string> paths;
//     void list(OptionList& options) {
//       options.argument("PATTERN", pattern);
//       options.optional("ignore-case", ignore_case, 'i');
//       options.argument("PATH", paths);  // a vector takes any number of values
//     }
//   };
//   const Command root{"grep", "Searches files", {command("search", search)}};
#pragma once

#include <algorithm>
#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text/numbers.h"

namespace brask::search {

template <class T>
constexpr bool kIsList = false;
template <class T>
constexpr bool kIsList<std::vector<T>> = true;

class OptionList {
 public:
  // Takes a text; false if it makes no sense.
  using Take = std::function<bool(std::string_view)>;

  struct Option {
    std::string name;  // none for an argument that stands alone
    char letter = 0;
    std::string value_name;  // none for a switch
    bool is_required = false;
    bool is_list = false;        // may be given several times
    bool takes_hyphens = false;  // its value may look like an option
    std::string shown_default;
    std::vector<std::string> choices;
    Take take;
    bool is_given = false;
  };

  // The members that are listed get their values when the arguments are read.
  void argument(std::string value_name, auto& value) {
    Option& option = add("", 0, value);
    option.value_name = std::move(value_name);
    option.is_required = !option.is_list;
  }
  void required(std::string name, auto& value) {
    add(std::move(name), 0, value).is_required = true;
  }
  Option& optional(std::string name, auto& value, char letter = 0) {
    return add(std::move(name), letter, value);
  }

  std::vector<Option>& all() { return all_; }

 private:
  template <class T>
  Option& add(std::string name, char letter, T& value) {
    Option option{.name = std::move(name), .letter = letter, .take = into(value)};
    if constexpr (!std::same_as<T, bool>) option.value_name = value_name(option.name);
    describe(option, value);
    all_.push_back(std::move(option));
    return all_.back();
  }

  static void describe(Option& option, const auto& value) {
    using T = std::remove_cvref_t<decltype(value)>;
    if constexpr (kIsList<T>) {
      option.is_list = true;
    } else if constexpr (requires { value.has_value(); }) {
      describe(option, typename T::value_type());
      option.shown_default.clear();
    } else if constexpr (std::is_enum_v<T>) {
      // It has words(), as in records.
      for (const auto word : words(value)) option.choices.emplace_back(word);
      option.shown_default = option.choices[static_cast<std::size_t>(value)];
    } else if constexpr (std::is_arithmetic_v<T> && !std::same_as<T, bool>) {
      std::ostringstream number;
      number << value;
      option.shown_default = number.str();
    } else if constexpr (std::same_as<T, std::string>) {
      option.shown_default = value;
    }
  }

  template <class T>
  static Take into(std::optional<T>& value) {
    return [&value](std::string_view text) { return into(value.emplace())(text); };
  }
  template <class T>
  static Take into(std::vector<T>& values) {
    return [&values](std::string_view text) { return into(values.emplace_back())(text); };
  }
  template <class T>
  static Take into(T& value) {
    return [&value](std::string_view text) {
      if constexpr (std::same_as<T, bool>) {
        value = true;
      } else if constexpr (std::is_arithmetic_v<T>) {
        const auto number = parse_number<T>(text);
        value = number.value_or(value);
        return number.has_value();
      } else if constexpr (std::is_enum_v<T>) {
        const auto all = words(T());
        const auto found = std::ranges::find(all, text);
        if (found == all.end()) return false;
        value = static_cast<T>(found - all.begin());
      } else {
        value = T(text);
      }
      return true;
    };
  }

  static std::string value_name(std::string_view name);

  std::vector<Option> all_;
};

// Either has commands of its own, or does something.
struct Command {
  std::string name;
  std::string about;
  std::vector<Command> commands;
  // Lists the options, and gives what to do once they are read.
  std::function<std::function<void()>(OptionList&)> prepare;
};

template <class Args>
Command command(std::string name, void (*run)(const Args&)) {
  return {.name = std::move(name), .prepare = [run](OptionList& options) {
            const auto args = std::make_shared<Args>();
            args->list(options);
            return [run, args] { run(*args); };
          }};
}

// Runs the command that `arguments` name, or tells how to use them. The result is the exit
// status of the program: 0, or 2 for arguments that make no sense. What the command throws
// comes out.
int run_command(const Command& root, std::string_view version,
                std::span<const std::string_view> arguments);

}  // namespace brask::search
