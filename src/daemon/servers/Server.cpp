#include "daemon/servers/Server.h"

#include <wx/intl.h>

#include "daemon/servers/ServerPackets.h"
#include "data/ProtocolNumbers.h"
#include "data/TagList.h"
#include "libs/common/Format.h"

const std::map<uint8_t, uint32_t CServer::*> CServer::NUMBERS = {
    {ST_FAIL, &CServer::failedCount},
    {ST_PREFERENCE, &CServer::preference},
    {ST_USERS, &CServer::users},
    {ST_LOWUSERCOUNT, &CServer::lowIdUsers},
    {ST_FILES, &CServer::files},
    {ST_PING, &CServer::ping},
    {ST_MAXUSERS, &CServer::maxUsers},
    {ST_SOFTFILES, &CServer::softFiles},
    {ST_HARDFILES, &CServer::hardFiles},
    {ST_UDPFLAGS, &CServer::udpFlags},
};

wxString ReadServerVersion(const CTag& tag)
{
	// The upper bits hold the first number and the lower 16 the second: 0x0011000F becomes
	// "17.15".
	return tag.IsInt() ? CFormat("%u.%u") % (tag.GetInt() >> 16) % (tag.GetInt() & 0xFFFF) : tag.GetStr();
}

CServer::CServer(const CI2PAddress& destination) : m_destination(destination), m_version(_("Unknown")) {}

uint32_t CServer::GetServerKeyUDP(const CI2PAddress& ownDest) const
{
	// The key counts only for the destination it was stored with; after a change of our own
	// destination the result is 0, as if there were no key.
	return ownDest.IsValid() && ownDest.hashCode() == m_serverKeyUDPDest ? m_serverKeyUDP : 0;
}

void CServer::SetServerKeyUDP(uint32_t key, const CI2PAddress& ownDest)
{
	m_serverKeyUDP = key;
	m_serverKeyUDPDest = ownDest.hashCode();
}

bool CServer::AcceptsObfuscatedTCP() const
{
	// A port alone isn't enough: one of the two flags must confirm it. Of these only udpFlags is
	// kept in the record, so tcpFlags says nothing about a server just read from a file.
	return obfuscationPortTCP != 0 &&
	       ((udpFlags & UDP_STREAM_OBFUSCATION) != 0 || (tcpFlags & TCP_OBFUSCATION) != 0);
}

void CServer::AddFailure(std::chrono::milliseconds now)
{
	constexpr std::chrono::minutes SAME_FAILURE{30};
	// Time runs from the last counted failure, not from the last one: failures at 0, 20 and 40
	// minutes count as two. A count read from a file has no time with it, so the next failure
	// counts at once.
	if (failedCount == 0 || !m_lastFailure || now - *m_lastFailure >= SAME_FAILURE) {
		++failedCount;
		m_lastFailure = now;
	}
}

void CServer::SetTexts(const ServerDescription& texts)
{
	// A text that is absent falls back to the present value, so it changes nothing.
	if (!isStatic || HasStandInName()) {
		SetListName(texts.name.value_or(m_listName));
	}
	SetDescription(texts.description.value_or(m_description));
	SetDynIP(texts.dynIP.value_or(m_dynIP));
	SetVersion(texts.version.value_or(m_version));
}

std::unique_ptr<CServer> CServer::ReadFrom(CFileDataIO& file)
{
	auto server = std::make_unique<CServer>(file.ReadAddress());
	server->AddTagFromFile(file);
	// Values above PREFERENCE_LOW, thus 3 and more, are not in the enum and become normal.
	if (server->preference > PREFERENCE_LOW) {
		server->preference = PREFERENCE_NORMAL;
	}
	if (server->m_listName.empty()) {
		// The name ends with the address, by which HasStandInName knows it and lets a real name
		// replace it.
		server->m_listName = "Server " + server->GetAddress();
	}
	return server;
}

/// The first text of each kind counts, and the last number.
void CServer::AddTagFromFile(CFileDataIO& file)
{
	const auto setOnce = [](wxString& field, const wxString& value) {
		if (field.empty()) {
			field = Fit(value);
		}
	};
	// The constructor has put "Unknown" here, which would keep setOnce from taking the version in
	// the record. It is put back at the end if none came.
	m_version.clear();
	for (const CTag& tag : TagList(file, true)) {
		switch (tag.GetNameId()) {
		case ST_SERVERNAME:
			setOnce(m_listName, tag.GetStr());
			break;
		case ST_DESCRIPTION:
			setOnce(m_description, tag.GetStr());
			break;
		case ST_DYNIP:
			setOnce(m_dynIP, tag.GetStr());
			break;
		case ST_VERSION:
			setOnce(m_version, ReadServerVersion(tag));
			break;
		case ST_OBFUSCPORTTCP:
			obfuscationPortTCP = static_cast<uint16_t>(tag.GetInt());
			break;
		case ST_OBFUSCPORTUDP:
			obfuscationPortUDP = static_cast<uint16_t>(tag.GetInt());
			break;
		default:
			if (const auto field = NUMBERS.find(tag.GetNameId()); field != NUMBERS.end()) {
				// Only the low 32 bits of a larger number are kept.
				this->*field->second = static_cast<uint32_t>(tag.GetInt());
			}
		}
	}
	setOnce(m_version, _("Unknown"));
}

/// Users pass this list on. So it doesn't hold the key that the server gave us for our destination, nor our
/// clock: the key comes again with the next ping.
void CServer::WriteTo(CFileDataIO& file) const
{
	TagList tags;
	const auto addText = [&](uint8_t name, const wxString& value) {
		// Empty texts are left out, whereas addNumber also writes zeros.
		if (!value.empty()) {
			tags.push_back(CTagString(name, value));
		}
	};
	const auto addNumber = [&](uint8_t name) { tags.push_back(CTagInt64(name, this->*NUMBERS.at(name))); };
	addText(ST_SERVERNAME, m_listName);
	addText(ST_DYNIP, m_dynIP);
	addText(ST_DESCRIPTION, m_description);
	for (const uint8_t name : {ST_FAIL, ST_PREFERENCE, ST_USERS, ST_FILES, ST_PING}) {
		addNumber(name);
	}
	tags.push_back(CTagInt64(ST_LASTPING, 0));
	for (const uint8_t name : {ST_MAXUSERS, ST_SOFTFILES, ST_HARDFILES}) {
		addNumber(name);
	}
	addText(ST_VERSION, m_version);
	addNumber(ST_UDPFLAGS);
	for (const auto& [name, value] : std::initializer_list<std::pair<uint8_t, uint32_t>>{
	         {ST_OBFUSCPORTTCP, obfuscationPortTCP},
	         {ST_OBFUSCPORTUDP, obfuscationPortUDP},
	     }) {
		// A port without a tag is read back as its default, 0.
		if (value != 0) {
			tags.push_back(CTagInt64(name, value));
		}
	}
	file.WriteAddress(m_destination);
	tags.WriteTo(file);
}
