#include "data/ED2KLink.h"

#include <wx/regex.h>
#include <wx/tokenzr.h>

#include "data/MemFile.h"
#include "data/ObfuscationOptions.h"
#include "data/PartSize.h"
#include "libs/common/Format.h"
#include "libs/common/Number.h"
#include "libs/common/SeparatorTokenizer.h"
#include "libs/common/StringFunctions.h"

namespace {

/// What the expression's group matched, wherever in the link it did.
wxString FindGroup(const char* expression, const wxString& link, const char* failure)
{
	const wxRegEx regex(expression, wxRE_EXTENDED | wxRE_ICASE);
	if (!regex.Matches(link)) {
		throw wxString(failure);
	}
	return regex.GetMatch(link, 1);
}

/// Escapes what would end the field or the line, and the escape character itself.
wxString EscapeField(const wxString& text)
{
	wxString escaped;
	for (const wxUniChar character : text) {
		const auto code = character.GetValue();
		if (code < 0x20 || code == 0x7F || character == '%' || character == '|') {
			escaped += CFormat("%%%02X") % code;
		} else {
			escaped += character;
		}
	}
	return escaped;
}

CI2PAddress ReadServerAddress(const wxString& link)
{
	const char* const failure = "Not a valid server link.";
	// Destinations have no ports, so some links leave them out.
	const wxString text = FindGroup(R"(ed2k://\|server\|([^\|]+?)(\|[0-9]+\|)?/)", link, failure);
	try {
		return CI2PAddress::FromString(UnescapeURL(text));
	} catch (const CI2PAddress::DataFormatException&) {
		throw wxString(failure);
	}
}

/// The address may hold anything and reaches to the last "|/". An expression for that takes minutes to refuse
/// some long texts.
wxString ReadListAddress(const wxString& link)
{
	const wxString start = "ed2k://|serverlist|";
	const std::size_t found = link.Lower().find(start);
	const std::size_t end = link.rfind("|/");
	if (found == link.npos || end == link.npos || end < found + start.length()) {
		throw wxString("Not a valid server-list link.");
	}
	return UnescapeURL(link.substr(found + start.length(), end - found - start.length()));
}

} // namespace

wxString RestoreBars(wxString link)
{
	if (link.find('|') == link.npos) { // else it is part of the file's name
		link.Replace("%7C", "|");
		link.Replace("%7c", "|");
	}
	return link;
}

std::unique_ptr<CED2KLink> CreateLinkFromUrl(const wxString& url)
{
	const wxString link = RestoreBars(url);
	const wxString kind =
	    FindGroup(R"(ed2k://\|(file|server|serverlist)\|.*/)", link, "Not a valid ed2k-URI").Lower();
	if (kind == "file") {
		return std::make_unique<CED2KFileLink>(link);
	}
	if (kind == "server") {
		return std::make_unique<CED2KServerLink>(link);
	}
	return std::make_unique<CED2KServerListLink>(link);
}

CED2KServerListLink::CED2KServerListLink(const wxString& link)
    : CED2KLink(Kind::ServerList), m_address(ReadListAddress(link))
{
}

wxString CED2KServerListLink::GetLink() const
{
	return "ed2k://|serverlist|" + EscapeField(m_address) + "|/";
}

CED2KServerLink::CED2KServerLink(const wxString& link)
    : CED2KLink(Kind::Server), m_address(ReadServerAddress(link))
{
}

wxString CED2KServerLink::GetLink() const
{
	// Destinations have no ports, but the link has room for one.
	return "ed2k://|server|" + EscapeField(m_address.GetText()) + "|4661|/";
}

CED2KFileLink::CED2KFileLink(const wxString& link) : CED2KLink(Kind::File)
{
	CSeparatorTokenizer pieces(link, '|');
	const bool isFile = pieces.GetNextTrimmed() == "ed2k://" && pieces.GetNextTrimmed() == "file";
	const wxString name = pieces.GetNextTrimmed();
	const wxString size = pieces.GetNextTrimmed();
	if (!isFile || !pieces.HasMore()) {
		throw wxString("Not a valid file link");
	}

	m_name = UnescapeURL(name);
	m_name.Replace("/", "_");

	m_size = ReadNumber<uint64_t>(size.utf8_string()).value_or(0);
	if (m_size == 0 || m_size > MAX_FILE_SIZE) {
		throw wxString(CFormat("Invalid file size %i") % m_size);
	}

	if (!m_hash.Decode(pieces.GetNextTrimmed())) {
		throw wxString("Invalid hash");
	}

	while (pieces.HasMore()) {
		const wxString part = pieces.GetNextTrimmed();
		wxString content;
		if (part.empty()) {
			continue; // at once: there may be millions
		}
		if (part.StartsWith("sources,")) {
			ReadSources(part);
		} else if (part.StartsWith("p=", &content)) {
			ReadPartHashes(content);
		} else if (part.StartsWith("h=", &content)) {
			ReadAICHHash(content);
		}
	}
}

CED2KFileLink::~CED2KFileLink() = default;

void CED2KFileLink::ReadSources(const wxString& part)
{
	constexpr std::size_t MAX_SOURCES = 200; // more than anybody can name who means them
	wxStringTokenizer sources(part, ",", wxTOKEN_RET_EMPTY);
	sources.GetNextToken(); // says what they are
	while (m_sources.size() < MAX_SOURCES && sources.HasMoreTokens()) {
		wxStringTokenizer fields(sources.GetNextToken().Strip(wxString::both), ":", wxTOKEN_RET_EMPTY);
		LinkSourceEntry source;
		source.address = fields.GetNextToken();
		if (source.address.empty()) {
			throw wxString("Empty address");
		}
		source.cryptOptions =
		    static_cast<uint8_t>(ReadNumber<uint64_t>(fields.GetNextToken().utf8_string()).value_or(0));
		if ((source.cryptOptions & ObfuscationOptions::HAS_USER_HASH) != 0) {
			source.sourceHash = fields.GetNextToken().Lower();
			if (source.sourceHash.empty()) {
				throw wxString("Empty sourcehash conflicts with cryptoptions flag 0x80");
			}
		}
		m_sources.push_back(std::move(source));
	}
}

void CED2KFileLink::ReadPartHashes(const wxString& list)
{
	if (list.empty()) {
		return;
	}
	std::vector<CMD4Hash> hashes;
	for (CSeparatorTokenizer pieces(list, ':'); pieces.HasMore();) {
		if (!hashes.emplace_back().Decode(pieces.GetNextTrimmed())) {
			throw wxString("Invalid hash in part-hashes list");
		}
	}
	m_hashset = std::make_unique<CMemFile>();
	m_hashset->WriteHash(m_hash);
	m_hashset->WriteUInt16(static_cast<uint16_t>(hashes.size()));
	for (const CMD4Hash& hash : hashes) {
		m_hashset->WriteHash(hash);
	}
	m_hashset->Seek(0);
}

void CED2KFileLink::ReadAICHHash(const wxString& text)
{
	CAICHHash hash;
	if (!hash.DecodeBase32(text)) {
		throw wxString("Invalid master-hash");
	}
	m_aichHash = hash;
}

wxString CED2KFileLink::GetLink() const
{
	return CFormat("ed2k://|file|%s|%llu|%s|/") % EscapeField(m_name) % m_size % m_hash.Encode();
}
