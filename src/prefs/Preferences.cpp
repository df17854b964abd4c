/*
 * Works out the limits that hold in practice and filters messages and comments; for transfer
 * limits 0 means unlimited, so the setters turn 65535 into 0.
 */
#include "prefs/Preferences.h"

#include <algorithm>

#include "libs/common/Log.h"
#include "prefs/WordFilter.h"

namespace {

constexpr uint16_t UNLIMITED = 65535; ///< another word for 0

} // namespace

uint16_t CPreferences::GetFairDownload(uint16_t upload, uint16_t download)
{
	if (upload == 0 || upload >= 10) {
		return download;
	}
	// 3 kB/s up allows 9 down, 4 allows 16; from 10 up there is no cap. An unlimited download
	// becomes the cap itself.
	const auto cap = static_cast<uint16_t>(upload * (upload < 4 ? 3 : 4));
	return download == 0 ? cap : std::min(download, cap);
}

uint16_t CPreferences::GetDownloadLimit()
{
	return GetFairDownload(MaxUpload, MaxDownload);
}

uint16_t CPreferences::GetRecommendedMaxConnections(int systemLimit)
{
	if (systemLimit == -1 || systemLimit > 520) {
		return 500;
	}
	// Keeps 10 or 20 back: 256 gives 246, 257 gives 237 and 520 gives 500.
	const int reserve = systemLimit < 20 ? 0 : systemLimit <= 256 ? 10 : 20;
	return static_cast<uint16_t>(systemLimit - reserve);
}

bool CPreferences::IsMessageFiltered(const wxString& message)
{
	static CWordFilter filter;
	return FilterAllMessages ||
	       (FilterWordMessages && (MessageFilter == "*" || filter.Matches(MessageFilter, message)));
}

bool CPreferences::IsCommentFiltered(const wxString& comment)
{
	static CWordFilter filter;
	return FilterComments && filter.Matches(CommentFilter, comment);
}

void CPreferences::SetMaxUpload(uint16_t limit)
{
	MaxUpload = limit == UNLIMITED ? 0 : limit;
}

void CPreferences::SetMaxDownload(uint16_t limit)
{
	MaxDownload = limit == UNLIMITED ? 0 : limit;
}
