#pragma once

namespace layout {

/// For a text or frame of the toolkit's. It would make its text the label of whatever follows it, such as a
/// list or a check box, and screen readers say that one in place of the control's own. Those that need a name
/// have it from NameControls.
template <typename Control>
class CNoLabel : public Control {
public:
	using Control::Control;

	[[nodiscard]] bool GTKWidgetNeedsMnemonic() const override { return false; }
};

} // namespace layout
