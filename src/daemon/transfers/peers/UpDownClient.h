#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include <wx/string.h>

#include "daemon/statistics/Overhead.h"
#include "daemon/transfers/messages/PeerInfo.h"
#include "daemon/transfers/peers/ClientRef.h"
#include "daemon/transfers/peers/PeerProgram.h"
#include "daemon/transfers/peers/SecureIdentification.h"
#include "data/Packet.h"
#include "libs/ec/cpp/ECID.h"
#include "libs/i2p/I2PAddress.h"

class CClientCredits;
class CClientTCPSocket;
class CFriend;
class CMemFile;
class DownloadSide;
class UploadSide;
struct DatagramKey;
struct NamedSource;
struct ReceivedHello;
struct ReceivedInfo;

/// How we have learned of a peer. OriginToText names it.
enum class SourceOrigin : uint8_t {
	None,
	LocalServer,
	RemoteServer,
	Kad,
	SourceExchange,
	Passive, ///< he has contacted us
	Link,
	SourceSeeds,
	SearchResult,
};

/// One peer, for as long as anybody needs him: his connection comes and goes. What we want from him is in his
/// DownloadSide, what he wants from us in his UploadSide. Main thread only.
class CUpDownClient : public CECID, public std::enable_shared_from_this<CUpDownClient> {
public:
	/// Use MakeClient.
	CUpDownClient(CTransfers& transfers, const CI2PAddress& dest);
	~CUpDownClient();
	CUpDownClient(const CUpDownClient&) = delete;
	CUpDownClient& operator=(const CUpDownClient&) = delete;

	[[nodiscard]] CClientRef GetRef() { return CClientRef(shared_from_this()); }
	[[nodiscard]] CTransfers& GetTransfers() const { return m_transfers; }
	[[nodiscard]] DownloadSide& Download() const { return *m_download; }
	[[nodiscard]] UploadSide& Upload() const { return *m_upload; }

	// --- Who he is
	[[nodiscard]] const PeerInfo& GetInfo() const { return m_info; }
	[[nodiscard]] const wxString& GetUserName() const { return m_info.userName; }
	/// Empty until he has told it.
	[[nodiscard]] const CMD4Hash& GetUserHash() const { return m_info.userHash; }
	/// Where his streams come from; not valid until we have met.
	[[nodiscard]] const CI2PAddress& GetUserDest() const { return m_userDest; }
	/// Where he can be called; not valid for somebody who can't be.
	[[nodiscard]] const CI2PAddress& GetConnectDest() const { return m_connectDest; }
	[[nodiscard]] const CI2PAddress& GetServerDest() const { return m_serverDest; }
	[[nodiscard]] const CI2PAddress& GetUDPDest() const { return m_info.udpDest; }
	/// By which he is filtered and banned: where he comes from, or where he can be called as long as we
	/// haven't met.
	[[nodiscard]] const CI2PAddress& GetDest() const
	{
		return m_userDest.IsValid() ? m_userDest : m_connectDest;
	}
	/// How others can call him, and we ourselves after a restart.
	[[nodiscard]] NamedSource AsSource() const;
	/// Nobody can call him.
	[[nodiscard]] bool HasLowID() const { return !m_connectDest.IsValid(); }
	[[nodiscard]] SourceOrigin GetSourceFrom() const { return m_sourceFrom; }
	[[nodiscard]] const PeerProgram& GetProgram() const { return m_program; }
	// For log lines.
	[[nodiscard]] wxString GetClientInfoText() const;
	[[nodiscard]] wxString GetClientShortInfoText() const;

	// What others say of him. He is found by some of it.
	void SetUserHash(const CMD4Hash& hash);
	void SetConnectDest(const CI2PAddress& dest);
	void SetUDPDest(const CI2PAddress& dest);
	void SetServerDest(const CI2PAddress& dest) { m_serverDest = dest; }
	void SetSourceFrom(SourceOrigin origin) { m_sourceFrom = origin; }
	/// @param options see ObfuscationOptions
	void SetConnectOptions(uint8_t options);

	// --- His connection
	/// Connects to him, or goes on at once when the connection stands. False when he can't be reached and was
	/// deleted.
	/// @param ignoreLimit he is needed more than the limit of connections
	bool TryToConnect(bool ignoreLimit = false);
	/// Both sides have said who they are.
	[[nodiscard]] bool IsConnected() const;
	/// Null without a connection.
	[[nodiscard]] CClientTCPSocket* GetSocket() const { return m_socket; }
	/// Sends a message ahead of all file data, counts and logs it. Without a connection it is lost.
	void SendPacket(CPacket packet, Overhead kind);
	/// The same, but connects first when that is needed. False as in TryToConnect.
	bool SafeSendPacket(CPacket packet, Overhead kind);
	[[nodiscard]] CallForm GetCallForm() const;
	/// How datagrams to him are hidden.
	[[nodiscard]] DatagramKey GetDatagramKey() const;
	/// Ends his connection and what went over it. He is deleted when nobody needs him any more.
	void Disconnected(const wxString& reason);
	/// Takes him out of every list. The object dies after the present event.
	void SafeDelete();
	[[nodiscard]] bool IsDeleted() const { return m_lifeState == LifeState::Deleting; }

	// --- What he deserves
	/// Null as long as he earns nothing: he hasn't proven yet who he is.
	[[nodiscard]] const std::shared_ptr<CClientCredits>& GetCredits() const { return m_credits; }
	/// 1 to 10; 1 without credits.
	[[nodiscard]] float GetScoreRatio() const;
	[[nodiscard]] CSecureIdentification& GetIdentification() { return m_identification; }
	[[nodiscard]] const CSecureIdentification& GetIdentification() const { return m_identification; }
	[[nodiscard]] IdentState GetIdentState() const { return m_identification.GetState(); }
	[[nodiscard]] bool IsIdentified() const { return GetIdentState() == IdentState::Identified; }
	/// He has proven to own a key: he gets its credits, and what he has left at another destination. False
	/// when the credits are in use elsewhere, and the proof may be another one's.
	bool TakeCredits();
	/// Their owner has proven himself elsewhere.
	void LoseCredits();
	[[nodiscard]] bool IsFriend() const { return m_friend != nullptr; }
	/// He gets the next upload slot.
	[[nodiscard]] bool GetFriendSlot() const;

	// --- Chat, and looking through his files
	/// Connects first when that is needed.
	void SendChatMessage(const wxString& message);
	[[nodiscard]] bool IsChatting() const { return m_chatState != ChatState::None; }
	/// Asks for the list of his shared files. It becomes search results.
	void RequestSharedFileList();
	/// He has so many directories, whose lists follow. False when we didn't ask.
	bool ExpectSharedFiles(unsigned directories);
	/// One list has come. False when we didn't ask.
	bool TakeSharedFiles();
	[[nodiscard]] bool OwesSharedFiles() const { return m_sharedFilesRequests != 0; }
	void ForgetSharedFiles();

	// --- What his connection tells
	/// He hasn't answered our call yet. A router that has just met him, or looks for him where he was, may
	/// take a minute for the first stream and carry the next one at once. False when that was tried, or
	/// others have to be called first.
	bool RepeatCall();
	/// We have called him, and the stream stands.
	void SendHello();
	/// He has called us.
	void OnHello(const ReceivedHello& hello);
	void OnHelloAnswer(const ReceivedHello& hello);
	void OnPeldaInfo(const ReceivedInfo& info, bool isAnswer);
	/// False as long as he owes us the answer to our hello.
	[[nodiscard]] bool CheckHandshakeFinished() const;

private:
	friend class CClientList;
	friend class CFriendList;

	enum class LifeState : uint8_t { New, Listed, Deleting };
	enum class ChatState : uint8_t { None, Chatting, Connecting };
	/// How far we are, over the present connection.
	struct Handshake {
		bool isAnswerPending = false; ///< to our hello
		bool hasSaidHello = false;
		bool hasSentInfo = false; ///< all that we need to know before we prove who we are
		bool isOSInfoSent = false;
	};

	/// Changes what the client list finds him by.
	void ChangeKeys(const std::function<void()>& change);
	void UpdateProgram();

	[[nodiscard]] wxString FindObstacle(bool ignoreLimit) const;
	void Connect();
	void OpenStream();
	void ConnectionEstablished();
	[[nodiscard]] bool IsWaitingSource() const;
	[[nodiscard]] bool IsLost() const;
	void CloseSocket();
	/// He has come over another connection: the old one is worth nothing any more.
	void ReplaceSocket(CClientTCPSocket& socket);

	void ApplyHello(const ReceivedHello& hello);
	void CheckUserHash();
	void StartIdentification();
	void SendPeldaInfo(uint8_t opcode);
	void SendOSInfo();

	void AskForSharedFiles();

	CTransfers& m_transfers;
	PeerInfo m_info;
	PeerProgram m_program; ///< as the statistics have counted it
	CI2PAddress m_userDest;
	CI2PAddress m_connectDest;
	CI2PAddress m_serverDest;
	std::unique_ptr<DownloadSide> m_download;
	std::unique_ptr<UploadSide> m_upload;
	CClientTCPSocket* m_socket = nullptr; ///< the listen socket owns all of them
	CSecureIdentification m_identification{*this};
	std::shared_ptr<CClientCredits> m_credits;
	CFriend* m_friend = nullptr;                                ///< the friend list owns them
	std::vector<std::pair<CPacket, Overhead>> m_waitingPackets; ///< for the connection
	wxString m_pendingMessage;                                  ///< of our user, for the connection, too
	unsigned m_sharedFilesRequests = 0;                         ///< lists of files that he still owes us
	SourceOrigin m_sourceFrom = SourceOrigin::None;
	LifeState m_lifeState = LifeState::New;
	ChatState m_chatState = ChatState::None;
	Handshake m_handshake;
	bool m_isCallHidden = false;    ///< our last one
	bool m_isCallRepeated = false;  ///< over a second stream
	bool m_mustAskForFiles = false; ///< as soon as the connection stands
};
