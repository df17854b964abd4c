/*
 * Builds a script's path from ORVEX_TOOLS, a slash and its name.
 */
#include "support/Tools.h"

std::string PathOfTool(const std::string& name)
{
	return std::string(ORVEX_TOOLS) + "/" + name;
}
