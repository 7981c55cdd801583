// AppError: everything that goes wrong in quarrix, in the words that its users see.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

#include "base/failure.h"
#include "base/json/record.h"

namespace brask::search {

class AppError : public Failure {
 public:
  enum class Kind {
    io,
    walk,
    ignore,
    regex,
    invalid_pattern,
    protocol,
    unsupported_index_format,  // also a damaged index
    value_out_of_range
  };

  AppError(Kind kind, std::string_view message, int error = 0)
      : Failure(std::string(kPrefixes[static_cast<std::size_t>(kind)]) + ": " +
                std::string(message)),
        kind(kind),
        message(message),
        error(error) {}

  const Kind kind;
  const std::string message;  // without the words for its kind
  const int error;            // the system's number for it, if it is known

 private:
  static constexpr std::array<std::string_view, 8> kPrefixes = {"io error",
                                                                "walk error",
                                                                "ignore error",
                                                                "regex error",
                                                                "invalid regex pattern",
                                                                "protocol error",
                                                                "unsupported index format",
                                                                "value out of range"};
};

// What the system refused, and where.
inline AppError io_error(const std::filesystem::path& path, int error) {
  return {AppError::Kind::io, path.string() + ": " + std::generic_category().message(error), error};
}

inline AppError bad_index(const std::string& message) {
  return {AppError::Kind::unsupported_index_format, message};
}

// What a file of an index says in JSON; `what` names it where it makes no sense.
template <class Record>
Record decoded(const std::string& text, const std::string& what) {
  try {
    return parse_record<Record>(text);
  } catch (const JsonError& error) {
    throw bad_index("failed to decode " + what + ": " + error.what());
  }
}

// A file of an index ends where it has to go on.
inline AppError cut_off() { return bad_index("failed to fill whole buffer"); }

inline AppError out_of_range(const std::string& message) {
  return {AppError::Kind::value_out_of_range, message};
}

// Runs `action`; what the system refuses it becomes an AppError.
auto with_io_errors(const auto& action) {
  try {
    return action();
  } catch (const std::system_error& error) {
    throw AppError(AppError::Kind::io, error.what(), error.code().value());
  }
}

}  // namespace brask::search
