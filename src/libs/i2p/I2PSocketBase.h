#pragma once

#include <atomic>
#include <map>
#include <memory>

#include <wx/event.h>
#include <wx/socket.h>

#include "libs/i2p/I2PAddress.h"
#include "libs/i2p/I2PErrors.h"

class CSam;
enum SamState : int;

/// What all I2P sockets share: they look like sockets of the toolkit, and a connection to the I2P router's
/// SAM bridge stands behind each.
///
/// Their events are CI2PSocketEvents with the id and the client data that their user set. Main thread, where
/// nothing else is said. End a socket with Destroy: events that are on their way still find it.
class wxI2PSocketBase : public wxEvtHandler {
public:
	explicit wxI2PSocketBase(wxSocketFlags flags);
	~wxI2PSocketBase() override;

	/// The options of sessions that are created from now on, and where the router is ("sam.host" and
	/// "sam.tcp.port").
	static void SetSamOptions(const std::map<wxString, wxString>& sessionOptions,
	    const std::map<wxString, wxString>& routerOptions);

	/// Nothing opens a closed socket again.
	virtual bool Close();
	/// Closes the socket and deletes it, as soon as the event loop has time.
	virtual bool Destroy();

	void SetEventHandler(wxEvtHandler& handler, int id = wxID_ANY);
	[[nodiscard]] wxEvtHandler* GetEventHandler() const { return m_handler; }
	[[nodiscard]] int GetEventId() const { return m_eventId; }
	/// The kinds of events that are wanted. What happens while they are not is not told later.
	virtual void SetNotify(wxSocketEventFlags kinds) { m_eventMask = kinds; }
	virtual void Notify(bool on) { m_isNotifying = on; }

	/// True while there is a session behind the socket, so never for a stream. Any thread.
	[[nodiscard]] bool IsOk() const { return m_state == State::Ready; }
	[[nodiscard]] bool Error() const { return LastError() != wxSOCKET_NOERROR; }
	[[nodiscard]] wxSocketError LastError() const { return m_lastError; }
	/// What the router said when the socket failed.
	[[nodiscard]] I2PError GetErrorCode() const { return m_errorCode; }
	[[nodiscard]] const wxString& GetErrorText() const { return m_errorText; }

	/// The own destination.
	[[nodiscard]] const CI2PAddress& GetLocal() const { return m_localDest; }
	bool GetLocal(CI2PAddress& destination) const;
	bool SetLocalDest(const CI2PAddress& destination);

protected:
	enum class State { New, Starting, Ready, Connected, Closed };

	/// Connects m_sam to the bridge; SessionStateChanged does the rest, step by step. A socket with
	/// wxSOCKET_BLOCK waits here until it is ready or closed.
	void Start();
	/// m_sam has come to a new state, or failed.
	virtual void SessionStateChanged() = 0;
	/// Goes on when m_sam has come to the state that was expected. False when it has not, or when that was no
	/// help.
	bool state_machine();
	/// What follows when the bridge has been greeted: does what m_samStep allows and names the next one.
	virtual bool TakeStep() = 0;
	/// Remembers what went wrong, closes and tells the user.
	void Fail();
	void ReleaseSam();

	// Posted to the user, when he wants that kind.
	void AddwxInputEvent();
	void AddwxConnectEvent();
	void AddwxLostEvent();
	[[nodiscard]] bool IsWanted(wxSocketNotify kind) const;

	[[nodiscard]] static const wxString& GetSessionOptions();

	std::shared_ptr<CSam> m_sam;
	SamState m_samStep{}; ///< the state of m_sam that is expected next
	std::atomic<State> m_state = State::New;
	std::atomic<wxSocketError> m_lastError = wxSOCKET_INVSOCK;
	wxSocketFlags m_flags;

private:
	bool AddSocketEvent(wxSocketNotify kind);

	CI2PAddress m_localDest;
	wxEvtHandler* m_handler = nullptr;
	int m_eventId = wxID_ANY;
	wxSocketEventFlags m_eventMask = 0;
	bool m_isNotifying = false;
	I2PError m_errorCode = I2PError::Ok;
	wxString m_errorText;
};
