#pragma once

#include <functional>
#include <vector>

#include <wx/modalhook.h>
#include <wx/msgdlg.h>

/// While it lives, answers all questions instead of the user.
class Answers : public wxModalDialogHook {
public:
	/// @param answer such as wxID_YES
	/// @param meanwhile happens while each question is open
	explicit Answers(
	    int answer, std::function<void()> meanwhile = [] {})
	    : m_answer(answer), m_meanwhile(std::move(meanwhile))
	{
		Register();
	}

	/// The questions: what a box says, or the title of any other dialog.
	std::vector<wxString> texts;

private:
	int Enter(wxDialog* dialog) override
	{
		const auto* box = dynamic_cast<const wxMessageDialog*>(dialog);
		texts.push_back(box == nullptr ? dialog->GetTitle() : box->GetMessage());
		m_meanwhile();
		return m_answer;
	}

	int m_answer;
	std::function<void()> m_meanwhile;
};

/// While it lives, uses each dialog that opens, and closes it by a button.
class DialogUser : public wxModalDialogHook {
public:
	explicit DialogUser(std::function<void(wxDialog& dialog)> use) : m_use(std::move(use)) { Register(); }

private:
	int Enter(wxDialog* dialog) override
	{
		dialog->CallAfter([this, dialog] { m_use(*dialog); });
		return wxID_NONE; // it opens
	}

	std::function<void(wxDialog& dialog)> m_use;
};
