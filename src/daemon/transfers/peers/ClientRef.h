#pragma once

#include <compare>
#include <cstdint>
#include <memory>

class CI2PAddress;
class CTransfers;
class CUpDownClient;

/// One place in a list of clients. CUpDownClient::SafeDelete takes him out of all of them. He outlives the
/// present event, so nobody needs one to keep a client alive while he works. Main thread only.
class CClientRef {
public:
	CClientRef() = default; ///< of nobody
	explicit CClientRef(std::shared_ptr<CUpDownClient> client);

	[[nodiscard]] bool IsLinked() const { return m_client != nullptr; }
	[[nodiscard]] CUpDownClient* Get() const { return m_client.get(); }
	CUpDownClient* operator->() const { return m_client.get(); }
	CUpDownClient& operator*() const { return *m_client; }

	/// By the number of the client: the same order in every run.
	[[nodiscard]] auto operator<=>(const CClientRef& other) const { return m_id <=> other.m_id; }
	[[nodiscard]] bool operator==(const CClientRef& other) const { return m_id == other.m_id; }

private:
	std::shared_ptr<CUpDownClient> m_client;
	uint32_t m_id = 0;
};

/// A peer who can be reached there, or who has connected to us from there.
[[nodiscard]] CClientRef MakeClient(CTransfers& transfers, const CI2PAddress& dest);
