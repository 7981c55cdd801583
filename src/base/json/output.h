// JsonOutput: what a record is written to, a JSON text or a value.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// Takes one value from front to back. In an object, each member is its name and
// then its value.
class JsonOutput {
 public:
  virtual ~JsonOutput() = default;

  virtual void value(const Json& value) = 0;
  virtual void text(std::string_view text) = 0;
  virtual void name(std::string_view name) = 0;
  virtual void begin(Json::Kind array_or_object) = 0;
  virtual void end() = 0;
};

// Writes text with members in the order they come, `indent` spaces a level or all
// in one line. It stands in `out` once the value is whole.
class TextOutput final : public JsonOutput {
 public:
  explicit TextOutput(std::string& out, std::size_t indent = 0) : out_(out), indent_(indent) {}

  void value(const Json& value) override;
  void text(std::string_view text) override;
  void name(std::string_view name) override;
  void begin(Json::Kind array_or_object) override;
  void end() override;

 private:
  struct Level {
    bool array;
    bool empty = true;
    // What is left of it, where it is part of a value.
    const Json* item = nullptr;
    const JsonMember* member = nullptr;
    std::size_t left = 0;
  };

  // What stands before an item of an array, or before the name of a member.
  void separate();
  void new_line();
  void open(Level level);
  // The next part of the value that is being written, if its level has one left.
  const Json* next_part();

  void add(char c);
  void add(std::string_view few);
  void add_scalar(const Json& value);
  void add_number(auto number, auto... format);
  void add_real(double number);
  void add_quoted(std::string_view valid);
  void make_room(std::size_t size);
  void flush();

  std::string& out_;
  const std::size_t indent_;
  std::vector<Level> levels_;
  // Gathers what goes to `out_` in one piece.
  std::array<char, 4096> buffer_;
  std::size_t used_ = 0;
};

// Builds a value.
class ValueOutput final : public JsonOutput {
 public:
  Json take() { return std::move(result_); }

  void value(const Json& value) override { add(value); }
  void text(std::string_view text) override { add(text); }
  void name(std::string_view name) override { levels_.back().name = name; }
  void begin(Json::Kind array_or_object) override;
  void end() override;

 private:
  struct Level {
    bool array;
    std::string name = {};  // of the member whose value comes next
    JsonArray items = {};
    std::vector<JsonMember> members = {};
  };
  void add(Json value);

  std::vector<Level> levels_;
  Json result_;
};

}  // namespace brask
