/*
 * Puts into words why a login can't work or hasn't worked, one function for each stage.
 * FindLoginFault judges what was typed before any connection is tried, and an empty result means
 * that nothing is wrong. The others describe a failed connection, a peer that talks nonsense and a
 * refusal by the daemon. They share no state, and the texts are translated.
 */
#include "gui/mirror/LoginFaults.h"

#include <wx/intl.h>

#include "libs/common/Format.h"
#include "libs/common/MD5Sum.h"
#include "libs/common/StringFunctions.h"
#include "libs/ec/cpp/ECPacket.h"

wxString FindLoginFault(const wxString& host, uint16_t port, const wxString& password)
{
	if (host.empty()) {
		return _("No host was named.");
	}
	if (port == 0) {
		return _("The port must be a number from 1 to 65535.");
	}
	CMD4Hash digest;
	// The password arrives as a hash in hex digits, so an empty one also shows as the hash of an
	// empty text. Lower makes capital digits match as well.
	if (password.empty() || password.Lower() == MD5Sum(wxString()).GetHash()) {
		return _("You must specify a non-empty password.");
	}
	if (!digest.Decode(password)) {
		return _("Invalid password, not a MD5 hash!");
	}
	return digest.IsEmpty() ? _("You must specify a non-empty password.") : wxString();
}

wxString DescribeUnreachable(const std::error_code& error, const wxString& host, uint16_t port)
{
	// Comparing with std::errc works on each platform, whatever its own error numbers are.
	if (error == std::errc::connection_refused) {
		const bool isHere = host == "localhost" || host.StartsWith("127.");
		const wxString text =
		    isHere ? _("Nobody listens at %s:%d. Is Orvex running there, and is this its port?")
		           : _("Nobody listens at %s:%d. Is Orvex running there, is this its port, and does its "
		               "setting ECAddress let other machines in?");
		return CFormat(text) % host % port;
	}
	if (error == std::errc::timed_out) {
		return CFormat(_("%s doesn't answer.")) % host;
	}
	return CFormat(_("%s can't be reached: %s")) % host % wxString::FromUTF8(error.message());
}

wxString DescribeStranger(bool hasAnswered)
{
	return hasAnswered
	           ? _("What listens there isn't Orvex.")
	           : _("The connection was taken, but closed without an answer. If it goes through a tunnel, "
	               "Orvex isn't running at its other end.");
}

wxString DescribeRefusal(const CECPacket& refusal, uint16_t protocolVersion)
{
	// A version tag in the refusal means that the versions differ: with 4 there and 5 here, the
	// daemon is the older one.
	if (const CECTag* const version = refusal.GetTagByName(EC_TAG_PROTOCOL_VERSION)) {
		return version->GetInt() < protocolVersion
		           ? _("The Orvex there is older than this program. Both must have the same version.")
		           : _("This program is older than the Orvex there. Both must have the same version.");
	}
	// Whoever refuses may be a stranger, and the dialog has to fit the screen.
	constexpr std::size_t MAX_REASON = 300;
	// The reason is looked up among our translations; a text unknown there stays as the daemon
	// wrote it.
	const CECTag* const reason = refusal.GetTagByName(EC_TAG_STRING);
	return reason == nullptr ? _("External Connection: Handshake failed.")
	                         : _("External Connection: Access denied because: ") +
	                               OneLine(Shorten(wxGetTranslation(reason->GetStringData()), MAX_REASON));
}
