#pragma once

#include <string>

#include "support/Program.h"

/// The name of the screen that an Xvfb with "-displayfd 1" has made. Its number stands alone in its line,
/// maybe below complaints about numbers that others have.
[[nodiscard]] inline std::string WaitForDisplay(Program& screen)
{
	std::string line;
	do {
		line = screen.WaitFor("");
	} while (line.empty() || line.find_first_not_of("0123456789") != std::string::npos);
	return ":" + line;
}
