#include <gtest/gtest.h>

#include "daemon/transfers/ScriptedPeer.h"
#include "daemon/transfers/downloads/Downloader.h"

namespace {

/// A download, and somebody who wants to be a source of it under a user hash that he may own or not.
struct Identity : Downloader {
	[[nodiscard]] CUpDownClient& Introduce(ScriptedPeer& from)
	{
		from.Introduce(peer, HashOf(5));
		return *peer.transfers.clientlist->FindClientByDest(from.GetDest());
	}

	const SharedContent content{1'000};
	CPartFile& file = Download(content);
	const RSAIdentity identity{RSAIdentity::Create()};
	ScriptedPeer home{i2p};
	ScriptedPeer elsewhere{i2p};
};

} // namespace

TEST_F(Identity, OnlyWhoProvesHisUserHashTakesThePlaceThatItsOwnerHasLeft)
{
	const CClientRef owner = Introduce(home).GetRef();
	home.Prove(peer, identity);
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return owner->IsIdentified(); }));
	Queue().AddConnectedClientAsSource(file, *owner);
	owner->Download().SetDownloadState(DS_ONQUEUE);
	home.Disconnect();
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return owner->GetSocket() == nullptr; }));

	CUpDownClient& thief = Introduce(elsewhere);
	elsewhere.Prove(peer, RSAIdentity(RSAIdentity::Create()));
	EXPECT_EQ(thief.Download().GetRequestFile(), nullptr);
	EXPECT_EQ(owner->GetUserDest(), home.GetDest());
	EXPECT_EQ(file.GetSourceCount(), 1U);

	ScriptedPeer newHome(i2p);
	const CUpDownClient& returned = Introduce(newHome);
	newHome.Prove(peer, identity);
	ASSERT_TRUE(i2p.loop.RunUntil([&] { return owner->IsDeleted(); }));
	EXPECT_EQ(returned.Download().GetRequestFile(), &file);
	EXPECT_EQ(file.GetSourceCount(), 1U);
}

TEST_F(Identity, NobodyKeepsASourceAwayByNamingItsUserHash)
{
	(void)Introduce(elsewhere);
	const CClientRef told = MakeClient(peer.transfers, home.GetDest());
	told->SetUserHash(HashOf(5));
	EXPECT_TRUE(Queue().AddNewSource(file, *told));
	EXPECT_EQ(told->Download().GetRequestFile(), &file);
}
