/*
 * Runs the daemon's half of the login as a small state machine. The first packet must ask for a
 * login with the right protocol version and is answered with the salt; the second must bring the
 * digest and leads to CONN_ESTABLISHED. Refuse() leads to CONN_FAILED, and no branch leads out of
 * that. What the remote control says it can do is kept from the first step, for the getters to
 * hand out later.
 */
#include "daemon/remote/ECLogin.h"

#include <wx/intl.h>

#include "app/Version.h"
#include "daemon/remote/StrangerLog.h"
#include "libs/common/Format.h"
#include "libs/common/Log.h"
#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "prefs/Preferences.h"

namespace {

constexpr std::size_t MAX_SHOWN_NAME = 100;

/// What a stranger says of himself, fit for one line of the log.
wxString ShownText(const CECTag* tag, const wxString& standard)
{
	// The text is cut before OneLine() works on it, so no more than 100 characters of it are
	// handled, however long the tag is.
	return tag == nullptr ? standard : OneLine(tag->GetStringData().Left(MAX_SHOWN_NAME));
}

} // namespace

CECPacket CECLogin::Authenticate(const CECPacket& request)
{
	// Tested before the state, so it applies to any packet; m_state stays as it was.
	if (CPreferences::ECPassword.empty()) {
		AddLogLine(_("External connection refused due to empty password in preferences!"), LOG_CRITICAL);
		return CECPacket(EC_OP_AUTH_FAIL);
	}
	if (m_state == CONN_INIT && request.GetOpCode() == EC_OP_AUTH_REQ) {
		return OnLoginRequest(request);
	}
	if (m_state == CONN_SALT_SENT && request.GetOpCode() == EC_OP_AUTH_PASSWORD) {
		return OnPassword(request);
	}
	// A packet fits only in its own state: a second EC_OP_AUTH_REQ after the salt has gone out
	// ends here and fails the login.
	return Refuse(wxTRANSLATE("Invalid request, please authenticate first."));
}

CECPacket CECLogin::OnLoginRequest(const CECPacket& request)
{
	m_log.Add(CFormat(_("Connecting client: %s %s")) %
	          ShownText(request.GetTagByName(EC_TAG_CLIENT_NAME), _("Unknown")) %
	          ShownText(request.GetTagByName(EC_TAG_CLIENT_VERSION), _("Unknown version")));

	if (request.GetTagByName(EC_TAG_SNAPSHOT_ID) != nullptr) {
		return Refuse(wxTRANSLATE("You cannot connect to a release version from an arbitrary development "
		                          "snapshot! *sigh* possible crash prevented"));
	}
	const CECTag* versionTag = request.GetTagByName(EC_TAG_PROTOCOL_VERSION);
	if (versionTag == nullptr) {
		return Refuse(wxTRANSLATE("Missing protocol version tag."));
	}
	const auto version = static_cast<uint16_t>(versionTag->GetInt());
	if (version != EC_PROTOCOL_VERSION) {
		// With %#.4x a version of 516 is shown as 0x0204.
		CECPacket refusal =
		    Refuse(wxTRANSLATE("Invalid protocol version.") +
		           (CFormat("( %#.4x != %#.4x )") % version % EC_PROTOCOL_VERSION).GetString());
		refusal.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, EC_PROTOCOL_VERSION)); // it tells who is the older one
		return refusal;
	}
	// Only after the version has matched: a refused remote control leaves the flags and wishes at
	// their defaults.
	TakeCapabilities(request);
	m_state = CONN_SALT_SENT;
	CECPacket reply(EC_OP_AUTH_SALT);
	reply.AddTag(CECTag(EC_TAG_PASSWORD_SALT, m_salt));
	return reply;
}

void CECLogin::TakeCapabilities(const CECPacket& request)
{
	const auto has = [&request](uint16_t name) { return request.GetTagByName(name) != nullptr; };
	const auto shown = [&has](uint16_t name) { return has(name) ? "yes" : "no"; };
	m_acceptedFlags = (has(EC_TAG_CAPABILITY_ZLIB) ? EC_FLAG_COMPRESSED : 0U) |
	                  (has(EC_TAG_CAPABILITY_UTF8_NUMBERS) ? EC_FLAG_NUMBERS_UTF8 : 0U);
	m_wantsUpdates = has(EC_TAG_CAPABILITY_PUSH);
	m_wantsNumbers = has(EC_TAG_DAEMON_RUN);
	// Without this tag m_challenge stays empty, and OnPassword() then leaves out the daemon's own
	// digest.
	if (const CECTag* const challenge = request.GetTagByName(EC_TAG_CHALLENGE)) {
		m_challenge = challenge->GetInt();
	}
	LOG_DEBUG(LogCategory::ExternalConnect,
	    CFormat("Client capabilities: ZLIB: %s  UTF8 numbers: %s  Push notification: %s") %
	        shown(EC_TAG_CAPABILITY_ZLIB) % shown(EC_TAG_CAPABILITY_UTF8_NUMBERS) %
	        shown(EC_TAG_CAPABILITY_PUSH));
}

CECPacket CECLogin::OnPassword(const CECPacket& request)
{
	const CECTag* digest = request.GetTagByName(EC_TAG_PASSWORD_HASH);
	wxString reason;
	// Decoded into a temporary just to see whether the preference holds a valid hash. The order of
	// the branches matters, as digest may be dereferenced only after the test for null. A reason
	// that is still empty at the end means success.
	if (!CMD4Hash().Decode(CPreferences::ECPassword)) {
		reason = wxTRANSLATE("Authentication failed: invalid hash specified as EC password.");
	} else if (digest == nullptr) {
		reason = wxTRANSLATE("Authentication failed: missing password.");
	} else if (digest->GetMD4Data() != GetLoginDigest(CPreferences::ECPassword, m_salt)) {
		reason = wxTRANSLATE("Authentication failed: wrong password.");
	}
	if (!reason.empty()) {
		m_log.Add(wxGetTranslation(reason));
		return Refuse(reason);
	}
	m_state = CONN_ESTABLISHED;
	m_log.OnLogin();
	AddLogLine(_("Access granted."));
	CECPacket reply(EC_OP_AUTH_OK);
	reply.AddTag(CECTag(EC_TAG_SERVER_VERSION, PROGRAM_VERSION));
	if (m_challenge) {
		reply.AddTag(CECTag(EC_TAG_PASSWORD_HASH, GetDaemonDigest(CPreferences::ECPassword, *m_challenge)));
	}
	return reply;
}

// The reason arrives untranslated, since wxTRANSLATE only marks a text for the catalogues. It is
// sent like that, and translated just for our own log.
CECPacket CECLogin::Refuse(const wxString& reason)
{
	m_state = CONN_FAILED;
	m_log.Add(CFormat(_("Sent error message \"%s\" to client.")) % wxGetTranslation(reason));
	CECPacket reply(EC_OP_AUTH_FAIL);
	reply.AddTag(CECTag(EC_TAG_STRING, reason));
	return reply;
}
