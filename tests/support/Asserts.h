#pragma once

#include <string>

/// The condition and message of the last failed assertion of the code under test, "" when there was none
/// since the last call. A test that leaves one behind fails, so whoever expects it takes it.
[[nodiscard]] std::string TakeLastAssertion();
