/*
 * Walks from the root command down to the one that the first arguments name, reads the remaining
 * arguments into its options, and runs it. The options serve both as a description, from which
 * help and errors are worded, and as take functions that write into the command's own arguments. A
 * mistake travels as a UsageError from OptionReader to run_command, which turns it into status 2.
 * The command itself starts only after the whole reading has succeeded.
 */
#include "search/commands/command_line.h"

#include <cctype>
#include <iostream>

#include "base/failure.h"
#include "base/text/joined.h"

namespace brask::search {

namespace {

// A type of its own lets run_command tell bad arguments from other failures, which go on to the
// caller.
struct UsageError : Failure {
  using Failure::Failure;
};

using Option = OptionList::Option;

// Gives <PATTERN> for a single argument, [PATH]... for a list, --hidden for a switch and --repo
// <REPO> for an option with a value.
std::string shown(const Option& option) {
  if (option.name.empty()) {
    return option.is_list ? "[" + option.value_name + "]..." : "<" + option.value_name + ">";
  }
  const std::string value = option.value_name.empty() ? "" : " <" + option.value_name + ">";
  return "--" + option.name + value;
}

std::string shown_choices(const Option& option) {
  return option.choices.empty() ? "" : " [possible values: " + joined(option.choices, ", ") + "]";
}

std::string help(const Command& command, const std::string& path, bool has_version) {
  std::string text = command.about.empty() ? "" : command.about + "\n\n";
  text += "Usage: " + path;
  if (!command.commands.empty()) {
    text += " <COMMAND>\n\nCommands:\n";
    for (const Command& each : command.commands) text += "  " + each.name + "\n";
    text += "  help\n\nOptions:\n";
  } else {
    OptionList options;
    // Prepared only to be described. The result is dropped, and with it the arguments that take()
    // would write to, so take() must not be called on these options.
    command.prepare(options);
    std::string details;
    // One pass fills both the usage line, which names only what is required, and the details that
    // follow it.
    for (const Option& option : options.all()) {
      if (option.is_required) text += " " + shown(option);
      details += option.letter ? std::string("  -") + option.letter + ", " : "      ";
      details += shown(option);
      if (!option.shown_default.empty()) details += " [default: " + option.shown_default + "]";
      details += shown_choices(option) + "\n";
    }
    text += " [OPTIONS]\n\nOptions:\n" + details;
  }
  text += "  -h, --help\n";
  if (has_version) text += "  -V, --version\n";
  return text;
}

// Refers to the caller's options, which must outlive it, and marks them as given. The marks are
// not reset, so a list is good for one reading.
class OptionReader {
 public:
  OptionReader(OptionList& options, std::span<const std::string_view> arguments)
      : options_(options.all()), left_(arguments) {}

  // False when help is asked for.
  bool read() {
    bool only_values = false;
    while (!left_.empty()) {
      const std::string_view next = take();
      // A lone '-' is a value, and so is anything after '--'. It goes to the first nameless option
      // with room: if PATTERN and then a PATH list are declared, "foo src lib" gives foo to
      // PATTERN and the rest to PATH.
      if (only_values || !next.starts_with('-') || next == "-") {
        const auto is_free = [](const Option& it) {
          return it.name.empty() && (it.is_list || !it.is_given);
        };
        set(find(is_free, next), next);
      } else if (next == "--") {
        only_values = true;
      } else if (next == "--help" || next == "-h") {
        return false;
      } else if (next.starts_with("--")) {
        const std::size_t equals = next.find('=');
        // Without '=' the count is huge and gets cut at the end of the text. The first '=' splits,
        // so --repo=a=b has the value a=b.
        const std::string_view name = next.substr(2, equals - 2);
        Option& option = find([&](const Option& it) { return it.name == name; }, next);
        if (equals != next.npos && option.value_name.empty()) {
          throw UsageError("unexpected value for '" + shown(option) + "'");
        }
        set(option, equals == next.npos ? value_of(option) : next.substr(equals + 1));
      } else {
        // Letters can be bundled: in -ig*.h the switch i is set, then g takes the rest, *.h. If a
        // letter that needs a value comes last, the next argument is its value.
        for (std::string_view letters = next.substr(1); !letters.empty();) {
          const char letter = letters.front();
          letters.remove_prefix(1);
          Option& option = find([&](const Option& it) { return it.letter == letter; }, next);
          if (option.value_name.empty() || letters.empty()) {
            set(option, value_of(option));
          } else {  // -m5 or -m=5
            set(option, letters.substr(letters.starts_with('=') ? 1 : 0));
            break;
          }
        }
      }
    }
    // Has to wait for the end, as options come in any order. A request for help has already
    // returned, so it needs no required options.
    for (const Option& option : options_) {
      if (option.is_required && !option.is_given) {
        throw UsageError("the following required argument was not provided: " + shown(option));
      }
    }
    return true;
  }

 private:
  std::string_view take() {
    const std::string_view next = left_.front();
    left_ = left_.subspan(1);
    return next;
  }

  Option& find(const auto& is_meant, std::string_view argument) {
    const auto found = std::ranges::find_if(options_, is_meant);
    if (found == options_.end()) {
      throw UsageError("unexpected argument '" + std::string(argument) + "' found");
    }
    return *found;
  }

  // A switch gets an empty text and uses up no argument. For other options "--max-segments -1"
  // counts as a missing value, while "--max-segments=-1" does not come through here and is left to
  // take().
  std::string_view value_of(const Option& option) {
    if (option.value_name.empty()) return "";
    const auto is_option = [](std::string_view it) { return it.starts_with('-') && it != "-"; };
    if (left_.empty() || (is_option(left_.front()) && !option.takes_hyphens)) {
      throw UsageError("a value is required for '" + shown(option) + "' but none was supplied");
    }
    return take();
  }

  void set(Option& option, std::string_view value) {
    // Checked before take(), so that a repeated option can't overwrite the first value.
    if (option.is_given && !option.is_list) {
      throw UsageError("the argument '" + shown(option) + "' cannot be used multiple times");
    }
    option.is_given = true;
    if (option.take(value)) return;
    throw UsageError("invalid value '" + std::string(value) + "' for '" + shown(option) + "'" +
                     shown_choices(option));
  }

  std::vector<Option>& options_;
  std::span<const std::string_view> left_;
};

// Null if there is none; otherwise points into command.commands.
const Command* find(const Command& command, std::string_view name) {
  const auto found = std::ranges::find(command.commands, name, &Command::name);
  return found == command.commands.end() ? nullptr : &*found;
}

}  // namespace

// Makes MAX_FILE_SIZE of max-file-size. The cast to unsigned char is needed because toupper is
// undefined for most negative values.
std::string OptionList::value_name(std::string_view name) {
  std::string value_name;
  for (const char c : name) {
    value_name += c == '-' ? '_' : static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  }
  return value_name;
}

int run_command(const Command& root, std::string_view version,
                std::span<const std::string_view> arguments) {
  const Command* command = &root;
  std::string path = root.name;
  // Captures by reference, so it describes whichever command the walk has reached.
  const auto tell_help = [&](std::ostream& out) {
    out << help(*command, path, command == &root) << std::flush;
  };
  bool wants_help = false;
  while (!command->commands.empty()) {
    if (arguments.empty()) {
      tell_help(wants_help ? std::cout : std::cerr);
      return wants_help ? 0 : 2;
    }
    const std::string_view name = arguments.front();
    arguments = arguments.subspan(1);
    if (name == "-h" || name == "--help") return tell_help(std::cout), 0;
    if (command == &root && (name == "-V" || name == "--version")) {
      std::cout << root.name << ' ' << version << std::endl;
      return 0;
    }
    // Only remembered, so that the walk goes on: "help engine find" ends at find with the flag
    // set. A second "help" is looked up like any other name.
    if (name == "help" && !wants_help) {
      wants_help = true;
      continue;
    }
    const Command* const next = find(*command, name);
    if (!next) {
      std::cerr << "error: "
                << (name.starts_with('-') ? "unexpected argument '" : "unrecognized subcommand '")
                << name << "'\n\nUsage: " << path << " <COMMAND>" << std::endl;
      return 2;
    }
    command = next;
    path += " " + command->name;
  }

  OptionList options;
  // With command(), run shares ownership of the arguments that the options write to, so it must
  // stay alive while they are read.
  const auto run = command->prepare(options);
  try {
    if (wants_help || !OptionReader(options, arguments).read()) return tell_help(std::cout), 0;
  } catch (const UsageError& error) {
    std::cerr << "error: " << error.what() << "\n\nFor more information, try '" << path
              << " --help'." << std::endl;
    return 2;
  }
  // Outside the try block, so that no error of the command is taken for wrong usage.
  run();
  return 0;
}

}  // namespace brask::search
