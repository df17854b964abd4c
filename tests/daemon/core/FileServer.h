/*
 * Plays a server to the daemons of a test: one thread accepts streams, and a thread per client
 * answers the packets. A login tells the client's address, offers of whole files are kept in a
 * list under that address, and a search is answered from this list. Offers go when their client's
 * conversation ends. One mutex guards the list, the clients and the flag of the end.
 */
#pragma once

#include <list>

#include "daemon/servers/FakeServer.h"
#include "data/TagList.h"

/// A server for several daemons: it remembers who offers which files, and finds them by a part of their name.
class FileServer {
public:
	explicit FileServer(uint16_t router)
	    : m_session(router, "STREAM", "fileserver"), m_acceptor([this] { TakeClients(); })
	{
	}
	~FileServer()
	{
		{
			// The flag and the shutdown belong under one lock: WaitForClient checks the flag and
			// adds its client under the same lock, so a client is either shut down here or not
			// taken at all.
			const std::scoped_lock lock(m_mutex);
			m_isEnding = true;
			for (const auto& client : m_clients) {
				shutdown(client->GetSocket().Get(), SHUT_RDWR);
			}
		}
		// Without the lock, which the conversations need to take back their offers as they end.
		m_acceptor.join();
	}

	[[nodiscard]] const std::string& GetDestination() const { return m_session.destination; }
	/// How many clients who are here now have the whole file.
	[[nodiscard]] std::size_t CountSources(const wxString& name) const
	{
		const std::scoped_lock lock(m_mutex);
		return static_cast<std::size_t>(std::ranges::count(m_offers, name, &Offer::name));
	}

private:
	struct Offer {
		const SamClient* client = nullptr;
		CMD4Hash hash;
		CI2PAddress source;
		wxString name;
		TagList tags;
	};

	void TakeClients()
	{
		// These join when the list goes, so the function returns after the last conversation has
		// ended.
		std::list<std::jthread> conversations;
		while (SamClient* client = WaitForClient()) {
			conversations.emplace_back([this, client] {
				TalkTo(*client);
				const std::scoped_lock lock(m_mutex);
				std::erase_if(m_offers, [=](const Offer& offer) { return offer.client == client; });
			});
		}
	}

	/// Null at the end.
	SamClient* WaitForClient()
	{
		while (true) {
			auto next = std::make_unique<SamClient>(m_session.Accept());
			SamClient* client = next.get();
			{
				const std::scoped_lock lock(m_mutex);
				if (m_isEnding) {
					return nullptr;
				}
				m_clients.push_back(std::move(next));
			}
			try {
				// An answered accept yields the status and then the caller's destination. An empty
				// line means that the stream ended, and the loop tries again.
				if (client->ReadLine() == "STREAM STATUS RESULT=OK" && !client->ReadLine().empty()) {
					return client;
				}
			} catch (const std::system_error&) { // nobody has come for long
			}
		}
	}

	void TalkTo(SamClient& client)
	try {
		CI2PAddress source;
		while (const std::optional<CPacket> packet = ReceivePacket(client)) {
			CMemFile in(packet->GetPayload());
			switch (packet->GetOpCode()) {
			case OP_LOGINREQUEST:
				(void)in.ReadHash();
				source = in.ReadAddress();
				SendPacket(client, OP_IDCHANGE, {7, 0, 0, 0, 0x11, 0, 0, 0});
				break;
			case OP_OFFERFILES:
				TakeOffers(in, client, source);
				break;
			case OP_SEARCHREQUEST:
				(void)in.ReadUInt8(); // a text follows
				SendPacket(client, OP_SEARCHRESULT, Find(in.ReadString(true)));
				break;
			default:
				break;
			}
		}
	} catch (const std::system_error&) { // he has been silent for long
	}

	void TakeOffers(CMemFile& in, const SamClient& client, const CI2PAddress& source)
	{
		constexpr uint32_t COMPLETE = 0xFBFBFBFB;
		const std::scoped_lock lock(m_mutex);
		for (uint32_t left = in.ReadUInt32(); left > 0; --left) {
			const CMD4Hash hash = in.ReadHash();
			const bool isComplete = in.ReadUInt32() == COMPLETE;
			TagList tags;
			// Tags of incomplete files are read too, else the next file would begin at the wrong
			// place.
			for (uint32_t tagsLeft = in.ReadUInt32(); tagsLeft > 0; --tagsLeft) {
				tags.push_back(in.ReadTag(true));
			}
			if (isComplete) {
				m_offers.push_back({&client, hash, source, tags.Find(TAG_FILENAME).GetStr(), tags});
			}
		}
	}

	[[nodiscard]] std::vector<uint8_t> Find(const wxString& text) const
	{
		const std::scoped_lock lock(m_mutex);
		return Payload([&](CMemFile& out) {
			uint32_t count = 0;
			// Holds the place of the count, which is written over it when the matches are known.
			out.WriteUInt32(0);
			for (const Offer& offer : m_offers) {
				if (offer.name.Lower().Contains(text.Lower())) {
					out.WriteHash(offer.hash);
					out.WriteAddress(offer.source);
					out.WriteTagList(offer.tags);
					++count;
				}
			}
			out.Seek(0);
			out.WriteUInt32(count);
		});
	}

	SamSession m_session;
	mutable std::mutex m_mutex;
	bool m_isEnding = false;
	std::list<std::unique_ptr<SamClient>> m_clients;
	std::vector<Offer> m_offers;
	// Last, because it starts at once and uses the members above.
	std::thread m_acceptor;
};
