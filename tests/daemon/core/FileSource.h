#pragma once

#include <string>
#include <vector>

#include "daemon/core/KadDaemon.h"
#include "daemon/transfers/downloads/Downloader.h"

/// A daemon that shares files; their hashes are ready.
struct FileSource : KadDaemon {
	FileSource(uint16_t routerPort, const Files& files, Values settings = {})
	    : KadDaemon(routerPort, "", files, std::move(settings))
	{
		WaitForLog("Kad started.");
		GetLog().WaitFor("start saving known.met");
	}
	[[nodiscard]] std::string MakeNodes() const { return ::MakeNodes(GetId(), GetDestination()); }
	/// Where others fetch its files.
	[[nodiscard]] CI2PAddress GetStreamDest() const { return GetDestination("tcpPrivKey"); }
};

/// A link that names where to begin.
/// @param more further fields, each with its bar at the end
[[nodiscard]] inline std::string LinkOf(const SharedContent& content, const std::string& name,
    const std::vector<CI2PAddress>& sources, const std::string& more = "")
{
	std::string list;
	for (const CI2PAddress& source : sources) {
		list += "," + source.GetDestinationText();
	}
	return "ed2k://|file|" + name + "|" + std::to_string(content.bytes.size()) + "|" +
	       content.hash.Encode().utf8_string() + "|" + more + "/|sources" + list + "|/";
}
