// JsonOutput: what a record is written to, a JSON text or a value.
#pragma once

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

  virtual void value(Json value) = 0;
  virtual void text(std::string_view text) = 0;
  virtual void name(std::string_view name) = 0;
  virtual void begin(Json::Kind array_or_object) = 0;
  virtual void end() = 0;
};

// Writes text with members in the order they come, `indent` spaces a level or all
// in one line.
class TextOutput final : public JsonOutput {
 public:
  explicit TextOutput(std::string& out, std::size_t indent = 0) : out_(out), indent_(indent) {}

  void write(const Json& value);

  void value(Json value) override { write(value); }
  void text(std::string_view text) override;
  void name(std::string_view name) override;
  void begin(Json::Kind array_or_object) override;
  void end() override;

 private:
  struct Level {
    bool array;
    bool empty = true;
  };
  void next_item();
  void new_line();

  std::string& out_;
  const std::size_t indent_;
  std::vector<Level> levels_;
};

// Builds a value.
class ValueOutput final : public JsonOutput {
 public:
  Json take() { return std::move(result_); }

  void value(Json value) override;
  void text(std::string_view text) override { value(Json(text)); }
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
  std::vector<Level> levels_;
  Json result_;
};

}  // namespace brask
