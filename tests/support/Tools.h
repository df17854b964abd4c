#pragma once

#include <string>

/// Where a script of this project lies, such as "start.sh".
[[nodiscard]] std::string PathOfTool(const std::string& name);
