#pragma once

#include <utility>
#include <vector>

#include <wx/string.h>

struct ConnectionState;
struct StatisticsValues;

/// How the daemon fares in Kad: what is told, and the value.
using InfoRows = std::vector<std::pair<wxString, wxString>>;
[[nodiscard]] InfoRows DescribeKad(const ConnectionState& state, const StatisticsValues& values);
