#pragma once

#include <chrono>

/// How long tests wait for something that must happen. Even a very busy machine needs a small part of it, so
/// only a fault uses it up.
constexpr std::chrono::seconds PATIENCE{100};
