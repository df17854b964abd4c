#include "support/HttpServer.h"

#include <chrono>
#include <vector>

#include "libs/platform/Socket.h"

namespace {

platform::Descriptor Listen()
{
	std::error_code error;
	platform::Descriptor listener = platform::ListenOnLoopback(0, error);
	if (error) {
		throw std::system_error(error);
	}
	return listener;
}

void SendAll(const platform::Descriptor& client, const std::string& bytes)
{
	std::error_code error;
	for (std::size_t sent = 0;
	     sent < bytes.size() && (!error || error == std::errc::operation_would_block);) {
		std::size_t count = 0;
		error = platform::Send(client, bytes.data() + sent, bytes.size() - sent, count);
		sent += count;
	}
}

} // namespace

HttpServer::HttpServer(std::initializer_list<std::pair<const std::string, HttpAnswer>> answers)
    : m_answers(answers), m_listener(Listen()), m_thread([this](const std::stop_token& stop) { Serve(stop); })
{
}

uint16_t HttpServer::GetPort() const
{
	return platform::GetLocalPort(m_listener);
}

std::string HttpServer::TakeRequests()
{
	const std::scoped_lock lock(m_mutex);
	return std::exchange(m_requests, {});
}

void HttpServer::Serve(const std::stop_token& stop)
{
	std::vector<platform::Descriptor> open;
	while (!stop.stop_requested()) {
		std::error_code error;
		platform::Descriptor client = platform::Accept(m_listener, error);
		if (!client.IsOpen()) {
			std::this_thread::sleep_for(std::chrono::milliseconds(1));
			continue;
		}
		const HttpAnswer answer = ReadRequest(client);
		SendAll(client, answer.bytes);
		if (!answer.hangsUp) {
			open.push_back(std::move(client));
		}
	}
}

HttpAnswer HttpServer::ReadRequest(const platform::Descriptor& client)
{
	std::string request;
	while (!request.ends_with("\r\n\r\n")) {
		char c = 0;
		std::size_t count = 0;
		const std::error_code error = platform::Receive(client, &c, 1, count);
		if (count == 0 && error != std::errc::operation_would_block) {
			return {}; // the client is gone
		}
		request.append(&c, count);
	}
	{
		const std::scoped_lock lock(m_mutex);
		m_requests += request;
	}
	const auto answer = m_answers.find(request.substr(4, request.find(" HTTP/") - 4));
	return answer == m_answers.end() ? HttpAnswer() : answer->second;
}
