#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

/// What a socket has sent in one call.
struct SendResult {
	bool success = true;         ///< false when the socket is closed
	uint32_t standardBytes = 0;  ///< of packets with file data
	uint32_t controlBytes = 0;   ///< of all others
	bool hasMoreControl = false; ///< it wants to be called again in the next turn
};

/// Sends protocol packets when the upload throttler lets it. Its functions run on the throttler's thread.
class ThrottledControlSocket {
public:
	virtual ~ThrottledControlSocket() = default;

	/// @param maxBytes exceeded by less than a fragment, or by the rest of a datagram
	/// @param minFragSize bytes that are worth a message on their way
	/// @param now a time that never jumps
	virtual SendResult SendControlData(
	    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now) = 0;

private:
	friend class UploadBandwidthThrottler;
	std::atomic<bool> m_isQueued = false;
};

/// Sends file data too.
class ThrottledFileSocket : public ThrottledControlSocket {
public:
	virtual SendResult SendFileAndControlData(
	    uint32_t maxBytes, uint32_t minFragSize, std::chrono::milliseconds now) = 0;
	/// When the socket was last able to send and was asked to.
	[[nodiscard]] virtual std::chrono::milliseconds GetLastCalledSend() const = 0;
	/// How much it has to send now, if its packet is to arrive in time.
	[[nodiscard]] virtual uint32_t GetNeededBytes(std::chrono::milliseconds now) const = 0;

	/// How often it may send file data while others with an upload slot do so once. Any thread.
	void SetWeight(unsigned weight) { m_weight = weight; }

private:
	friend class UploadBandwidthThrottler;
	std::atomic<unsigned> m_weight = 1;
};
