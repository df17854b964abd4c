#pragma once

namespace platform {

/// As long as it lives, the terminal doesn't show what is typed; what was typed before is forgotten.
/// Without effect when standard input is no terminal. Only one at a time, on the main thread.
class HiddenInput {
public:
	HiddenInput();
	~HiddenInput();
	HiddenInput(const HiddenInput&) = delete;
	HiddenInput& operator=(const HiddenInput&) = delete;

private:
	bool m_isTerminal;
};

} // namespace platform
