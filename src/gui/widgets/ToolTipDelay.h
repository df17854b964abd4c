#pragma once

#include <chrono>

/// How long the mouse has to rest on a control before its tip shows. At least half a second: that is what the
/// desktop's toolkit waits, whatever wxToolTip::SetDelay tells it.
void SetToolTipDelay(std::chrono::milliseconds delay);
