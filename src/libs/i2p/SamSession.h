#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <system_error>

#include <wx/event.h>
#include <wx/socket.h>

#include "libs/i2p/I2PErrors.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamDatagram.h"
#include "libs/i2p/SamReplyParser.h"
#include "libs/i2p/SocketPointer.h"
#include "libs/platform/Descriptor.h"

/// How far a SAM connection has come.
enum SamState : int {
	SAM_STATE_CLOSED = 0,       ///< not connected, closed or failed
	SAM_STATE_CONNECTED = 1,    ///< the bridge can be greeted
	SAM_STATE_HELLO_OK = 2,     ///< it speaks our version
	SAM_STATE_SESSION_OK = 4,   ///< the session exists
	SAM_STATE_NAMING_REPLY = 5, ///< the answer to a look-up is there
	SAM_STATE_DEST_REPLY = 6,   ///< a new key pair is there
	SAM_STATE_STREAM_OK = 8,    ///< the connection belongs to a stream from here on
	SAM_STATE_DATAGRAM = 9,     ///< a datagram waits to be taken
	SAM_STATE_READY = 10,       ///< set by the owner, when it has finished its set-up
};

/// Its kind is the new state of the connection.
class wxSamEvent : public wxEvent {
public:
	wxSamEvent(SamState kind, I2PError result, const wxString& text)
	    : wxEvent(wxID_ANY, wxEVT_SAM), m_kind(kind), m_result(result), m_text(text)
	{
	}
	[[nodiscard]] wxEvent* Clone() const override { return new wxSamEvent(*this); }

	[[nodiscard]] SamState GetKind() const { return m_kind; }
	[[nodiscard]] I2PError GetResult() const { return m_result; }
	[[nodiscard]] const wxString& GetText() const { return m_text; }

private:
	SamState m_kind;
	I2PError m_result;
	wxString m_text;
};

/// One connection to the SAM v3 bridge of the I2P router, and what is said on it. It tells its owner each
/// step by a wxSamEvent, at once; the owner decides about the next one. After an error it does nothing more.
///
/// Main thread. Held by shared_ptr: an owner may let go of it while it handles an event.
class CSam : public wxEvtHandler, public std::enable_shared_from_this<CSam> {
public:
	/// The private key may be empty, until there is one. The options are those of a session.
	explicit CSam(const wxString& privateKey, const wxString& options = {});
	~CSam() override;

	/// Where the bridge listens, from the next Connect on: "sam.host" and "sam.tcp.port". The host is an
	/// address: a name would keep the main thread waiting for name servers.
	static void SetRouterProperties(const std::map<wxString, wxString>& properties);
	/// The way to the bridge's port for datagrams, which is the one before its own.
	[[nodiscard]] static platform::Descriptor OpenDatagramPort(std::error_code& error);

	/// The events go there; null for nowhere.
	void SetOwner(wxEvtHandler* owner) { m_owner = owner; }
	/// Works on the owner's socket instead of one of its own. The owner passes the events of that socket on.
	void SetSocket(wxSocketClient& socket);
	/// Lets go of the owner's socket. What came behind the last reply can be read from it again, but no input
	/// event tells of it.
	void ForgetSocket();
	/// In waiting mode nothing is posted and every read and write blocks.
	void SetBlocking(bool on);

	void Connect();
	void CloseSession();
	/// The router has forgotten the session, and it is lost for its owner too.
	void OnSessionDied();
	void OnSocketEvent(wxSocketEvent& event);
	/// Waiting mode: reads one reply and handles it.
	void ReadReplyNow();

	void SendHello();
	void DestGenerate();
	void SessionCreateStream();
	void SessionCreateDatagram();
	void StreamConnect(const CI2PAddress& peer);
	void StreamAccept();
	void StreamForward(uint16_t port);
	/// False for a name that cannot be asked for.
	bool NamingLookup(const wxString& name);
	/// Nothing when too much still waits: the bridge doesn't keep up.
	void DatagramSend(const CI2PAddress& to, std::span<const uint8_t> payload);

	/// Has the router say something, which shows that it is there. Only for a session that is ready.
	void AskForLife() { NamingLookup("ME"); }
	/// Some routers take only the first of several commands that they read at once. Asks two questions at
	/// once; as soon as the second one is answered, this one is known to read all. Only for a session that is
	/// ready.
	void TryTwoAtOnce();
	[[nodiscard]] bool ReadsAll() const { return m_readsAll; }
	/// When the router has last said something.
	[[nodiscard]] std::chrono::milliseconds GetLastInput() const { return m_lastInput; }
	/// The router says nothing any more.
	void OnSilence();
	/// It does, but nobody else.
	void OnIsolation() { ReportError(I2PError::NobodyAnswers); }
	/// How long the router has taken to greet us.
	[[nodiscard]] std::chrono::milliseconds GetSilenceBeforeHello() const { return m_silenceBeforeHello; }

	[[nodiscard]] SamState GetState() const { return m_state; }
	/// Sends no event.
	void SetReady() { m_state = SAM_STATE_READY; }
	[[nodiscard]] I2PError GetResult() const { return m_result; }
	[[nodiscard]] const wxString& GetMessage() const { return m_message; }

	void SetDestKey(const wxString& privateKey) { m_privateKey = privateKey; }
	[[nodiscard]] const wxString& GetDestKey() const { return m_privateKey; }
	/// Of the session with the key, also for its streams.
	[[nodiscard]] wxString GetSessionId() const;
	void SetPublicDest(const CI2PAddress& destination) { m_publicDest = destination; }
	[[nodiscard]] const CI2PAddress& GetPublicDest() const { return m_publicDest; }

	/// Of the last DEST REPLY.
	[[nodiscard]] const wxString& GetNewPrivateKey() const { return m_newPrivateKey; }
	/// Of the last NAMING REPLY; null when the name has none.
	[[nodiscard]] const CI2PAddress& GetNamedDest() const { return m_namedDest; }
	[[nodiscard]] SamDatagram TakeDatagram() { return std::exchange(m_datagram, {}); }

private:
	[[nodiscard]] bool IsWorking() const { return m_result == I2PError::Ok && m_socket != nullptr; }
	void SetState(SamState state, I2PError result, const wxString& text);
	void CreateSession(sam_command::Style style);
	void ReportError(I2PError code, const wxString& message = {});
	void OnConnection();

	void sam_queue(const std::string& bytes);
	void sam_handle_output();

	void sam_handle_input_reentrant();
	void ReadBlock();
	bool HandleNextReply();
	bool ReadLine();
	void OnReply(const SamReply& reply, std::span<const uint8_t> payload);
	void OnHelloReply(const SamReply& reply);
	void OnSessionStatus(const SamReply& reply);
	void OnStreamStatus(const SamReply& reply);
	void OnNamingReply(const SamReply& reply);
	void OnDestReply(const SamReply& reply);
	void OnDatagramReceived(const SamReply& reply, std::span<const uint8_t> payload);

	wxEvtHandler* m_owner = nullptr;
	SocketPointer<wxSocketClient> m_ownSocket;
	wxSocketClient* m_socket = nullptr;
	bool m_isBlocking = false;
	bool m_hasSession = false; ///< the router was asked for one

	SamState m_state = SAM_STATE_CLOSED;
	I2PError m_result = I2PError::Ok;
	wxString m_message;

	wxString m_privateKey; ///< secret
	wxString m_options;
	CI2PAddress m_publicDest;
	wxString m_newPrivateKey; ///< secret
	CI2PAddress m_namedDest;
	SamDatagram m_datagram;

	bool m_readsAll = false;
	std::chrono::milliseconds m_lastInput{0};
	std::chrono::milliseconds m_helloSent{0};
	std::chrono::milliseconds m_silenceBeforeHello{0};
	std::string m_input; ///< received and not yet handled, from m_inputTaken on
	std::size_t m_inputTaken = 0;
	std::optional<SamReply> m_reply; ///< its payload is still on the way
	uint32_t m_payloadSize = 0;

	std::string m_output; ///< not written yet
	bool m_isOutputPosted = false;
};
