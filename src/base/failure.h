// What every part of the program throws when something can't be done.
#pragma once

#include <stdexcept>
#include <string>

namespace brask {

// A failure with a whole sentence for the user. Most code throws and passes on
// exactly this type; a type of its own is worth having only where somebody
// decides on it.
class Failure : public std::runtime_error {
 public:
  explicit Failure(const std::string& text) : std::runtime_error(text), chain_(text) {}

  // Says what was being done when `cause` struck.
  Failure(const std::string& text, const std::exception& cause)
      : std::runtime_error(text), chain_(text + ": " + chain_of(cause)) {}

  // The text with all its causes: "read the vault: parse the file: unexpected end".
  const std::string& chain() const { return chain_; }

  static std::string chain_of(const std::exception& error) {
    const auto* failure = dynamic_cast<const Failure*>(&error);
    return failure ? failure->chain_ : error.what();
  }

 private:
  std::string chain_;
};

}  // namespace brask
