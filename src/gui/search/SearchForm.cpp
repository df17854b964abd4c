/*
 * Reads the search page's controls into search parameters, a category and a filter, and puts them
 * back to their usual state. Controls are looked up by id at each call, so nothing typed is
 * cached. What is kept is m_types, which has to match the entries of the type choice one for one,
 * and m_chosenType. FixSearchTypes rebuilds choice and list together, and until it has run GetType
 * has no network to tell. Once KeepType has stored a choice, FollowConnection leaves the selection
 * alone.
 */
#include "gui/search/SearchForm.h"

#include <algorithm>
#include <array>

#include <wx/checkbox.h>
#include <wx/choice.h>
#include <wx/intl.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>

#include "data/SizeText.h"
#include "gui/mirror/ServerConnectRem.h"
#include "gui/search/SearchIds.h"
#include "prefs/Preferences.h"

namespace {

constexpr int MEGABYTES = 2; ///< the usual unit
constexpr std::array FILE_TYPES{"", "Arc", "Audio", "Iso", "Image", "Pro", "Doc", "Video"};

/// What the user has chosen stays, as long as it is offered.
void Choose(wxChoice& choice, const wxString& entry)
{
	if (!choice.SetStringSelection(entry)) {
		choice.SetSelection(0);
	}
}

} // namespace

std::optional<SearchPlace> CSearchForm::GetType() const
{
	const int selection = Get<wxChoice>(IDW_SEARCH_TYPE).GetSelection();
	// Without a selection the index is -1, which must not reach the vector; the answer is then the
	// same as for the web.
	return selection < 0 ? std::nullopt : m_types[static_cast<std::size_t>(selection)];
}

wxString CSearchForm::GetText() const
{
	return Get<wxTextCtrl>(IDW_SEARCH_NAME).GetValue().Trim().Trim(false);
}

uint64_t CSearchForm::GetSize(int numberId, int unitId) const
{
	const auto unit = static_cast<uint8_t>(Get<wxChoice>(unitId).GetSelection());
	// Widened before the multiplication, so that the product is made in 64 bits.
	return static_cast<uint64_t>(Get<wxSpinCtrl>(numberId).GetValue()) * GetSizeUnitMultiplier(unit);
}

CSearchParams CSearchForm::GetParams() const
{
	CSearchParams params{.text = GetText()};
	// While the extended part is switched off its controls may still hold values; these are left
	// out, and only the text counts.
	if (Get<wxCheckBox>(IDW_SEARCH_EXTENDED).GetValue()) {
		// No selection is -1, which becomes entry 0. The choice must list its types in the order
		// of FILE_TYPES, as only the index links them.
		const auto type =
		    static_cast<std::size_t>(std::max(0, Get<wxChoice>(IDW_SEARCH_FILE_TYPE).GetSelection()));
		params.fileType = FILE_TYPES[type];
		params.fileExtension = Get<wxTextCtrl>(IDW_SEARCH_EXTENSION).GetValue();
		params.minSize = GetSize(IDW_SEARCH_MIN_SIZE, IDW_SEARCH_MIN_UNIT);
		params.maxSize = GetSize(IDW_SEARCH_MAX_SIZE, IDW_SEARCH_MAX_UNIT);
		params.minAvailability = static_cast<uint32_t>(Get<wxSpinCtrl>(IDW_SEARCH_AVAILABILITY).GetValue());
	}
	return params;
}

unsigned CSearchForm::GetCategory() const
{
	return Get<wxCheckBox>(IDW_SEARCH_EXTENDED).GetValue()
	           ? static_cast<unsigned>(std::max(0, Get<wxChoice>(IDW_SEARCH_CATEGORY).GetSelection()))
	           : 0;
}

CSearchFilter CSearchForm::GetFilter() const
{
	if (!Get<wxCheckBox>(IDW_SEARCH_FILTERING).GetValue()) {
		return {};
	}
	return {Get<wxTextCtrl>(IDW_SEARCH_FILTER).GetValue(),
	    Get<wxCheckBox>(IDW_SEARCH_FILTER_INVERT).GetValue(),
	    Get<wxCheckBox>(IDW_SEARCH_FILTER_KNOWN).GetValue()};
}

bool CSearchForm::IsChanged() const
{
	const auto isSet = [this](int id, int usual) { return Get<wxChoice>(id).GetSelection() != usual; };
	// Has to ask the same controls that Reset changes: one missing there would leave this true
	// after a reset.
	return !Get<wxTextCtrl>(IDW_SEARCH_NAME).IsEmpty() || !Get<wxTextCtrl>(IDW_SEARCH_EXTENSION).IsEmpty() ||
	       isSet(IDW_SEARCH_MIN_UNIT, MEGABYTES) || isSet(IDW_SEARCH_MAX_UNIT, MEGABYTES) ||
	       isSet(IDW_SEARCH_FILE_TYPE, 0) || isSet(IDW_SEARCH_CATEGORY, 0) ||
	       std::ranges::any_of(std::array{IDW_SEARCH_MIN_SIZE, IDW_SEARCH_MAX_SIZE, IDW_SEARCH_AVAILABILITY},
	           [this](int id) { return Get<wxSpinCtrl>(id).GetValue() > 0; });
}

void CSearchForm::Reset()
{
	Get<wxTextCtrl>(IDW_SEARCH_NAME).Clear();
	Get<wxTextCtrl>(IDW_SEARCH_EXTENSION).Clear();
	for (const int id : {IDW_SEARCH_MIN_SIZE, IDW_SEARCH_MAX_SIZE, IDW_SEARCH_AVAILABILITY}) {
		Get<wxSpinCtrl>(id).SetValue(0);
	}
	Get<wxChoice>(IDW_SEARCH_MIN_UNIT).SetSelection(MEGABYTES);
	Get<wxChoice>(IDW_SEARCH_MAX_UNIT).SetSelection(MEGABYTES);
	Get<wxChoice>(IDW_SEARCH_FILE_TYPE).SetSelection(0);
	Get<wxChoice>(IDW_SEARCH_CATEGORY).SetSelection(0);
}

void CSearchForm::FixSearchTypes()
{
	auto& choice = Get<wxChoice>(IDW_SEARCH_TYPE);
	// Read before the lists are cleared, as GetType needs the old ones.
	const bool hasNetwork = !m_types.empty() && GetType(); // else the web was only a stopgap
	const wxString shown = hasNetwork ? choice.GetStringSelection() : wxString();
	choice.Clear();
	m_types.clear();
	const auto offer = [&](const wxString& label, std::optional<SearchPlace> type) {
		choice.Append(label);
		m_types.push_back(type);
	};
	if (CPreferences::ConnectToED2K) {
		offer(_("Local"), LocalSearch);
		offer(_("Global"), GlobalSearch);
	}
	if (CPreferences::ConnectToKad) {
		offer(_("Kad"), KadSearch);
	}
	offer(_("FileHash"), std::nullopt);
	// The user's own choice wins even if it was not on offer for a while. With only the web shown
	// before and nothing chosen, the text is empty and the first entry is taken, so a network that
	// has just been switched on gets selected.
	Choose(choice, m_chosenType.empty() ? shown : m_chosenType);
}

void CSearchForm::KeepType()
{
	m_chosenType = Get<wxChoice>(IDW_SEARCH_TYPE).GetStringSelection();
}

void CSearchForm::FollowConnection(const ConnectionState& state)
{
	const auto isConnected = [&state](std::optional<SearchPlace> type) {
		return type && (type == KadSearch ? state.isKadConnected : state.isED2KConnected);
	};
	const auto connected = std::ranges::find_if(m_types, isConnected);
	// Moves only away from a type that isn't connected. With Local, Global, Kad and the web on
	// offer and only Kad connected, Local gives way to index 2; if eD2k is connected too, Local
	// stays.
	if (m_chosenType.empty() && connected != m_types.end() && !isConnected(GetType())) {
		Get<wxChoice>(IDW_SEARCH_TYPE).SetSelection(static_cast<int>(connected - m_types.begin()));
	}
}

void CSearchForm::UpdateCatChoice(const std::vector<wxString>& categories)
{
	auto& choice = Get<wxChoice>(IDW_SEARCH_CATEGORY);
	const int place = choice.GetSelection();
	const wxString title = choice.GetStringSelection();
	// As many entries as before, but the shown title is gone: taken as a new name for the same
	// place. "Main, Films" becoming "Main, Movies" keeps place 1, while a removed category changes
	// the count and falls back to the first entry.
	const bool isRenamed =
	    choice.GetCount() == categories.size() && std::ranges::find(categories, title) == categories.end();
	choice.Set(categories);
	if (isRenamed) {
		choice.SetSelection(place);
	} else {
		Choose(choice, title);
	}
}
