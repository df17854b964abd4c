/*
 * Leads a session from the router's greeting to readiness and then watches whether the router
 * still answers. Each step sends a request and puts into m_samStep the state that the answer must
 * bring; TakeStep runs when that state has come. Without a key there is one more round, in which
 * the router makes one.
 */
#include "libs/i2p/I2PSessionSocket.h"

#include <chrono>
#include <thread>

#include "libs/i2p/KeyRest.h"
#include "libs/i2p/SamRegistry.h"
#include "libs/i2p/SamSession.h"
#include "libs/platform/Clock.h"

namespace {

std::chrono::milliseconds g_longestSilence = std::chrono::seconds(30);
constexpr int MAX_ROUTER_QUESTIONS = 3;

/// A private key begins with the destination that it belongs to.
CI2PAddress GetDestinationOf(const wxString& privateKey)
{
	return CI2PAddress::FromDestinationText(privateKey.Left(CI2PAddress::TEXT_SIZE).utf8_string());
}

} // namespace

wxI2PSessionSocket::wxI2PSessionSocket(const wxString& privateKey, wxSocketFlags flags)
    : wxI2PSocketBase(flags), m_privKey(privateKey)
{
	if (!privateKey.empty()) {
		SetLocalDest(GetDestinationOf(privateKey));
	}
}

void wxI2PSessionSocket::SetLongestSilence(std::chrono::milliseconds length)
{
	g_longestSilence = length;
}

/// Asks more than once: a busy router overlooks a question that comes together with another one.
void wxI2PSessionSocket::CheckRouter()
{
	// A closed or failed socket has no m_sam; returning before the timer is set again also ends
	// the watch.
	if (m_state != State::Ready) {
		return;
	}
	m_routerCheck.CallAfter(g_longestSilence / MAX_ROUTER_QUESTIONS);
	const std::shared_ptr<CSam> sam = m_sam; // it may go when it is lost
	if (platform::MonotonicNow() - sam->GetLastInput() < g_longestSilence) {
		// With 30 seconds this runs every 10. Questions go out after about 30, 40 and 50 seconds
		// of silence, and the fourth count, at about 60, gives up. Any input in between starts the
		// count anew.
		m_routerQuestions = 0;
	} else if (++m_routerQuestions > MAX_ROUTER_QUESTIONS) {
		sam->OnSilence();
	} else {
		sam->AskForLife();
	}
}

bool wxI2PSessionSocket::IsConnected() const
{
	// m_samStep is the state we wait for, not the one reached: beyond CONNECTED means that the
	// connection stood. This relies on the order of the SAM_STATE values.
	return m_samStep > SAM_STATE_CONNECTED;
}

bool wxI2PSessionSocket::HasGreeted() const
{
	return m_samStep > SAM_STATE_HELLO_OK;
}

bool wxI2PSessionSocket::IsWaitingForTunnels() const
{
	return m_state == State::Starting && m_samStep == SAM_STATE_SESSION_OK;
}

void wxI2PSessionSocket::SetPrivKey(const wxString& privateKey)
{
	m_privKey = privateKey;
	sam_registry::SetDestKey(*m_sam, privateKey);
	SetLocalDest(GetDestinationOf(privateKey));
}

void wxI2PSessionSocket::OnHelloOk()
{
	if (m_privKey.empty()) {
		m_sam->DestGenerate();
		m_samStep = SAM_STATE_DEST_REPLY;
	} else {
		m_samStep = SAM_STATE_SESSION_OK;
		const std::chrono::milliseconds rest = key_rest::GetRest(m_privKey, m_sam->GetSilenceBeforeHello());
		if (rest == std::chrono::milliseconds(0)) {
			CreateSession();
		} else if ((m_flags & wxSOCKET_BLOCK) != 0) {
			// A blocking socket reads its replies in Start without the event loop, so a timer
			// wouldn't fire there.
			std::this_thread::sleep_for(rest);
			CreateSession();
		} else {
			m_keyRest.CallAfter(rest);
		}
	}
}

void wxI2PSessionSocket::OnKeyRested()
{
	// The socket may have been closed during the rest, and then there is no session object to use.
	if (m_state == State::Starting) {
		CreateSession();
	}
}

bool wxI2PSessionSocket::TakeStep()
{
	switch (m_samStep) {
	case SAM_STATE_HELLO_OK:
		OnHelloOk();
		return true;
	case SAM_STATE_DEST_REPLY:
		SetPrivKey(m_sam->GetNewPrivateKey());
		if (!GetLocal().IsValid()) {
			return false; // nobody could call us there
		}
		// The second call finds a key and goes on to create the session.
		OnHelloOk();
		return true;
	case SAM_STATE_SESSION_OK:
		m_sam->NamingLookup("ME");
		m_samStep = SAM_STATE_NAMING_REPLY;
		return true;
	case SAM_STATE_NAMING_REPLY:
		if (m_sam->GetNamedDest().IsValid()) { // else the one of our key holds
			SetLocalDest(m_sam->GetNamedDest());
		}
		// Must be set before the connection is announced: a CDatagramSender sends its first check
		// to this destination as soon as it is built.
		m_sam->SetPublicDest(GetLocal());
		m_sam->SetReady();
		m_samStep = SAM_STATE_READY;
		m_state = State::Ready;
		m_routerCheck.CallAfter(g_longestSilence / MAX_ROUTER_QUESTIONS);
		return true;
	default:
		return false;
	}
}
