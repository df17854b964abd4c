/*
 * Gathers what is asked of a control in a plan, and carries it out once the control is made. The
 * chained calls only write to the plan: flags, conditions, and functions to run on the control
 * later. Make adds the conditions of the arrangements around the piece, lets the plan make its
 * item, runs those functions in the order of the calls and binds the enabled state last. From then
 * on the control looks up its boxes at its update events.
 */
#include "gui/layout/Piece.h"

#include <algorithm>

#include <wx/button.h>
#include <wx/radiobut.h>
#include <wx/sizer.h>

#include "gui/widgets/DesktopLook.h"
#include "gui/widgets/ScreenReader.h"

namespace layout {

namespace {

/// The nearest control with this id: several pages of a dialog may have one.
bool IsTicked(const wxWindow& control, wxWindowID id)
{
	// The search widens from the control itself to its parents, so the closest match wins. A
	// window with this id that is neither kind of control doesn't end it.
	for (const wxWindow* window = &control; window != nullptr; window = window->GetParent()) {
		const wxWindow* found = window->FindWindow(id);
		if (const auto* checkBox = dynamic_cast<const CDependentCheckBox*>(found)) {
			// The tick that is shown counts, not the stored value: with A unticked, a ticked B
			// that needs A shows none, and what needs B is disabled too.
			return checkBox->IsTickShown();
		}
		if (const auto* option = dynamic_cast<const wxRadioButton*>(found)) {
			return option->GetValue();
		}
	}
	return false;
}

void EnableOnly(wxWindow& control, const std::vector<Condition>& conditions)
{
	if (conditions.empty()) {
		return;
	}
	control.Bind(wxEVT_UPDATE_UI, [&control, conditions](wxUpdateUIEvent& event) {
		// These events rise from children to their parents: a window that holds others must not
		// answer for them.
		if (event.GetEventObject() != &control) {
			event.Skip();
			return;
		}
		bool isEnabled = true;
		bool isInForce = true;
		for (const Condition& condition : conditions) {
			const bool isNever = condition.checkBox == wxID_NONE;
			const bool isMet = !isNever && IsTicked(control, condition.checkBox) == condition.isTicked;
			isEnabled = isEnabled && isMet;
			// Only a missing tick takes a check box out of force: one that OnlyWithout or Off
			// disables still shows its own.
			isInForce = isInForce && (isMet || isNever || !condition.isTicked);
		}
		event.Enable(isEnabled);
		if (auto* checkBox = dynamic_cast<CDependentCheckBox*>(&control)) {
			checkBox->SetInForce(isInForce);
		}
	});
	if (std::ranges::any_of(
	        conditions, [](const Condition& condition) { return condition.checkBox == wxID_NONE; })) {
		control.Disable();
	}
}

} // namespace

void CDependentCheckBox::SetValue(bool value)
{
	m_value = value;
	wxCheckBox::SetValue(value && m_isInForce);
}

void CDependentCheckBox::SetInForce(bool isInForce)
{
	if (isInForce != m_isInForce) {
		// Read before the flag changes, because the flag decides where GetValue looks. A ticked
		// box that goes out of force saves true in m_value and clears its tick; when it comes
		// back, it reads true there and shows it.
		const bool value = GetValue();
		m_isInForce = isInForce;
		SetValue(value);
	}
}

CPiece::CPiece(Plan plan) : m_plan(std::make_shared<Plan>(std::move(plan))) {}

CPiece CPiece::Grow() &&
{
	Plan& plan = Change();
	plan.isTall = plan.isTall || plan.kind == Kind::OWN;
	return std::move(*this).Widen();
}

CPiece CPiece::Widen() &&
{
	Change().isWide = true;
	return std::move(*this);
}

CPiece CPiece::Indented() &&
{
	Change().isIndented = true;
	return std::move(*this);
}

CPiece CPiece::Off() &&
{
	return std::move(*this).OnlyWith(wxID_NONE);
}

CPiece CPiece::OnlyWith(wxWindowID checkBox) &&
{
	Change().conditions.push_back({checkBox, true});
	return std::move(*this);
}

CPiece CPiece::OnlyWithout(wxWindowID checkBox) &&
{
	Change().conditions.push_back({checkBox, false});
	return std::move(*this);
}

CPiece CPiece::Shows(const wxValidator& value) &&
{
	// A clone, as the value may be gone when the control is made; shared, because std::function
	// needs what can be copied.
	const std::shared_ptr<wxValidator> copy(static_cast<wxValidator*>(value.Clone()));
	return std::move(*this).With([copy](wxWindow& control) { control.SetValidator(*copy); });
}

CPiece CPiece::Tip(const wxString& text) &&
{
	return std::move(*this).With([text](wxWindow& control) { control.SetToolTip(text); });
}

CPiece CPiece::Named(const wxString& windowName) &&
{
	return std::move(*this).With([windowName](wxWindow& control) { control.SetName(windowName); });
}

CPiece CPiece::Spoken(const wxString& name) &&
{
	return std::move(*this).With([name](wxWindow& control) { TellScreenReader(control, name); });
}

CPiece CPiece::Least(int width, int height) &&
{
	return std::move(*this).With([width, height](wxWindow& control) {
		AdaptToDesktop(control, [&control, width, height] {
			wxSize size = control.GetBestSize();
			size.IncTo(wxSize(width, height));
			control.SetMinSize(size);
		});
	});
}

CPiece CPiece::Default() &&
{
	return std::move(*this).With([](wxWindow& control) { dynamic_cast<wxButton&>(control).SetDefault(); });
}

CPiece CPiece::First() &&
{
	return std::move(*this).With([](wxWindow& control) {
		wxWindow* dialog = wxGetTopLevelParent(&control);
		// What is bound first is called last, after the search for an empty field.
		dialog->Bind(wxEVT_INIT_DIALOG, [dialog, &control](wxInitDialogEvent& event) {
			event.Skip();
			dialog->CallAfter([&control] { control.SetFocus(); });
		});
	});
}

CPiece CPiece::With(std::function<void(wxWindow&)> change) &&
{
	Change().changes.push_back(std::move(change));
	return std::move(*this);
}

CPiece::Plan& CPiece::Change()
{
	// Copies of a piece share one plan until one of them is changed.
	if (m_plan.use_count() > 1) {
		m_plan = std::make_shared<Plan>(*m_plan);
	}
	return *m_plan;
}

wxSizerItem* Make(const CPiece& piece, Place place)
{
	const CPiece::Plan& plan = piece.GetPlan();
	// The place is a copy, so what is added here reaches the parts of this piece and not its
	// neighbours.
	place.conditions.insert(place.conditions.end(), plan.conditions.begin(), plan.conditions.end());
	wxSizerItem* item = plan.make(place);
	if (wxWindow* control = item->GetWindow()) {
		for (const auto& change : plan.changes) {
			change(*control);
		}
		EnableOnly(*control, place.conditions);
	}
	return item;
}

} // namespace layout
