/*
 * Reads and writes the records of contacts and keeps the judgement on each: type, expiry and
 * whether he is verified. CheckingType makes the type worse by one with each check, UpdateType
 * makes it good again after an answer, and Doubt and Forgive set it back to the middle. The
 * callers pass in the time, in seconds.
 */
#include "kademlia/routing/Contact.h"

#include <algorithm>
#include <utility>

#include "data/MemFile.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"

namespace Kademlia {

namespace {

constexpr uint32_t HOUR = 3600;
constexpr uint32_t TIME_TO_ANSWER = 120;
constexpr uint32_t MIN_CHECK_INTERVAL = 10;

} // namespace

CContact::BadVersionException::BadVersionException(unsigned version)
    : CInvalidPacket("CContact::BadVersionException : " + (CFormat("version=%u") % version).GetString())
{
}

CContact::ContactWithNullClientID::ContactWithNullClientID(const CI2PAddress& dest)
    : CInvalidPacket(
          "CContact::ContactWithNullClientID : " + (CFormat("dest=%s") % dest.GetHashCodeText()).GetString())
{
}

CContact::CContact(Identity identity, uint32_t now)
    : m_identity(std::move(identity)), m_created(now), m_lastTypeSet(now)
{
}

ContactPtr CContact::Read(std::span<const uint8_t> record, Form form, uint32_t now)
{
	CMemFile in(record);
	Identity identity;
	// The oldest form has no version byte; 0 makes SpeaksKad2 false.
	identity.version = form == Form::Kad1 ? 0 : in.ReadUInt8();
	identity.clientID = in.ReadUInt128();
	identity.udpDest = in.ReadAddress();
	if (form == Form::Kad1) {
		identity.tcpDest = in.ReadAddress();
	}
	if (identity.version > OWN_VERSION) {
		throw BadVersionException(identity.version);
	}
	if (identity.clientID == CUInt128()) {
		throw ContactWithNullClientID(identity.tcpDest);
	}
	const auto contact = std::make_shared<CContact>(std::move(identity), now);
	if (form == Form::NodesFile) {
		// Both numbers are read in separate statements, since the order in which arguments are
		// evaluated isn't fixed. They are read even if SetUDPKey drops the key, because the
		// verified flag stands behind them.
		const uint32_t key = in.ReadUInt32();
		contact->SetUDPKey(CKadUDPKey(key, in.ReadUInt32()));
		contact->SetIPVerified(in.ReadUInt8() != 0);
	}
	LOG_DEBUG(LogCategory::KadRouting, CFormat("CContact::CContact(stream) -> %s") % contact->ToString());
	return contact;
}

void CContact::Write(CFileDataIO& file, Form form) const
{
	if (form != Form::Kad1) {
		file.WriteUInt8(m_identity.version);
	}
	file.WriteUInt128(m_identity.clientID);
	file.WriteAddress(m_identity.udpDest);
	if (form == Form::Kad1) {
		file.WriteAddress(m_identity.tcpDest);
		file.WriteUInt8(m_type);
	} else if (form == Form::NodesFile) {
		// His key for us, and the destination that it belongs to. With his next answer it comes again; in a
		// file that users pass on it would tell whose file that is.
		file.WriteUInt32(0);
		file.WriteUInt32(0);
		file.WriteUInt8(m_isVerified ? 1 : 0);
	}
}

void CContact::SetIdentity(Identity identity)
{
	// Must come before the move, while the old destination can still be compared.
	m_isVerified = m_isVerified && identity.udpDest == m_identity.udpDest;
	m_identity = std::move(identity);
}

void CContact::SetUDPKey(const CKadUDPKey& key)
{
	m_udpKey = m_identity.version >= FIRST_VERSION_WITH_KEYS ? key : CKadUDPKey();
}

void CContact::UpdateType(uint32_t now)
{
	// The numbers are unsigned: if the clock was set back, the difference would become huge.
	const uint32_t hours = now > m_created ? (now - m_created) / HOUR : 0;
	m_type = static_cast<uint8_t>(ANSWERED - std::min(hours, 2U));
	// Known for 30 minutes: type 2, good for an hour. For 90 minutes: type 1, an hour and a half.
	// From two hours on: type 0, two hours.
	m_expires = now + HOUR + std::min(hours, 2U) * HOUR / 2;
	LOG_DEBUG(LogCategory::KadRouting,
	    CFormat("updating type of contact %s : type set to %d") % GetUDPDest().GetHashCodeText() % m_type);
}

void CContact::Doubt(uint32_t now)
{
	// A good type rises to NEW, while SILENT stays as it is.
	m_type = std::max(m_type, NEW);
	m_expires = std::min(m_expires, now);
}

void CContact::Forgive(uint32_t now)
{
	m_type = NEW;
	m_expires = now + HOUR / 2;
}

void CContact::OnHeard(uint32_t now)
{
	// Whoever has a better type than NEW keeps it, and his later expiry too.
	if (m_isVerified && m_type >= NEW) {
		Forgive(now);
	}
}

void CContact::CheckingType(uint32_t now)
{
	// Stopping at SILENT keeps the type from rising past 4.
	if (now - m_lastTypeSet < MIN_CHECK_INTERVAL || m_type == SILENT) {
		return;
	}
	m_lastTypeSet = now;
	// Only who has expired gets a new term, 120 seconds to answer; a later expiry stays.
	if (m_expires < now) {
		m_expires = now + TIME_TO_ANSWER;
	}
	// Each check counts as unanswered until UpdateType says otherwise. From type 2 two checks lead
	// to SILENT, from NEW a single one.
	++m_type;
	LOG_DEBUG(LogCategory::KadRouting,
	    CFormat("checking type of contact %s : type set to %d") % GetUDPDest().GetHashCodeText() % m_type);
}

wxString CContact::ToString() const
{
	return CFormat("(kad: %s) (udp: %s) (tcp: %s) (type: %u) (version %u)") % Shorten(GetClientID()) %
	       GetUDPDest().GetHashCodeText() % GetTCPDest().GetHashCodeText() % m_type % GetVersion();
}

} // namespace Kademlia
