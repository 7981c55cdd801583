// Types of the standard library that many files use, compiled once: cmake/precompiled.cmake.
#pragma once

template class std::basic_string<char>;
template class std::basic_string_view<char>;
template class std::vector<std::string>;
template class std::vector<std::string_view>;
template class std::vector<std::filesystem::path>;
template class std::vector<std::pair<std::string, std::string>>;
template class std::optional<std::string>;
template class std::optional<std::string_view>;
template class std::map<std::string, std::string>;
template class std::set<std::string>;
