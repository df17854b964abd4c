#pragma once

#include "daemon/servers/FakeServer.h"
#include "data/TagList.h"

/// What a server answers that has found a file of this name.
[[nodiscard]] inline FakeServer::Message Found(const char* name)
{
	return {OP_SEARCHRESULT, Payload([&](CMemFile& out) {
		        out.WriteUInt32(1);
		        out.WriteHash(CMD4Hash());
		        out.WriteAddress(CI2PAddress());
		        out.WriteTagList({CTagString(TAG_FILENAME, name), CTagInt64(TAG_FILESIZE, 5)});
	        })};
}
