#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include <wx/string.h>

#include "kademlia/routing/UDPKey.h"
#include "kademlia/utils/UInt128.h"
#include "libs/common/Exceptions.h"
#include "libs/i2p/I2PAddress.h"

class CFileDataIO;

namespace Kademlia {

class CContact;
/// Tables, searches and lists share one record of a contact: all see its changes. Null for no contact.
using ContactPtr = std::shared_ptr<CContact>;

/// How far apart two ids are; a smaller number is closer.
[[nodiscard]] inline CUInt128 Distance(CUInt128 a, const CUInt128& b)
{
	return a.XOR(b);
}
/// The first bits of an id or a distance, for log lines.
[[nodiscard]] inline wxString Shorten(const CUInt128& id)
{
	return id.ToBinaryString().Left(12);
}

/// One node of the network, and what we think of him. Times are seconds since 1970.
class CContact {
public:
	static constexpr uint8_t OWN_VERSION = 8; ///< of the protocol; others may have older ones, but no newer
	static constexpr uint8_t FIRST_VERSION_WITH_KEYS = 6;

	/// How a contact stands in packets and files. Each form has its size.
	enum class Form { Kad1, Kad2, NodesFile };
	[[nodiscard]] static constexpr std::size_t GetSize(Form form)
	{
		constexpr std::size_t ID_SIZE = 16;
		return form == Form::Kad1   ? ID_SIZE + 2 * CI2PAddress::RAW_SIZE + 1
		       : form == Form::Kad2 ? 1 + ID_SIZE + CI2PAddress::RAW_SIZE
		                            : 1 + ID_SIZE + CI2PAddress::RAW_SIZE + 9;
	}

	class BadVersionException : public CInvalidPacket {
	public:
		explicit BadVersionException(unsigned version);
	};
	class ContactWithNullClientID : public CInvalidPacket {
	public:
		explicit ContactWithNullClientID(const CI2PAddress& dest);
	};

	/// What a node says of himself.
	struct Identity {
		CUInt128 clientID;
		CI2PAddress udpDest; ///< for datagrams: by this one we know him
		CI2PAddress tcpDest; ///< for streams; mostly unknown
		uint8_t version = OWN_VERSION;
	};

	CContact(Identity identity, uint32_t now);
	/// @param record as long as its form. Throws CInvalidPacket when it makes no sense.
	[[nodiscard]] static ContactPtr Read(std::span<const uint8_t> record, Form form, uint32_t now);
	void Write(CFileDataIO& file, Form form) const;

	[[nodiscard]] const CUInt128& GetClientID() const { return m_identity.clientID; }
	[[nodiscard]] const CI2PAddress& GetUDPDest() const { return m_identity.udpDest; }
	[[nodiscard]] const CI2PAddress& GetTCPDest() const { return m_identity.tcpDest; }
	[[nodiscard]] uint8_t GetVersion() const { return m_identity.version; }
	/// Else he understands only the oldest requests.
	[[nodiscard]] bool SpeaksKad2() const { return GetVersion() >= 2; }
	/// Another datagram destination has yet to be verified.
	void SetIdentity(Identity identity);

	/// Empty when he is too old to have given us one.
	[[nodiscard]] const CKadUDPKey& GetUDPKey() const { return m_udpKey; }
	void SetUDPKey(const CKadUDPKey& key);
	/// He has proved that the datagram destination is his.
	[[nodiscard]] bool IsIPVerified() const { return m_isVerified; }
	void SetIPVerified(bool on) { m_isVerified = on; }
	/// He has told us of himself; others have told us of the rest.
	[[nodiscard]] bool HasReceivedHello() const { return m_hasHello; }
	void SetReceivedHello() { m_hasHello = true; }
	/// Others have told us of him, who may have invented him.
	[[nodiscard]] bool IsOnlyNamed() const { return !m_isVerified && !m_hasHello; }
	/// Whether an old contact is still to be asked once if he has learned the newer protocol.
	[[nodiscard]] bool TakeKad2Check() { return std::exchange(m_checkKad2, false); }

	/// When we first heard of him.
	[[nodiscard]] uint32_t GetCreated() const { return m_created; }
	/// What is to be expected of him: the less, the better. 0 to ANSWERED: he has answered, and is known for
	/// hours, for an hour, for less.
	[[nodiscard]] uint8_t GetType() const { return m_type; }
	static constexpr uint8_t ANSWERED = 2;
	static constexpr uint8_t NEW = 3;
	static constexpr uint8_t SILENT = 4;
	[[nodiscard]] bool IsAnswering() const { return m_type < SILENT; }
	/// When he is to be asked again; 0 before he has ever been looked at.
	[[nodiscard]] uint32_t GetExpireTime() const { return m_expires; }
	void SetExpireTime(uint32_t time) { m_expires = time; }
	/// He has answered.
	void UpdateType(uint32_t now);
	/// He has sent something valid: when he seems not to answer, datagrams were lost.
	void OnHeard(uint32_t now);
	/// He hasn't answered a search: nobody is told of him until he answers us, and he is checked soon.
	void Doubt(uint32_t now);
	/// He is being asked whether he is still there.
	void CheckingType(uint32_t now);
	[[nodiscard]] uint32_t GetLastCheck() const { return m_lastTypeSet; }
	/// That he didn't answer says nothing about him: he is asked again later.
	void Forgive(uint32_t now);

	[[nodiscard]] wxString ToString() const;

private:
	Identity m_identity;
	CKadUDPKey m_udpKey;
	uint32_t m_created;
	uint32_t m_lastTypeSet;
	uint32_t m_expires = 0;
	uint8_t m_type = NEW;
	bool m_isVerified = false;
	bool m_hasHello = false;
	bool m_checkKad2 = true;
};

} // namespace Kademlia
