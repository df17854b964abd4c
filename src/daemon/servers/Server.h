#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include <wx/string.h>

#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/ECID.h"
#include "libs/i2p/I2PAddress.h"

class CFileDataIO;
class CTag;
struct ServerDescription;

/// The version of a server's program, which it names as a text or as two numbers in one.
[[nodiscard]] wxString ReadServerVersion(const CTag& tag);

/// One server: what it says of itself, what we have measured, and what the user wants of it. There is one
/// object for each, also while we are connected to it. Main thread only.
class CServer : public CECID, public std::enable_shared_from_this<CServer> {
public:
	enum Preference : uint32_t { PREFERENCE_NORMAL = 0, PREFERENCE_HIGH = 1, PREFERENCE_LOW = 2 };
	/// What it understands on its stream, as the login answer says.
	enum TCPFlag : uint32_t {
		TCP_COMPRESSION = 0x01,
		TCP_UNICODE = 0x10,
		TCP_TYPE_NUMBERS = 0x80,
		TCP_OBFUSCATION = 0x400,
	};
	/// What it understands in datagrams, as status answers say.
	enum UDPFlag : uint32_t {
		UDP_SEARCH_TREES = 0x02,
		UDP_LARGE_FILES = 0x100,
		UDP_OBFUSCATION = 0x200,
		UDP_STREAM_OBFUSCATION = 0x400,
	};

	explicit CServer(const CI2PAddress& destination);
	CServer(const CServer&) = delete;
	CServer& operator=(const CServer&) = delete;

	/// Never changes: the server list finds the server by it.
	[[nodiscard]] const CI2PAddress& GetDest() const { return m_destination; }
	[[nodiscard]] wxString GetAddress() const { return m_destination.GetText(); }

	/// A record of "server.met". Throws when it is damaged.
	[[nodiscard]] static std::unique_ptr<CServer> ReadFrom(CFileDataIO& file);
	void WriteTo(CFileDataIO& file) const;

	// Texts of the server. Each becomes one line of sensible length, since they stand in lists, files and the
	// log.
	[[nodiscard]] const wxString& GetListName() const { return m_listName; }
	void SetListName(const wxString& name) { m_listName = Fit(name); }
	/// Nobody has named it yet.
	[[nodiscard]] bool HasStandInName() const
	{
		return m_listName.empty() || m_listName == m_destination.GetHashCodeText() ||
		       m_listName.EndsWith(GetAddress());
	}
	/// For the log and the status: a server may call itself anything, or by its whole destination.
	[[nodiscard]] wxString GetShortName() const { return Shorten(m_listName); }
	[[nodiscard]] const wxString& GetDescription() const { return m_description; }
	void SetDescription(const wxString& description) { m_description = Fit(description); }
	[[nodiscard]] const wxString& GetVersion() const { return m_version; }
	void SetVersion(const wxString& version) { m_version = Fit(version); }
	/// A name for its destination, to be shown.
	[[nodiscard]] const wxString& GetDynIP() const { return m_dynIP; }
	void SetDynIP(const wxString& name) { m_dynIP = Fit(name); }

	/// Takes those that are there. A server that the user wants to keep also keeps its name: it may be his.
	void SetTexts(const ServerDescription& texts);

	/// The key by which datagrams to and from the server are hidden; 0 for none.
	/// @param ownDest that of the socket in use: a key that was given to another one is worth nothing
	[[nodiscard]] uint32_t GetServerKeyUDP(const CI2PAddress& ownDest) const;
	void SetServerKeyUDP(uint32_t key, const CI2PAddress& ownDest);

	[[nodiscard]] bool AcceptsObfuscatedUDP() const { return (udpFlags & UDP_OBFUSCATION) != 0; }
	[[nodiscard]] bool AcceptsObfuscatedTCP() const;

	// What it says of itself.
	uint32_t users = 0;
	uint32_t lowIdUsers = 0;
	uint32_t maxUsers = 0;
	uint32_t files = 0;
	uint32_t softFiles = 0; ///< more files than this are not indexed
	uint32_t hardFiles = 0; ///< who offers more is turned away
	uint32_t tcpFlags = 0;
	uint32_t udpFlags = 0;
	uint16_t obfuscationPortTCP = 0; ///< 0 when it takes no obfuscated streams
	uint16_t obfuscationPortUDP = 0;

	// What the user wants.
	uint32_t preference = PREFERENCE_NORMAL;
	bool isStatic = false; ///< kept in "staticservers.dat", and never removed as dead

	// What we have measured.
	/// A contact without an answer. Several within half an hour count as one: the server may just be starting
	/// again.
	void AddFailure(std::chrono::milliseconds now);
	uint32_t failedCount = 0; ///< such failures in a row
	uint32_t lostCount = 0;   ///< how often it has dropped us since our start
	bool threwUsOut = false;  ///< soon after it had taken us, the last time
	uint32_t ping = 0;        ///< milliseconds

	/// What we ask it in datagrams. Times are those of the monotonic clock.
	struct Questions {
		std::chrono::milliseconds nextPing{0}; ///< due from then on
		std::chrono::milliseconds pingSent{0};
		uint32_t pingChallenge = 0;        ///< of the ping that waits for its answer; 0 when none does
		bool isPingObfuscated = false;     ///< the ping that waits is
		uint32_t descriptionChallenge = 0; ///< of the question that waits for its answer; 0 when none does
		bool isDescriptionNext = true;     ///< every second answer to a ping is followed by that question
	} questions;

private:
	static const std::map<uint8_t, uint32_t CServer::*> NUMBERS; ///< by the name of their tag
	static constexpr std::size_t MAX_TEXT = 1000;

	[[nodiscard]] static wxString Fit(const wxString& text) { return OneLine(Shorten(text, MAX_TEXT)); }
	void AddTagFromFile(CFileDataIO& file);

	CI2PAddress m_destination;
	wxString m_listName;
	wxString m_description;
	wxString m_version; ///< "Unknown" until the server tells it
	wxString m_dynIP;
	std::optional<std::chrono::milliseconds> m_lastFailure; ///< that was counted
	uint32_t m_serverKeyUDP = 0;
	uint32_t m_serverKeyUDPDest = 0; ///< hash code of the destination that the key was given to
};
