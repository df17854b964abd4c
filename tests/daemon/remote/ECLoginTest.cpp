/*
 * Puts packets straight into a CECLogin, with no socket between, and checks its answers, its state
 * and what gets logged. A login takes two steps on one object: EC_OP_AUTH_REQ brings back a salt,
 * then EC_OP_AUTH_PASSWORD must carry a digest of the stored password hash and that salt. The
 * object remembers how far it has come, so the order of calls matters.
 */
#include <gtest/gtest.h>

#include "RemoteClient.h"
#include "daemon/remote/StrangerLog.h"
#include "libs/common/MD5Sum.h"
#include "prefs/Settings.h"
#include "support/CapturedLog.h"

namespace {

constexpr uint64_t SALT = 0x0123456789ABCDEF;

class Login : public testing::Test {
protected:
	// Runs after the members are built, so it comes on top of what Settings has set up.
	Login() { CPreferences::ECPassword = wxString(32, 'a'); }

	static CECPacket Request(unsigned version = 0x0204)
	{
		CECPacket request(EC_OP_AUTH_REQ);
		request.AddTag(CECTag(EC_TAG_PROTOCOL_VERSION, version));
		return request;
	}

	CECPacket AnswerTo(CECPacket request, CECTag added)
	{
		request.AddTag(std::move(added));
		return login.Authenticate(request);
	}

	Settings settings;
	CapturedLog log;
	CStrangerLog strangerLog;
	CECLogin login{SALT, strangerLog};
};

} // namespace

TEST_F(Login, TheDigestProvesThePassword)
{
	const wxString password = MD5Sum(wxString("orvex")).GetHash();
	EXPECT_EQ(GetLoginDigest(password.Upper(), SALT).Encode().Lower(), "5b2b9d3d25a83722ed1e79463362d4d9");
	EXPECT_NE(GetLoginDigest(password, 15), GetLoginDigest(password, SALT));

	CPreferences::ECPassword = password;
	// Only the low 16 bits count as the version: 0x10204 still passes as 0x0204.
	CECPacket request = Request(0x10204);
	// The challenge comes with the first request but is answered in the second reply, where the
	// daemon proves with it that it knows the password too.
	request.AddTag(CECTag(EC_TAG_CHALLENGE, 7U));
	EXPECT_EQ(login.Authenticate(request).GetTagByNameSafe(EC_TAG_PASSWORD_SALT).GetInt(), SALT);
	const CECPacket reply = AnswerTo(
	    CECPacket(EC_OP_AUTH_PASSWORD), CECTag(EC_TAG_PASSWORD_HASH, GetLoginDigest(password, SALT)));
	EXPECT_EQ(reply.GetOpCode(), EC_OP_AUTH_OK);
	EXPECT_EQ(login.GetState(), CECLogin::CONN_ESTABLISHED);
	EXPECT_EQ(reply.GetTagByNameSafe(EC_TAG_PASSWORD_HASH).GetMD4Data(), GetDaemonDigest(password, 7));
}

TEST_F(Login, ARefusedRequestHearsItsReason)
{
	// It lacks the version tag as well, so the expected reason shows that the snapshot check comes
	// first.
	CECPacket snapshot(EC_OP_AUTH_REQ);
	snapshot.AddTag(CECEmptyTag(EC_TAG_SNAPSHOT_ID));
	for (const auto& [request, reason] : std::vector<std::pair<CECPacket, std::string>>{
	         {snapshot,
	             "You cannot connect to a release version from an arbitrary development snapshot! *sigh* "
	             "possible crash prevented"},
	         {CECPacket(EC_OP_AUTH_REQ), "Missing protocol version tag."},
	         {Request(0x0203), "Invalid protocol version.( 0x0203 != 0x0204 )"},
	         {CECPacket(EC_OP_AUTH_PASSWORD), "Invalid request, please authenticate first."},
	         {CECPacket(EC_OP_SHUTDOWN), "Invalid request, please authenticate first."},
	     }) {
		// A refusal is final for its object, as the last check of the loop shows with a valid
		// request, so each case needs a new one.
		CECLogin stranger(SALT, strangerLog);
		EXPECT_EQ(TextOf(stranger.Authenticate(request)), reason);
		EXPECT_EQ(stranger.GetState(), CECLogin::CONN_FAILED);
		EXPECT_EQ(stranger.Authenticate(Request()).GetOpCode(), EC_OP_AUTH_FAIL);
	}
}

TEST_F(Login, ARefusedPasswordHearsItsReason)
{
	const CECPacket none(EC_OP_AUTH_PASSWORD);
	CECPacket wrong(EC_OP_AUTH_PASSWORD);
	wrong.AddTag(CECTag(EC_TAG_PASSWORD_HASH, CMD4Hash()));
	const wxString digest(32, 'a');
	for (const auto& [stored, request, reason] : std::vector<std::tuple<wxString, CECPacket, std::string>>{
	         {digest, none, "Authentication failed: missing password."},
	         {digest, wrong, "Authentication failed: wrong password."},
	         {digest + "a", wrong, "Authentication failed: invalid hash specified as EC password."},
	         {wxString(32, 'g'), wrong, "Authentication failed: invalid hash specified as EC password."},
	         {"", wrong, ""},
	     }) {
		CECLogin stranger(SALT, strangerLog);
		// The first step needs a valid hash to get a salt. The stored one is swapped in
		// afterwards, because the password is read again when the digest is checked.
		CPreferences::ECPassword = digest;
		EXPECT_EQ(stranger.Authenticate(Request()).GetOpCode(), EC_OP_AUTH_SALT);
		CPreferences::ECPassword = stored;
		const CECPacket reply = stranger.Authenticate(request);
		EXPECT_EQ(reply.GetOpCode(), EC_OP_AUTH_FAIL);
		EXPECT_EQ(TextOf(reply), reason);
		EXPECT_FALSE(log.Contains(stored.empty() ? "no such line" : stored.utf8_string()));
	}
}

TEST_F(Login, AStrangersNameCannotForgeLogLines)
{
	EXPECT_EQ(AnswerTo(Request(), CECTag(EC_TAG_CLIENT_NAME, "x\nAccess granted.\r" + std::string(200, 'y')))
	              .GetOpCode(),
	    EC_OP_AUTH_SALT);
	// Line breaks turn into spaces, and the name is cut to 100 characters: "x", a break, the 15 of
	// "Access granted." and another break make 18, which leaves room for 82 of the 200 y.
	EXPECT_EQ(log.Lines(), std::vector<std::string>{"Connecting client: x Access granted. " +
	                                                std::string(100 - 18, 'y') + " Unknown version"});
}

TEST_F(Login, CapabilitiesAreTakenFromTheRequest)
{
	EXPECT_EQ(AnswerTo(Request(), CECEmptyTag(EC_TAG_CAPABILITY_UTF8_NUMBERS)).GetOpCode(), EC_OP_AUTH_SALT);
	// The flags are known after the first step, before any password.
	EXPECT_EQ(login.GetAcceptedFlags(), EC_FLAG_NUMBERS_UTF8);
}
