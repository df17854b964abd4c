#pragma once

#include <cstdlib>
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

/// All that is started from now on shows its windows there.
inline void UseDisplay(Program& screen)
{
	setenv("DISPLAY", WaitForDisplay(screen).c_str(), 1);
	setenv("GDK_BACKEND", "x11", 1);
	setenv("NO_AT_BRIDGE", "1", 1); // else helpers of the desktop keep the screen open
	unsetenv("WAYLAND_DISPLAY");
}
