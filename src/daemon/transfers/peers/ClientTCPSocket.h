#pragma once

#include <chrono>
#include <optional>
#include <utility>

#include <wx/string.h>

#include "daemon/net/Accounts.h"
#include "daemon/net/ZQSocket.h"
#include "daemon/transfers/messages/Hello.h"
#include "daemon/transfers/peers/ClientRef.h"

class CMemFile;
class CTransfers;

/// The connection to one peer. Hands each of his messages to the function that MessageTable names.
class CClientTCPSocket : public CZQSocket {
public:
	/// The listen socket makes them, and owns them.
	explicit CClientTCPSocket(CTransfers& transfers);

	/// Not linked until an incoming peer has said who he is.
	[[nodiscard]] const CClientRef& GetClient() const { return m_client; }
	void SetClient(CClientRef client) { m_client = std::move(client); }

	/// He has called us so long ago that he would have answered a call of ours.
	[[nodiscard]] bool HasWaited() const;

	/// Chosen is a friend, somebody with whom the user chats, a source of ours, or somebody with an upload
	/// slot: there are only so many of them.
	[[nodiscard]] CAccounts::Kind GetKind() const;
	/// Something passes, we wait for an answer, or the user wants him to be here. Whoever only waits in a
	/// queue, his or ours, needs no connection.
	[[nodiscard]] bool IsInUse() const;
	/// He has a place in our queue, and all answers.
	[[nodiscard]] bool IsServed() const;
	/// A source that sends next to nothing now. Hundreds of them could hold all connections.
	[[nodiscard]] bool IsDripping() const;
	/// How long it has been here.
	[[nodiscard]] std::chrono::milliseconds GetAge() const;

	/// Opens the stream to a peer. False while we have no place in the network.
	[[nodiscard]] bool Call(const CI2PAddress& peer);
	/// Ends the connection, and tells the client why.
	void Disconnect(const wxString& reason);
	/// Ends the connection when nothing has happened on it for too long, or when the peer still hasn't said
	/// who he is, doesn't answer our hello, or doesn't fetch our answers. Answers him when our own call to
	/// him is of no use.
	void CheckTimeOut();

protected:
	void OnConnect() override;
	void OnFileDataSent() override;
	[[nodiscard]] uint32_t GetMaxPayload() const override;
	[[nodiscard]] std::chrono::milliseconds GetPauseBefore(const CPacket& packet) override;
	void PacketReceived(const CPacket& packet) override;
	void OnClosed(StreamError reason) override;

private:
	/// File data that we have asked for.
	[[nodiscard]] bool IsWanted(const CPacket& packet) const;
	void ProcessPacket(const CPacket& packet);
	void OnHello(CMemFile& in);
	void Meet(const ReceivedHello& hello);
	/// For log lines.
	[[nodiscard]] wxString GetPeerText() const;

	CTransfers& m_transfers;
	const std::chrono::milliseconds m_begin;
	std::chrono::milliseconds m_lastFetched = m_begin; ///< when no answer waited for him
	CClientRef m_client;
	std::optional<ReceivedHello> m_waitingHello; ///< of somebody whom we were calling ourselves
};
