#pragma once

#include <functional>

#include <wx/modalhook.h>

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

	/// How many questions there were.
	[[nodiscard]] int GetCount() const { return m_count; }

private:
	int Enter(wxDialog* /*dialog*/) override
	{
		++m_count;
		m_meanwhile();
		return m_answer;
	}

	int m_answer;
	std::function<void()> m_meanwhile;
	int m_count = 0;
};
