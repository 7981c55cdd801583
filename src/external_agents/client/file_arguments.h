// Under what names agents say which file a call of a tool is about.
#pragma once

#include "base/json/first_member.h"

namespace brask {

// Where several are there, the first says it.
inline constexpr MemberNames kFileArguments = {
    "file_path", "filePath", "FilePath", "target_file",   "targetFile",  "TargetFile",
    "path",      "Path",     "filename", "absolute_path", "AbsolutePath"};

}  // namespace brask
