/*
 * Turns one server of the list into an EC tag whose children carry its values. With a detail
 * level, the tag depends on nothing but the server and that level. With a value map, it holds only
 * what differs from the map, so the caller has to keep one map for each server and remote control
 * and pass the same one each time.
 */
#include "daemon/remote/ECServerTag.h"

#include "daemon/servers/Server.h"

CEC_Server_Tag::CEC_Server_Tag(const CServer& server, ECDetailLevel detail)
    : CECTag(EC_TAG_SERVER, server.GetDest())
{
	// As zero is dropped, a missing number means 0 here and not "unchanged".
	const auto addNumber = [this](ECTagName name, uint32_t value) {
		if (value != 0) {
			AddTag(CECTag(name, value));
		}
	};
	const auto addText = [this](ECTagName name, const wxString& text) {
		if (!text.empty()) {
			AddTag(CECTag(name, text));
		}
	};
	if (detail == EC_DETAIL_UPDATE) {
		addNumber(EC_TAG_SERVER_PING, server.ping);
		// Only the low byte is sent: a count of 5 stays 5, but 300 becomes 44.
		addNumber(EC_TAG_SERVER_FAILED, server.failedCount & 0xFF);
	} else if (detail == EC_DETAIL_NORMAL || detail == EC_DETAIL_FULL) {
		addNumber(EC_TAG_SERVER_PING, server.ping);
		addNumber(EC_TAG_SERVER_PRIO, server.preference);
		addNumber(EC_TAG_SERVER_FAILED, server.failedCount & 0xFF);
		addNumber(EC_TAG_SERVER_STATIC, server.isStatic ? 1 : 0);
		addText(EC_TAG_SERVER_VERSION, server.GetVersion());
		addText(EC_TAG_SERVER_DESC, server.GetDescription());
		addNumber(EC_TAG_SERVER_USERS, server.users);
		addNumber(EC_TAG_SERVER_USERS_MAX, server.maxUsers);
		addNumber(EC_TAG_SERVER_FILES, server.files);
	}
	// This goes by the order of the levels: one up to EC_DETAIL_FULL that neither branch above
	// handles gets the name alone.
	if (detail <= EC_DETAIL_FULL) {
		addText(EC_TAG_SERVER_NAME, server.GetListName());
	}
}

CEC_Server_Tag::CEC_Server_Tag(const CServer& server, CECValueMap& known)
    : CECTag(EC_TAG_SERVER, server.GetECID())
{
	AddTagIfChanged(EC_TAG_SERVER_NAME, server.GetListName(), &known);
	AddTagIfChanged(EC_TAG_SERVER_DESC, server.GetDescription(), &known);
	AddTagIfChanged(EC_TAG_SERVER_VERSION, server.GetVersion(), &known);
	// by which the remote control names the server when it wants something of it
	AddTagIfChanged(EC_TAG_SERVER_ADDRESS, server.GetAddress(), &known);
	// Unlike in the other constructor, the tag itself is named by the ECID, so the destination has
	// to come as a child, in the form of its hash code.
	AddTagIfChanged(EC_TAG_SERVER_DEST_HASH, server.GetDest().hashCode(), &known);
	AddTagIfChanged(EC_TAG_SERVER_PING, server.ping, &known);
	AddTagIfChanged(EC_TAG_SERVER_PRIO, server.preference, &known);
	AddTagIfChanged(EC_TAG_SERVER_FAILED, server.failedCount, &known);
	AddTagIfChanged(EC_TAG_SERVER_STATIC, server.isStatic ? 1U : 0U, &known);
	AddTagIfChanged(EC_TAG_SERVER_USERS, server.users, &known);
	AddTagIfChanged(EC_TAG_SERVER_USERS_MAX, server.maxUsers, &known);
	AddTagIfChanged(EC_TAG_SERVER_FILES, server.files, &known);
}
