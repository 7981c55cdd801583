// JsonInput: what a record is read from, a JSON text or a value.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// Goes through one JSON value from front to back. Names and texts that it gives
// are valid until the next call.
class JsonInput {
 public:
  // The beginning of a value: all of it, or the way into an array or object.
  struct Head {
    Json::Kind kind = Json::Kind::null;
    Json scalar = {};            // of null, booleans and numbers
    std::string_view text = {};  // of texts
  };

  virtual ~JsonInput() = default;

  virtual Head next() = 0;
  // Passes the next value if it is null.
  virtual bool take_null() = 0;

  // In an array: whether there is another item, which next() then gives. After
  // the last one it leaves the array.
  virtual bool next_item() = 0;
  // The same in an object, with the name of the member.
  virtual std::optional<std::string_view> next_member() = 0;

  // In an object just entered, the member of that name, wherever it stands. The next
  // to come is still the first.
  virtual std::optional<Json> ahead(std::string_view name) = 0;

  // The next value as it is, or past it.
  virtual Json value() = 0;
  virtual void skip() = 0;

  [[noreturn]] void fail(const std::string& fault) const { throw error(fault); }
  // With the position when there is a text.
  virtual JsonError error(const std::string& fault) const = 0;
  // For an array with more items than the record has members.
  virtual JsonError too_long() const = 0;
};

// Reads a text. Objects may repeat a name here, and it gives them all.
class TextInput final : public JsonInput {
 public:
  explicit TextInput(std::string_view text)
      : begin_(text.data()), at_(text.data()), end_(text.data() + text.size()) {}

  Head next() override;
  bool take_null() override;
  bool next_item() override;
  std::optional<std::string_view> next_member() override;
  std::optional<Json> ahead(std::string_view name) override;
  Json value() override;
  void skip() override;
  JsonError error(const std::string& fault) const override;
  JsonError too_long() const override;

  // Fails unless nothing but white space is left.
  void end();

 private:
  char peek();
  void expect_word(std::string_view word);
  void enter();
  bool goes_on(char close, const char* fault);
  std::string_view text();
  std::string_view unescaped(std::string_view plain);
  std::size_t escape(char* to);
  char32_t joined(char32_t half);
  char32_t four_digits();
  Json number();
  Json array();
  Json object();

  const char* const begin_;
  const char* at_;
  const char* const end_;
  int level_ = 0;
  bool first_ = false;  // nothing was read yet of the array or object we are in
  std::string unescaped_;
  // Items and members of the values in the making, the innermost last.
  std::vector<Json> items_;
  std::vector<JsonMember> members_;
};

// Reads a value. Members come in byte order of their names, each once.
class ValueInput final : public JsonInput {
 public:
  explicit ValueInput(const Json& value) : next_(&value) {}

  Head next() override;
  bool take_null() override;
  bool next_item() override;
  std::optional<std::string_view> next_member() override;
  std::optional<Json> ahead(std::string_view name) override;
  Json value() override { return *next_; }
  void skip() override {}
  JsonError error(const std::string& fault) const override;
  JsonError too_long() const override;

 private:
  struct Level {
    const Json* container;
    std::size_t passed;
  };
  const Json* next_;
  std::vector<Level> levels_;
};

}  // namespace brask
