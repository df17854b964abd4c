#pragma once

#include <wx/checkbox.h>

#include "gui/layout/Layout.h"

class wxSizerItem;

namespace layout {

/// A control is enabled while all of its conditions hold.
struct Condition {
	wxWindowID checkBox; ///< wxID_NONE: never holds
	bool isTicked = true;
};

/// While the box that it belongs to isn't ticked, it shows no tick either. It has its value all the same, and
/// shows it again later.
class CDependentCheckBox : public wxCheckBox {
public:
	using wxCheckBox::wxCheckBox;

	[[nodiscard]] bool GetValue() const override { return m_isInForce ? IsTickShown() : m_value; }
	void SetValue(bool value) override;
	[[nodiscard]] bool IsTickShown() const { return wxCheckBox::GetValue(); }
	void SetInForce(bool isInForce);

private:
	bool m_isInForce = true;
	bool m_value = false; ///< while it isn't in force
};

/// Where a piece is made.
struct Place {
	wxWindow* parent;
	std::vector<Condition> conditions; ///< of the arrangements around it
};

enum class Kind {
	LABEL,
	VALUE, ///< a label that takes the room in columns
	CONTROL,
	FIELD, ///< takes the whole width when it is alone in its line
	OWN,   ///< takes the whole height as well when it grows
	PANE,  ///< takes it always
	SPLIT, ///< touches the edge of its window
};

/// What a piece is to become.
struct CPiece::Plan {
	Kind kind;
	std::function<wxSizerItem*(const Place& place)> make;
	bool isWide = false;  ///< takes the room that is left in its line
	bool isTall = false;  ///< and between the lines
	bool isApart = false; ///< keeps a wide distance
	bool isIndented = false;
	std::vector<CLine> lines{}; ///< of which it consists, when there is nothing around them
	std::vector<Condition> conditions{};
	std::vector<std::function<void(wxWindow&)>> changes{};
};

/// Makes the piece, changed as it was asked for.
wxSizerItem* Make(const CPiece& piece, Place place);

} // namespace layout
