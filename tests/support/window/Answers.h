#pragma once

#include <wx/modalhook.h>

/// While it lives, answers all questions instead of the user.
class Answers : public wxModalDialogHook {
public:
	/// @param answer such as wxID_YES
	explicit Answers(int answer) : m_answer(answer) { Register(); }

	/// How many questions there were.
	[[nodiscard]] int GetCount() const { return m_count; }

private:
	int Enter(wxDialog* /*dialog*/) override
	{
		++m_count;
		return m_answer;
	}

	int m_answer;
	int m_count = 0;
};
