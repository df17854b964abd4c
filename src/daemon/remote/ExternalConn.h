#pragma once

#include <memory>

#include <wx/socket.h>

#include "daemon/remote/RemoteTimes.h"
#include "libs/common/LoopTimer.h"
#include "libs/common/Path.h"
#include "libs/platform/File.h"

class CECServerSocket;
struct RemoteConnections;
struct RemoteServices;

/// Listens for remote controls and keeps their connections. One for the daemon, on the main thread.
class ExternalConn : public wxEvtHandler {
public:
	/// Listens, unless the settings forbid it.
	/// While another program has the port, or the machine not the address, it tries again and again, and
	/// listens elsewhere for the user's own programs.
	/// @param message a line about the outcome is added
	/// @param addressFile tells the user's own programs where it listens, for as long as it does
	ExternalConn(const RemoteServices& services, const wxIPV4address& address, wxString& message,
	    const RemoteTimes& times = {}, CPath addressFile = {});
	~ExternalConn() override;
	ExternalConn(const ExternalConn&) = delete;
	ExternalConn& operator=(const ExternalConn&) = delete;

	/// Whether it makes sense as an address to listen at. The empty one and 0.0.0.0 mean all that there are.
	[[nodiscard]] static bool CanListenAt(const wxString& address);

	/// Closes every connection. They are deleted when the event loop is idle, or at once without one.
	void KillAllSockets();
	/// Every remote control gets the log from its start again.
	void ResetLogReaders();
	/// The log goes on in a new file.
	void FollowNewLog();

private:
	/// Where it listens.
	enum class Place {
		None,
		Address,     ///< the one that the user wants
		ThisMachine, ///< at the same port, as long as the machine lacks that address
		OtherPort,   ///< another program has ours
	};

	/// False when the port is taken.
	bool Listen(const wxIPV4address& address);
	void ListenElsewhere();
	void CheckPlace();
	[[nodiscard]] wxIPV4address GetLocalAddress() const;
	[[nodiscard]] wxString GetListenText() const;
	void WriteAddressFile();
	void RemoveAddressFile() const;
	void OnServerEvent(wxSocketEvent& event);
	void CloseOneOfTooManyStrangers();
	void TurnAway(CECServerSocket& connection);

	std::shared_ptr<RemoteConnections> m_connections; // lives as long as the last connection
	const wxIPV4address m_address;
	const CPath m_addressFile;
	std::unique_ptr<wxSocketServer> m_server;
	Place m_place = Place::None;
	CLoopTimer m_nextTry{[this] { CheckPlace(); }};
	bool m_isAddressMissing = false; ///< from the file
	CLoopTimer m_nextWrite{[this] { WriteAddressFile(); }};
	platform::File m_spare; // only keeps a file handle for TurnAway
};
