/*
 * Gives damaged messages to HandleMessage and checks that the client they come from isn't deleted.
 * MakeSamples writes well-formed payloads, ForEachMutation alters them, and the results go to
 * every opcode under three protocols, whether or not the payload belongs to it. A CVarkException
 * is an accepted outcome; another exception would leave the test body and fail it.
 */
#include <gtest/gtest.h>

#include "daemon/transfers/messages/FileRequest.h"
#include "daemon/transfers/peers/MessageTable.h"
#include "daemon/transfers/uploads/SharingDaemon.h"
#include "support/Mutate.h"

namespace {

// Copies the bytes out, because the CMemFile that holds them ends with this call.
std::vector<uint8_t> Written(const std::function<void(CMemFile&)>& write)
{
	CMemFile out;
	write(out);
	return {out.GetData().begin(), out.GetData().end()};
}

/// What peers send, as far as DamagedAnswersTest doesn't have it.
std::vector<std::vector<uint8_t>> MakeSamples(const CKnownFile& file, const RSAIdentity& identity)
{
	// The same hash with which the stranger introduces himself below, so an undamaged hello names
	// the user who is already there.
	const OwnHello hello{.userHash = HashOf(7), .nick = "Stranger", .udpDest = {}, .hasIdentity = true};
	const FileRequest request{.file = file.GetFileHash(),
	    .name = OwnCopy{.parts = BitVector(), .completeSources = 1},
	    .wantsStatus = true,
	    .sources = SourceQuestion{.version = 4},
	    .wantsAICHHash = true};
	return {
	    Written([&](CMemFile& out) { out.WriteHash(file.GetFileHash()); }),
	    Written([&](CMemFile& out) { WriteHelloAnswer(out, hello); }),
	    Written([&](CMemFile& out) { WritePeldaInfo(out, hello); }),
	    Written([&](CMemFile& out) { WriteFileRequest(out, request, false, OwnCopy::VERSION); }),
	    Written([&](CMemFile& out) { WritePublicKey(out, identity.GetPublicKey()); }),
	    Written([&](CMemFile& out) { WriteSignature(out, {.bytes = identity.Sign({})}); }),
	    Written([](CMemFile& out) {
		    WriteIdentRequest(out, {IdentNeed::KeyAndSignature, 1});
	    }),
	    Written([](CMemFile& out) {
		    // A count and then as many strings. Damage to the count can promise more strings than
		    // follow.
		    out.WriteUInt32(2);
		    out.WriteString("Music");
		    out.WriteString("Films");
	    }),
	};
}

} // namespace

TEST(DamagedMessages, NoneDoesHarmWhateverItIs)
{
	SharingDaemon daemon;
	const CKnownFile& file = daemon.Share("song", "data");
	const std::vector<std::vector<uint8_t>> samples = MakeSamples(file, RSAIdentity(RSAIdentity::Create()));
	ScriptedPeer stranger(daemon.i2p);
	for (const uint8_t protocol : {OP_EDONKEYPROT, OP_PELDAPROT, OP_ED2KV2PROT}) {
		stranger.Introduce(daemon.peer, HashOf(7));
		// Held as a reference, so that the client can still be asked for IsDeleted after a
		// message.
		const CClientRef client =
		    daemon.peer.transfers.clientlist->FindClientByDest(stranger.GetDest())->GetRef();
		// The counter is wider than a byte: a uint8_t would go from 255 back to 0 and the loop
		// would never end.
		for (unsigned opcode = 0; opcode <= 0xFF; ++opcode) {
			ForEachMutation(samples,
			    [&](std::span<const uint8_t> bytes) {
				    CMemFile in(bytes);
				    try {
					    HandleMessage(*client, protocol, static_cast<uint8_t>(opcode), in);
				    } catch (const CVarkException&) { // ends the connection
				    }
			    },
			    {.rounds = 10});
			ASSERT_FALSE(client->IsDeleted()) << opcode;
			daemon.i2p.loop.RunPending(); // his answers go out
		}
	}
}
