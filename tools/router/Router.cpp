/*
 * Runs a loop and its bridge on a thread of their own. Methods that touch the bridge go through
 * Loop::Call, which runs them between rounds and waits, so the bridge needs no lock and results
 * can be filled in by reference.
 */
#include "router/Router.h"

#include <thread>

#include "router/Bridge.h"
#include "router/Loop.h"

struct Router::Machine {
	Machine(uint16_t port, const RouterManners& manners)
	    : loop(port), bridge(loop, manners), thread([this] { loop.Run(bridge); })
	{
	}
	~Machine()
	{
		loop.Stop();
		thread.join();
	}

	// The order matters: the thread starts last, when the loop and bridge that it uses are
	// complete. A port that is taken throws before there is a thread to join.
	Loop loop;
	Bridge bridge;
	std::thread thread;
};

Router::Router(uint16_t port, const RouterManners& manners)
    : m_machine(std::make_unique<Machine>(port, manners))
{
}

Router::~Router() = default;

uint16_t Router::GetPort() const
{
	// Needs no Call, as the listener stays the same once the loop is constructed.
	return m_machine->loop.GetPort();
}

void Router::SetFaults(const RouterFaults& faults)
{
	// One Call for both, so no client is served between the two changes.
	m_machine->loop.Call([&] {
		m_machine->bridge.SetFaults(faults);
		m_machine->loop.SetPace({faults.pieceSize, faults.bytesPerSecond});
	});
}

void Router::AddName(const std::string& name, const std::string& destination)
{
	m_machine->loop.Call([&] { m_machine->bridge.AddName(name, destination); });
}

std::vector<RouterSession> Router::GetSessions() const
{
	std::vector<RouterSession> sessions;
	m_machine->loop.Call([&] { sessions = m_machine->bridge.GetSessions(); });
	return sessions;
}

void Router::DropSession(const std::string& id)
{
	m_machine->loop.Call([&] { m_machine->bridge.DropSession(id); });
}

void Router::Restart()
{
	m_machine->loop.Call([&] { m_machine->bridge.Restart(); });
}

std::vector<std::string> Router::TakeCommands()
{
	std::vector<std::string> commands;
	m_machine->loop.Call([&] { commands = m_machine->bridge.TakeCommands(); });
	return commands;
}
