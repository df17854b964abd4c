/*
 * Defines the columns of two lists, one of sources and one of peers who get files from us. Each
 * small function builds one column: title, width as a number or a sample text, short name, text,
 * order for sorting and, where plain text isn't enough, a way to draw the cell. The two functions
 * at the end put them in sequence. A client holds only the ids of its files, so names and files
 * are looked up in the mirror whenever a cell needs them. The mirror is captured by reference and
 * must outlive the columns.
 */
#include "gui/clients/ClientColumns.h"

#include <wx/dc.h>

#include "data/SizeText.h"
#include "gui/clients/ClientBars.h"
#include "gui/clients/SpeedText.h"
#include "gui/mirror/Mirror.h"
#include "gui/widgets/BarShader.h"
#include "gui/widgets/Pictures.h"
#include "libs/common/Format.h"

namespace {

using Column = CListColumn<Source>;

// Such a row belongs to a peer who is asked for a different file at present. Several columns leave
// out figures there, since these belong to that other file.
bool IsElsewhere(const Source& source)
{
	return source.type == SourceItemType::A4AF;
}

// Makes an order of rows from a field or a method of the client; std::invoke takes both. With
// decltype(auto) a field is passed on as a reference, so the lambda copies no strings.
template <typename Member>
auto ByClient(Member member)
{
	return By(
	    [member](const Source& source) -> decltype(auto) { return std::invoke(member, *source.client); });
}

/// Empty when the file isn't known.
const wxString& GetFileName(const CMirror& mirror, uint32_t file)
{
	// Static, because the function returns a reference and needs an empty name that outlives the
	// call.
	static const wxString NONE;
	const CKnownFile* found = mirror.knownfiles.Find(file);
	return found == nullptr ? NONE : found->name;
}

wxString OrUnknown(const wxString& name)
{
	return name.empty() ? "[" + _("Unknown") + "]" : name;
}

/// Who has no rank comes last.
int CompareRanks(uint16_t a, uint16_t b)
{
	// Ranks have 16 bits, so this lies behind the greatest of them: 0 against 65535 is compared as
	// 65536 against 65535.
	constexpr uint32_t LAST = 0x10000;
	return CompareValues(a == 0 ? LAST : a, b == 0 ? LAST : b);
}

const char* GetStatePicture(const Source& source)
{
	// Comes before the states, which tell about the other file.
	if (IsElsewhere(source)) {
		return "face-sad";
	}
	switch (source.client->downloadState) {
	case DS_DOWNLOADING:
	case DS_REQHASHSET:
		return "face-happy";
	case DS_ONQUEUE:
		return source.client->isRemoteQueueFull ? "face-sad" : "face-waiting";
	case DS_ASKING:
	case DS_CONNECTING:
	case DS_TOOMANYCONNS:
	case DS_ERROR: // he is called again after a while
		return "face-calling";
	case DS_NONEEDEDPARTS:
	case DS_LOWTOLOWDEST:
		return "face-sad";
	// DS_NONE, DS_BANNED and DS_TOOMANYCONNSKAD are among those that end here.
	default:
		return "help:grey";
	}
}

const char* GetSoftwarePicture(uint8_t software)
{
	switch (software) {
	case 0:
		return "software-p";
	case 2:
		return "software-z";
	case 3:
	case 7:
		return "emblem";
	case 4:
	case 40:
	case 68:
		return "software-s";
	case 10:
	case 52:
	case 152:
		return "software-m";
	case 20:
		return "software-l";
	case 50:
	case 51:
		return "software-h";
	default:
		return "software-unknown";
	}
}

/// The picture of his program, and what lies over it.
std::vector<std::string> GetProgramPictures(const CUpDownClient& client, bool isFriend)
{
	// The pictures are drawn over each other in this order, so the ground must come first. A ratio
	// above 1 takes precedence over the mark for a missing extended protocol; the two never appear
	// together.
	std::vector<std::string> pictures{isFriend ? "friend" : GetSoftwarePicture(client.software)};
	if (client.GetScoreRatio() > 1) {
		pictures.push_back("mark-star");
	} else if (!client.hasExtendedProtocol) {
		pictures.push_back("mark-plus");
	}
	if (client.IsIdentified()) {
		pictures.push_back("mark-check");
	} else if (client.IsBadGuy()) {
		pictures.push_back("mark-cross");
	}
	if (client.obfuscation == Obfuscation::Active) {
		pictures.push_back("mark-key");
	}
	return pictures;
}

void DrawName(CListCell& cell, const CUpDownClient& client, const char* state, bool isFriend)
{
	cell.DrawPicture(GetPicture(state));
	// DrawPicture uses up room in the cell. Going back to the same room before each picture stacks
	// them, and the name follows beside the stack.
	const wxRect room = cell.room;
	for (const std::string& picture : GetProgramPictures(client, isFriend)) {
		cell.room = room;
		cell.DrawPicture(GetPicture(picture));
	}
	cell.DrawName(client.userName.empty() ? "?" : client.userName);
}

Column UserName(const CMirror& mirror)
{
	return {_("User Name"), 260, "N", [](const Source& s) { return s.client->userName; },
	    ByClient(&CUpDownClient::userName),
	    [&mirror](CListCell& cell, const Source& s) {
		    // The friend is looked up at each drawing, so the picture follows the friend list
		    // without new columns.
		    DrawName(
		        cell, *s.client, GetStatePicture(s), mirror.friendlist.FindByClient(s.client->id) != nullptr);
	    }};
}

/// Bytes that went over. Who is asked for another file has sent them for that one.
Column Transferred(const wxString& title, const wxString& shortName, uint64_t CUpDownClient::*bytes)
{
	return {title, GetUsualByteCount(), shortName,
	    [bytes](const Source& s) {
		    // Only the text is left out. The order still goes by the client's count, also in a row
		    // for another file.
		    return IsElsewhere(s) || s.client->*bytes == 0 ? wxString() : FormatByteCount(s.client->*bytes);
	    },
	    ByClient(bytes)};
}

Column DownSpeed(const wxString& title)
{
	return {title, GetSpeedText(8888.88), "S",
	    [](const Source& s) {
		    // A speed this small counts as none. The value goes to GetSpeedText as it is, while
		    // upSpeed below has to be converted first.
		    return IsElsewhere(s) || s.client->downSpeed <= 0.001F ? wxString()
		                                                           : GetSpeedText(s.client->downSpeed);
	    },
	    ByClient(&CUpDownClient::downSpeed)};
}

Column UpSpeed()
{
	return {_("Upload Speed"), GetSpeedText(8888.88), "s",
	    [](const Source& s) {
		    // The limit is in the unit of upSpeed before its conversion by Kilobytes, so 1024 here
		    // is far less than 1024 would be for downSpeed.
		    return IsElsewhere(s) || s.client->upSpeed <= 1024 ? wxString()
		                                                       : GetSpeedText(Kilobytes(s.client->upSpeed));
	    },
	    ByClient(&CUpDownClient::upSpeed)};
}

/// Which file he is asked for instead, in a bar's place.
void DrawOtherFile(CListCell& cell, const wxString& name)
{
	const wxString text = CFormat("%s: %s") % _("A4AF") % (name.empty() ? wxString("?") : name);
	DrawBarFrame(cell.dc, cell.room);
	cell.room.Deflate(2, 0);
	// Centres the text: in a room of 160, a text of 100 starts after 30. For a text wider than the
	// room the gap would be negative; it becomes 0, and the text starts at the left.
	cell.Skip(std::max(0, (cell.room.width - cell.dc.GetTextExtent(text).x) / 2));
	cell.DrawName(text);
}

Column SourceParts(const CMirror& mirror)
{
	// There is no text for this column, only a drawing; it is sorted by the number of parts that
	// the source has.
	return {_("Available Parts"), 170, "P", {}, ByClient(&CUpDownClient::availablePartCount),
	    [&mirror](CListCell& cell, const Source& s) {
		    cell.room.Deflate(0, 1);
		    if (!CPreferences::ShowProgressBar) {
			    return;
		    }
		    if (IsElsewhere(s)) {
			    DrawOtherFile(cell, GetFileName(mirror, s.client->requestFile));
		    } else {
			    // FindDownload may find nothing; DrawSourcePartsBar takes the null and draws a bar
			    // in the colour for missing parts.
			    DrawSourcePartsBar(
			        cell.dc, cell.room, *s.client, mirror.knownfiles.FindDownload(s.client->requestFile));
		    }
	    }};
}

Column UploadParts(const CMirror& mirror)
{
	// Has neither a text nor an order. The cell stays empty when the file isn't known, or when the
	// peer's parts aren't.
	return {_("Available Parts"), 170, "A", {}, {}, [&mirror](CListCell& cell, const Source& s) {
		        cell.room.Deflate(0, 1);
		        if (const CKnownFile* file = mirror.knownfiles.Find(s.client->uploadFile)) {
			        DrawUploadPartsBar(cell.dc, cell.room, *s.client, *file);
		        }
	        }};
}

Column Version()
{
	return {_("Version"), wxString("Orvex v8.8.8.8"), "V",
	    [](const Source& s) { return s.client->GetClientVerString(); },
	    [](const Source& a, const Source& b) {
		    // Programs are compared by name first, so that version numbers only decide between
		    // peers with the same program. The text of the mod settles what is still equal.
		    if (const int byName = a.client->GetSoftStr().Cmp(b.client->GetSoftStr()); byName != 0) {
			    return byName;
		    }
		    const int byVersion = CompareValues(a.client->version, b.client->version);
		    return byVersion == 0 ? a.client->modText.Cmp(b.client->modText) : byVersion;
	    }};
}

wxString GetUploadStateText(const Source& source)
{
	const CUpDownClient& client = *source.client;
	if (IsElsewhere(source)) {
		return _("Asked for another file");
	}
	switch (client.uploadState) {
	case US_UPLOADING:
		return _("Uploading");
	case US_ONUPLOADQUEUE:
		// GetString is needed to give both branches of the condition the same type.
		return client.queueRank == 0 ? _("Waiting for upload slot")
		                             : (CFormat(_("On Queue: %u")) % client.queueRank).GetString();
	// US_CONNECTING and US_BANNED end here too, not only US_NONE.
	default:
		return _("None");
	}
}

Column UploadStatus()
{
	return {_("Upload Status"), (CFormat(_("On Queue: %u")) % 8888U).GetString(), "Q", GetUploadStateText,
	    [](const Source& a, const Source& b) {
		    // States go by their numbers, so who is uploading (0) comes before who waits (1).
		    // Within one state rank 3 comes before rank 12, and no rank comes last.
		    const int byState = CompareValues(a.client->uploadState, b.client->uploadState);
		    return byState == 0 ? CompareRanks(a.client->queueRank, b.client->queueRank) : byState;
	    }};
}

/// How many places he has given us since we asked before; below 0 we came nearer.
int GetRankChange(const CUpDownClient& client)
{
	// A rank of 0 means that there is none, and a change needs two of them: from 50 to 42 gives
	// -8, from 0 to 42 gives 0.
	return client.oldRemoteQueueRank == 0 || client.remoteQueueRank == 0
	           ? 0
	           : client.remoteQueueRank - client.oldRemoteQueueRank;
}

wxString GetDownloadStateText(const CMirror& mirror, const Source& source)
{
	const CUpDownClient& client = *source.client;
	// Asked before the test for another file, so a waiting peer shows his queue in such a row as
	// well.
	if (client.downloadState == DS_ONQUEUE) {
		if (client.isRemoteQueueFull) {
			return _("Queue Full");
		}
		return client.remoteQueueRank == 0
		           ? _("On Queue")
		           : (CFormat(_("On Queue: %u (%i)")) % client.remoteQueueRank % GetRankChange(client))
		                 .GetString();
	}
	if (!IsElsewhere(source)) {
		return DownloadStateToStr(client.downloadState, client.isRemoteQueueFull);
	}
	const wxString& name = GetFileName(mirror, client.requestFile);
	return _("Asked for another file") + (name.empty() ? wxString() : " (" + name + ")");
}

int CompareDownloadStates(const Source& a, const Source& b)
{
	if (const int byState = CompareValues(a.client->downloadState, b.client->downloadState); byState != 0) {
		return byState;
	}
	const int byFull = CompareValues(a.client->isRemoteQueueFull, b.client->isRemoteQueueFull);
	// A full queue has no rank worth comparing, so two full ones are equal. Otherwise those that
	// aren't full come first, and the rank decides among them.
	return byFull != 0 || a.client->isRemoteQueueFull
	           ? byFull
	           : CompareRanks(a.client->remoteQueueRank, b.client->remoteQueueRank);
}

Column DownloadStatus(const CMirror& mirror)
{
	const auto getText = [&mirror](const Source& s) { return GetDownloadStateText(mirror, s); };
	return {_("Download Status"), (CFormat(_("On Queue: %u (%i)")) % 8888U % -888).GetString(), "q", getText,
	    CompareDownloadStates, [getText](CListCell& cell, const Source& s) {
		    // Coloured only where the text can show a change of rank: blue when we came nearer,
		    // red when we fell back. Without a change the colour is left unset.
		    const bool isWaiting = s.client->downloadState == DS_ONQUEUE && !s.client->isRemoteQueueFull;
		    const int change = isWaiting ? GetRankChange(*s.client) : 0;
		    cell.DrawText(
		        getText(s), change == 0 ? wxColour() : (change < 0 ? wxColour(*wxBLUE) : wxColour(*wxRED)));
	    }};
}

Column Origin()
{
	return {_("Origin"), _("Source Exchange"), "O",
	    [](const Source& s) { return wxGetTranslation(OriginToText(s.client->origin)); },
	    ByClient(&CUpDownClient::origin)};
}

Column LocalName(const CMirror& mirror, const wxString& shortName, uint32_t CUpDownClient::*file)
{
	// The return type must be written out: without it the lambda would return a copy of the name
	// for each comparison.
	const auto getName = [&mirror, file](const Source& s) -> const wxString& {
		return GetFileName(mirror, s.client->*file);
	};
	// Sorted by the bare name, so files that aren't known stand together as empty ones and not
	// under the letter of their substitute text.
	return {_("Local File Name"), 200, shortName,
	    [getName](const Source& s) { return OrUnknown(getName(s)); }, By(getName)};
}

/// Red when it is another one than ours.
Column RemoteName(const CMirror& mirror)
{
	// The name that he gave belongs to the other file in such a row, so it is shown as unknown.
	const auto getText = [](const Source& s) {
		return OrUnknown(IsElsewhere(s) ? wxString() : s.client->remoteFileName);
	};
	return {_("Remote File Name"), 200, "R", getText, ByClient(&CUpDownClient::remoteFileName),
	    [&mirror, getText](CListCell& cell, const Source& s) {
		    const wxString& ours = GetFileName(mirror, s.client->requestFile);
		    const wxString& his = s.client->remoteFileName;
		    // Both names must be known before they can differ. The comparison is exact, so a
		    // change of case alone makes the name red.
		    const bool isOther = !IsElsewhere(s) && !his.empty() && !ours.empty() && his != ours;
		    cell.DrawName(getText(s), isOther ? *wxRED : wxColour());
	    }};
}

Column SharesFileList()
{
	// The flag says the opposite of the title: peers who share their list have false and are
	// sorted before those who hide it.
	return {_("Shares File List"), _("Yes"), "m",
	    [](const Source& s) { return s.client->hidesSharedFiles ? _("No") : _("Yes"); },
	    ByClient(&CUpDownClient::hidesSharedFiles)};
}

} // namespace

// The local name is that of the file we ask him for; the remote name beside it is what he calls
// it.
std::vector<CListColumn<Source>> GetSourceColumns(const CMirror& mirror)
{
	return {
	    UserName(mirror),
	    Transferred(_("Downloaded"), "D", &CUpDownClient::transferredDown),
	    DownSpeed(_("Speed")),
	    Transferred(_("Uploaded"), "U", &CUpDownClient::transferredUp),
	    SourceParts(mirror),
	    Version(),
	    DownloadStatus(mirror),
	    Origin(),
	    LocalName(mirror, "F", &CUpDownClient::requestFile),
	    RemoteName(mirror),
	    SharesFileList(),
	};
}

// Here the local name is that of the file he gets from us. Short names differ within a list, some
// only by case, such as "S" for download and "s" for upload speed.
std::vector<CListColumn<Source>> GetPeerColumns(const CMirror& mirror)
{
	return {
	    UserName(mirror),
	    Transferred(_("Downloaded"), "D", &CUpDownClient::transferredDown),
	    DownSpeed(_("Download Speed")),
	    Transferred(_("Uploaded"), "U", &CUpDownClient::transferredUp),
	    UpSpeed(),
	    UploadParts(mirror),
	    Version(),
	    UploadStatus(),
	    DownloadStatus(mirror),
	    Origin(),
	    LocalName(mirror, "f", &CUpDownClient::uploadFile),
	    SharesFileList(),
	};
}
