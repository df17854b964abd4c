#pragma once

#include <optional>

#include <wx/window.h>

#include "data/SearchParams.h"
#include "gui/search/SearchFilter.h"

struct ConnectionState;

/// What the user has typed into the page.
class CSearchForm {
public:
	explicit CSearchForm(wxWindow& page) : m_page(page) {}

	/// Nothing for a search in the web.
	[[nodiscard]] std::optional<SearchPlace> GetType() const;
	[[nodiscard]] wxString GetText() const;
	[[nodiscard]] CSearchParams GetParams() const;
	[[nodiscard]] unsigned GetCategory() const;
	[[nodiscard]] CSearchFilter GetFilter() const;

	/// Whether there is something to reset.
	[[nodiscard]] bool IsChanged() const;
	void Reset();

	/// Offers the networks that are switched on, as soon as the settings are known.
	void FixSearchTypes();
	/// The user has chosen it: it comes back with its network.
	void KeepType();
	/// Until the user has chosen a type, it is one whose network is connected.
	void FollowConnection(const ConnectionState& state);
	void UpdateCatChoice(const std::vector<wxString>& categories);

private:
	template <typename Control>
	[[nodiscard]] Control& Get(int id) const
	{
		return *static_cast<Control*>(m_page.FindWindow(id));
	}
	[[nodiscard]] uint64_t GetSize(int numberId, int unitId) const;

	wxWindow& m_page;
	std::vector<std::optional<SearchPlace>> m_types; ///< in the order of the choice
	wxString m_chosenType;                           ///< by the user
};
