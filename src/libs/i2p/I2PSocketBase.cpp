/*
 * Holds what the I2P sockets share: the session object, the start of the login, the last error and
 * the events for the user. Each wxEVT_SAM leads to SessionStateChanged of the derived class, which
 * calls state_machine; that greets the router itself and leaves later steps to TakeStep. A failure
 * goes through Fail, which keeps the reason, lets the session go and posts a lost event.
 */
#include "libs/i2p/I2PSocketBase.h"

#include <wx/app.h>

#include "libs/common/Format.h"
#include "libs/i2p/I2PSocketEvent.h"
#include "libs/i2p/SamCommands.h"
#include "libs/i2p/SamLogger.h"
#include "libs/i2p/SamRegistry.h"
#include "libs/i2p/SamSession.h"

namespace {

wxString g_sessionOptions;

} // namespace

wxI2PSocketBase::wxI2PSocketBase(wxSocketFlags flags) : m_flags(flags)
{
	Bind(wxEVT_SAM, [this](wxSamEvent&) { SessionStateChanged(); });
}

wxI2PSocketBase::~wxI2PSocketBase()
{
	ReleaseSam();
}

void wxI2PSocketBase::SetSamOptions(
    const std::map<wxString, wxString>& sessionOptions, const std::map<wxString, wxString>& routerOptions)
{
	g_sessionOptions = sam_command::RenderOptions(sessionOptions);
	CSam::SetRouterProperties(routerOptions);
}

const wxString& wxI2PSocketBase::GetSessionOptions()
{
	return g_sessionOptions;
}

bool wxI2PSocketBase::Close()
{
	ReleaseSam();
	m_state = State::Closed;
	return true;
}

bool wxI2PSocketBase::Destroy()
{
	// Closes and silences the socket first, so that it posts nothing more. Deletion waits for the
	// application's idle time because events already queued refer to this object; the socket must
	// therefore come from new.
	Close();
	Notify(false);
	if (wxTheApp != nullptr) {
		wxTheApp->ScheduleForDestruction(this);
	} else {
		delete this;
	}
	return true;
}

void wxI2PSocketBase::SetEventHandler(wxEvtHandler& handler, int id)
{
	// Not owned: the handler must exist for as long as the socket may post to it.
	m_handler = &handler;
	m_eventId = id;
}

bool wxI2PSocketBase::GetLocal(CI2PAddress& destination) const
{
	destination = m_localDest;
	return destination.IsValid();
}

bool wxI2PSocketBase::SetLocalDest(const CI2PAddress& destination)
{
	m_localDest = destination;
	if (!destination.IsValid()) {
		SAM_LOG(socketBase, Debug, "Invalid local destination set");
		m_lastError = wxSOCKET_INVSOCK;
		return false;
	}
	m_lastError = wxSOCKET_NOERROR;
	return true;
}

void wxI2PSocketBase::Start()
{
	// Fail clears m_sam inside the loop below, while the session is still needed for the last
	// SetBlocking.
	const std::shared_ptr<CSam> sam = m_sam;
	const bool waits = (m_flags & wxSOCKET_BLOCK) != 0;
	m_state = State::Starting;
	m_samStep = SAM_STATE_CONNECTED;
	sam->SetBlocking(waits);
	sam->Connect();
	if (!waits) {
		return;
	}
	// The first call handles the outcome of Connect, each further one the reply just read. Ready
	// and Closed both end the loop, so the caller has to check which it was.
	for (SessionStateChanged(); m_state == State::Starting; SessionStateChanged()) {
		sam->ReadReplyNow();
	}
	sam->SetBlocking(false);
}

bool wxI2PSocketBase::state_machine()
{
	// A state other than the awaited one is either an error or an answer out of turn; the caller
	// treats both as failure.
	if (!m_sam || m_sam->GetState() != m_samStep) {
		return false;
	}
	if (m_samStep != SAM_STATE_CONNECTED) {
		return TakeStep();
	}
	m_sam->SendHello();
	m_samStep = SAM_STATE_HELLO_OK;
	return true;
}

void wxI2PSocketBase::Fail()
{
	m_lastError = wxSOCKET_INVSOCK;
	if (m_sam) {
		const bool isUnexpected = m_sam->GetResult() == I2PError::Ok; // a good answer, but at the wrong time
		m_errorCode = isUnexpected ? I2PError::UnknownReply : m_sam->GetResult();
		// Code and text must be copied before ReleaseSam, which empties m_sam.
		m_errorText = isUnexpected ? GetI2PErrorText(m_errorCode) : m_sam->GetMessage();
	}
	ReleaseSam();
	m_state = State::Closed;
	AddwxLostEvent();
}

void wxI2PSocketBase::ReleaseSam()
{
	// The member is emptied before the release, so Close followed by the destructor releases the
	// session only once.
	if (const std::shared_ptr<CSam> sam = std::exchange(m_sam, nullptr)) {
		sam_registry::Release(*sam);
	}
}

bool wxI2PSocketBase::IsWanted(wxSocketNotify kind) const
{
	// Each kind has its own bit: wxSOCKET_LOST is 3, so its bit is 8, the value of
	// wxSOCKET_LOST_FLAG.
	return m_isNotifying && m_handler != nullptr && (m_eventMask & (1 << kind)) != 0;
}

bool wxI2PSocketBase::AddSocketEvent(wxSocketNotify kind)
{
	if (!IsWanted(kind)) {
		return false;
	}
	// QueueEvent takes ownership, hence the release. The handler runs later from its event loop,
	// not inside this call.
	m_handler->QueueEvent(std::make_unique<CI2PSocketEvent>(m_eventId, kind, *this).release());
	return true;
}

void wxI2PSocketBase::AddwxInputEvent()
{
	if (AddSocketEvent(wxSOCKET_INPUT)) {
		SAM_LOG(socketBase, Debug, "Posted input event.");
	}
}

void wxI2PSocketBase::AddwxConnectEvent()
{
	if (AddSocketEvent(wxSOCKET_CONNECTION)) {
		SAM_LOG(socketBase, Debug, CFormat("Post Connection Event here=%s") % m_localDest.GetHashCodeText());
	}
}

void wxI2PSocketBase::AddwxLostEvent()
{
	if (AddSocketEvent(wxSOCKET_LOST)) {
		SAM_LOG(socketBase, Debug, CFormat("Posted connection failed. Message : %s") % m_errorText);
	}
}
