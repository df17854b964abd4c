#include "gui/mirror/RemoteConnect.h"

#include <gtest/gtest.h>

#include "libs/common/MD5Sum.h"
#include "libs/ec/cpp/LoginDigest.h"
#include "support/EventLoop.h"

namespace {

const wxString PASSWORD = MD5Sum(wxString("secret")).GetHash();
constexpr uint64_t SALT = 0xAB;

/// A daemon that answers what the test says.
class Daemon : public CECVarkSocket {
public:
	using Script = std::function<std::optional<CECPacket>(const CECPacket& request)>;

	Daemon(wxSocketServer& listener, Script script) : CECVarkSocket(true), m_script(std::move(script))
	{
		listener.AcceptWith(*this, true);
	}

private:
	std::optional<CECPacket> OnPacketReceived(const CECPacket& packet, uint32_t /*frameLength*/) override
	{
		return m_script(packet);
	}
	void OnOutputDone() override {}

	Script m_script;
};

struct Destroyer {
	void operator()(CECVarkSocket* socket) const { socket->InternalDestroy(); }
};

CECPacket Refusal(const char* reason)
{
	CECPacket refusal(EC_OP_AUTH_FAIL);
	refusal.AddTag(CECTag(EC_TAG_STRING, reason));
	return refusal;
}

/// Lets in who knows the password, and then repeats each request.
std::optional<CECPacket> Sound(const CECPacket& request)
{
	if (request.GetOpCode() == EC_OP_AUTH_REQ) {
		CECPacket salt(EC_OP_AUTH_SALT);
		salt.AddTag(CECTag(EC_TAG_PASSWORD_SALT, SALT));
		return salt;
	}
	if (request.GetOpCode() == EC_OP_AUTH_PASSWORD) {
		const CMD4Hash digest = request.GetTagByNameSafe(EC_TAG_PASSWORD_HASH).GetMD4Data();
		return digest == GetLoginDigest(PASSWORD, SALT) ? CECPacket(EC_OP_AUTH_OK) : Refusal("wrong");
	}
	return request;
}

class RemoteConnect : public testing::Test {
protected:
	RemoteConnect()
	{
		wxIPV4address address;
		address.Hostname("127.0.0.1");
		address.Service(0);
		listener = std::make_unique<wxSocketServer>(address, wxSOCKET_REUSEADDR);
		listener->GetLocal(address);
		port = address.Service();
	}

	/// What the user hears of it.
	wxString LogIn(const wxString& password, const Daemon::Script& script)
	{
		if (!connection->ConnectToCore("localhost", port, password)) {
			return connection->GetLoginMessage();
		}
		EXPECT_TRUE(loop.RunUntil([&] { return listener->WaitForAccept(0); }));
		daemon.reset(new Daemon(*listener, script));
		EXPECT_TRUE(loop.RunUntil([&] { return !told.empty(); }));
		return told.empty() ? wxString() : told.back();
	}

	EventLoop loop;
	std::vector<wxString> told;
	std::unique_ptr<CRemoteConnect, Destroyer> connection{new CRemoteConnect(
	    [this](
	        bool isLoggedIn, const wxString& message) { told.push_back((isLoggedIn ? "+" : "-") + message); },
	    true)};
	std::unique_ptr<wxSocketServer> listener;
	std::unique_ptr<Daemon, Destroyer> daemon;
	uint16_t port = 0;
};

} // namespace

TEST_F(RemoteConnect, EachReplyGoesToWhoAskedForIt)
{
	EXPECT_EQ(LogIn(PASSWORD, Sound), "+Succeeded! Connection established.");
	EXPECT_TRUE(connection->IsConnectedToLocalMachine());
	std::vector<int> replies;
	const auto remember = [&](const CECPacket& reply) { replies.push_back(reply.GetOpCode()); };
	connection->SendRequest(CECPacket(EC_OP_GET_UPDATE), remember);
	connection->SendRequest(CECPacket(EC_OP_NOOP), {});
	connection->SendRequest(CECPacket(EC_OP_GET_LOG), remember);
	EXPECT_TRUE(loop.RunUntil([&] { return replies.size() == 2; }));
	EXPECT_EQ(replies, (std::vector<int>{EC_OP_GET_UPDATE, EC_OP_GET_LOG}));
}

TEST_F(RemoteConnect, ARefusedLoginIsToldOnceWithItsReason)
{
	EXPECT_EQ(LogIn(MD5Sum(wxString("other")).GetHash(), Sound),
	    "-External Connection: Access denied because: wrong");
	loop.RunPending();
	EXPECT_EQ(told.size(), 1U);
}

TEST_F(RemoteConnect, WhatCannotBeAPasswordIsNotSent)
{
	for (const auto& [password, fault] : std::vector<std::pair<wxString, wxString>>{
	         {"", "You must specify a non-empty password."},
	         {"D41D8CD98F00B204E9800998ECF8427E", "You must specify a non-empty password."},
	         {wxString('0', 32), "You must specify a non-empty password."},
	         {"secret", "Invalid password, not a MD5 hash!"},
	     }) {
		EXPECT_EQ(LogIn(password, Sound), fault) << password;
	}
}

TEST_F(RemoteConnect, AnyEndOfTheConnectionIsToldOnce)
{
	const std::vector<std::function<void(Daemon&)>> ends{
	    [](Daemon& peer) { peer.CloseConnection(); },
	    [](Daemon& peer) { peer.InternalWrite("\0\0\0\0\0\0\0\1\1", 9); }, // no frame
	};
	for (const auto& end : ends) {
		told.clear();
		EXPECT_EQ(LogIn(PASSWORD, Sound), "+Succeeded! Connection established.");
		end(*daemon);
		EXPECT_TRUE(loop.RunUntil([&] { return told.size() == 2; }));
		loop.RunPending();
		EXPECT_EQ(told.back(), "-Connection failure");
		EXPECT_EQ(told.size(), 2U);
		connection->SendRequest(CECPacket(EC_OP_NOOP), [](const CECPacket&) { FAIL(); });
	}
}

TEST_F(RemoteConnect, AnUnknownHostIsNotThisMachine)
{
	ASSERT_TRUE(connection->ConnectToCore("no.such.host.invalid", port, PASSWORD));
	EXPECT_TRUE(loop.RunUntil([&] { return !told.empty(); }));
	EXPECT_EQ(told, std::vector<wxString>{"-Unknown host"});
}
