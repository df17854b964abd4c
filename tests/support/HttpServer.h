#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "libs/platform/Descriptor.h"

/// What a server says to a request, byte for byte.
struct HttpAnswer {
	HttpAnswer(std::string text = {}, bool hangUp = true) : bytes(std::move(text)), hangsUp(hangUp) {}

	std::string bytes;
	bool hangsUp; ///< or keeps the connection open and says nothing more
};

/// A server and proxy on this machine that answers as it is told, also badly.
class HttpServer {
public:
	/// @param answers each behind what stands between "GET " and " HTTP" in the request
	HttpServer(std::initializer_list<std::pair<const std::string, HttpAnswer>> answers);

	[[nodiscard]] uint16_t GetPort() const;
	/// All that it was asked since the last call.
	[[nodiscard]] std::string TakeRequests();

private:
	void Serve(const std::stop_token& stop);
	HttpAnswer ReadRequest(const platform::Descriptor& client);

	const std::map<std::string, HttpAnswer> m_answers;
	platform::Descriptor m_listener;
	std::mutex m_mutex;
	std::string m_requests;
	std::jthread m_thread;
};
