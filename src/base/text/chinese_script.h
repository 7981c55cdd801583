// chinese_script: whether somebody writes in Chinese, and in which of its scripts.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

enum class ChineseScript { simplified, traditional };

// Nothing for a text in another language, even if it names something in Chinese.
std::optional<ChineseScript> chinese_script(std::string_view text);

}  // namespace brask
