#include "data/CodeTexts.h"

#include <array>

#include <wx/intl.h>

wxString GetCategoryFilterName(AllCategoryFilter filter)
{
	static constexpr std::array<const char*, 16> NAMES{
	    wxTRANSLATE("all"),
	    wxTRANSLATE("all others"),
	    wxTRANSLATE("Incomplete"),
	    wxTRANSLATE("Completed"),
	    wxTRANSLATE("Waiting"),
	    wxTRANSLATE("Downloading"),
	    wxTRANSLATE("Erroneous"),
	    wxTRANSLATE("Paused"),
	    wxTRANSLATE("Stopped"),
	    wxTRANSLATE("Video"),
	    wxTRANSLATE("Audio"),
	    wxTRANSLATE("Archive"),
	    wxTRANSLATE("CD-Images"),
	    wxTRANSLATE("Pictures"),
	    wxTRANSLATE("Text"),
	    wxTRANSLATE("Active"),
	};
	const auto number = static_cast<uint32_t>(filter);
	return number < NAMES.size() ? wxGetTranslation(NAMES[number]) : wxString("?");
}

wxString GetRatingText(unsigned rating)
{
	static constexpr std::array<const char*, 6> TEXTS{
	    wxTRANSLATE("Not rated"),
	    wxTRANSLATE("Invalid / Corrupt / Fake"),
	    wxTRANSLATE("Poor"),
	    wxTRANSLATE("Fair"),
	    wxTRANSLATE("Good"),
	    wxTRANSLATE("Excellent"),
	};
	return wxGetTranslation(TEXTS[rating < TEXTS.size() ? rating : 0]);
}
